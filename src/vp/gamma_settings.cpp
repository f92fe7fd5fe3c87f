#include "vp/gamma_settings.h"

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/tweak_memory.h"
#include "vp/lerp.h"

namespace roz {
namespace {

bool IsGammaAllowed(const DeviceShell& shell) {
  return shell.capManager != nullptr &&
         (shell.capManager->QueryCurrentFeature(FeatureId::StaticGamma) & 1) != 0;
}

// Of a level from 0 to 1.
f32 GetGamma(f32 level) { return LerpFloat(0.5f, 3.5f, level); }

f32 GetLevel(const DeviceShell& shell) {
  return shell.featureState != nullptr ? shell.featureState->GetStaticGammaNormalized() : 0;
}

f32 Tune(const DeviceShell& shell, const char* name, f32 value) {
  return shell.tweaks != nullptr ? shell.tweaks->GetFloat(name, value) : value;
}

}  // namespace

// Here the tuning value is the whole denominator,
f32 GetScalerGamma(VideoDevice* device) {
  const DeviceShell& shell = *device->shell;
  const f32 value =
      Tune(shell, ROZ_TWEAK("ScalerGamma"), IsGammaAllowed(shell) ? GetGamma(GetLevel(shell)) : 1);
  return value > 0 ? 1 / value : 1;
}

// and here the level.
f32 GetConversionGamma(VideoDevice* device) {
  const DeviceShell& shell = *device->shell;
  if (!IsGammaAllowed(shell)) return 1;
  const f32 value = GetGamma(Tune(shell, ROZ_TWEAK("ConversionGamma"), GetLevel(shell)));
  return value > 0 ? 1 / value : 1;
}

}  // namespace roz
