#include "capability/featurestate/feature_state.h"

#include "capability/featurestate/classic_feature_state.h"
#include "capability/featurestate/next_feature_state.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/settings/driver_settings.h"

namespace roz {
namespace {

// Values outside the range are logged and go on beyond 0 and 1.
f32 Normalize(f32 strength, f32 low = 1, f32 high = 100) {
  if (strength == 0) return 0;
  if (strength < low || strength > high) ROZ_LOG(kLogFeatureState);
  return (strength - low) / (high - low);
}

}  // namespace

f32 FeatureState::GetDetailStrengthNormalized() const { return Normalize(GetDetailStrength()); }

f32 FeatureState::GetColorVibranceStrengthNormalized() const {
  return Normalize(GetColorVibranceStrength());
}

f32 FeatureState::GetFleshtoneStrengthNormalized() const {
  return Normalize(GetFleshtoneStrength());
}

f32 FeatureState::GetDenoiseStrengthNormalized() const { return Normalize(GetDenoiseStrength()); }

f32 FeatureState::GetMosquitoNoiseStrengthNormalized() const {
  return Normalize(GetMosquitoNoiseStrength());
}

f32 FeatureState::GetDeblockingStrengthNormalized() const {
  return Normalize(GetDeblockingStrength());
}

f32 FeatureState::GetStaticGammaNormalized() const { return Normalize(GetStaticGamma(), 50, 350); }

std::unique_ptr<FeatureState> CreateFeatureState(const DriverSettings& settings) {
  if (settings.GetValue(kSetting_ZELNextVideoSettings_NA) == 1) {
    return Make<ClassicFeatureState>(settings);
  }
  return Make<NextFeatureState>(settings);
}

}  // namespace roz
