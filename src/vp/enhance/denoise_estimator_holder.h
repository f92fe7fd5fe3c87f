#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Makes the GPU family's denoise estimator when somebody first needs it, for all filters of one
// owner.
class DenoiseEstimatorHolder : public RootObject {
 public:
  DenoiseEstimatorHolder();
  ~DenoiseEstimatorHolder() override;

  DenoiseStrengthEstimator* Get(VideoDevice* device);  // null: the family has none
  void Release(VideoDevice* device);

 private:
  std::unique_ptr<DenoiseStrengthEstimator> object_;
};

}  // namespace roz
