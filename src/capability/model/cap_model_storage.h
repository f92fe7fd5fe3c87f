#pragma once

#include <deque>
#include <tuple>
#include <utility>
#include <vector>

#include "capability/model/cap_model.h"

namespace roz {

// Keeps the arrays of a model that is put together at run time.
class CapModelStorage {
 public:
  template <class T>
  std::span<const T> Keep(std::vector<T> records) {
    auto& arrays = std::get<Arrays<T>>(arrays_);
    arrays.push_back(std::move(records));
    return arrays.back();
  }
  template <class T>
  std::span<const T> KeepOne(const T& record) {
    return Keep(std::vector<T>{record});
  }

 private:
  template <class T>
  using Arrays = std::deque<std::vector<T>>;
  std::tuple<Arrays<CapModelPlane>, Arrays<CapModelRectangle>, Arrays<CapModelKernel>,
             Arrays<CapModelShaderMetrics>, Arrays<CapModelEfficiency>, Arrays<CapModelShader>,
             Arrays<const CapModelShader*>, Arrays<const f32*>, Arrays<f32>,
             Arrays<CapModelFeatureValue>, Arrays<CapModelCMFeature>, Arrays<CapModelDecode>,
             Arrays<CapModelPipeline>, Arrays<CapModelHardware>, Arrays<CapModelClassItem>>
      arrays_;
};

// The built-in model of a class, whose arrays the storage keeps; false when there is none.
bool BuildCapModel(u32 classId, CapModelStorage* storage, CapModelRoot* model);

}  // namespace roz
