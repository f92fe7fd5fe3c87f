#pragma once

#include <map>
#include <tuple>

#include "capability/model/cap_model_storage.h"

namespace roz {

// What the built-in model's ways to run a feature cost: passes over the picture and the surfaces
// that they need. Related classes have the same passes.
class StageCosts {
 public:
  explicit StageCosts(CapModelStorage& storage) : storage_(storage) {}

  void StartPipeline(u32 classId, u32 pipelineId);
  // Of one feature in this pipeline, the values in their order. Switched off costs nothing.
  void AddTo(u32 cmId, std::span<CapModelFeatureValue> values);

 private:
  std::span<const CapModelShader* const> MakePasses(u32 generation, u32 cmId, u32 count, u32 step);
  const CapModelShader* GetShader(u32 generation, u32 cmId, u32 index);
  const CapModelShader* GetDesktopCopy();

  CapModelStorage& storage_;
  u32 classId_ = 0, pipelineId_ = 0;
  const f32* picture_ = nullptr;  // one surface that all features of the pipeline use
  const CapModelShader* desktopCopy_ = nullptr;
  // By generation, feature, pass and pipeline
  std::map<std::tuple<u32, u32, u32, u32>, const CapModelShader*> shaders_;
};

}  // namespace roz
