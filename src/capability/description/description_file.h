#pragma once

#include <deque>
#include <tuple>
#include <vector>

#include "capability/description/cap_feature_record.h"
#include "core/root_object.h"

namespace roz {

// The model of one class of GPUs as "zorvacea.xml" in the current folder describes it. Owns all of
// its records.
class DescriptionFile {
 public:
  // Out of memory also stands for a missing or unreadable file, or one without the class.
  Result Load(u32 classId);
  const CapModelRoot& GetModel() const { return model_; }

 private:
  class Reader;

  template <class T>
  using Arrays = std::deque<std::vector<T>>;
  std::tuple<Arrays<CapModelPlane>, Arrays<CapModelRectangle>, Arrays<CapModelKernel>,
             Arrays<CapModelShaderMetrics>, Arrays<CapModelEfficiency>, Arrays<CapModelShader>,
             Arrays<const CapModelShader*>, Arrays<const f32*>, Arrays<f32>,
             Arrays<CapModelFeatureValue>, Arrays<CapModelCMFeature>, Arrays<CapModelDecode>,
             Arrays<CapModelPipeline>, Arrays<CapModelHardware>>
      arrays_;
  CapModelRoot model_;
};

}  // namespace roz
