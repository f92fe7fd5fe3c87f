#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class DenoiseStrengthEstimator : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);

  // Replaces a strength, 0 to 1, by what the noise of the last pictures asks for.
  Result GetDenoiseStrength(VideoDevice*, f32& strength);
  f32 GetLevel() const { return level_; }  // that it last gave

 private:
  f32 level_ = 0;
};

}  // namespace roz
