#include "vp/compose/compose_gamma.h"

#include <cmath>

#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/job_tags.h"
#include "core/device/video_device.h"
#include "core/settings/tweak_memory.h"
#include "gpu/commands/command_writer.h"
#include "vp/gamma_settings.h"

namespace roz {

ComposeGamma GetComposeGamma(VideoDevice* device) {
  constexpr f32 kBreakPoint = 0.018f;  // where the line meets the curve

  const DeviceShell& shell = *device->shell;
  if (shell.capManager == nullptr ||
      (shell.capManager->QueryCurrentFeature(FeatureId::StaticGamma) & 1) == 0) {
    return {};
  }
  device->GetWriter(kEngineMain)->SetJobTagBit(kTagGamma);
  const f32 breakPoint =
      shell.tweaks != nullptr
          ? shell.tweaks->GetFloat(ROZ_TWEAK("ConversionGammaBreak"), kBreakPoint)
          : kBreakPoint;
  const f32 exponent = GetConversionGamma(device);
  if (!(breakPoint > 0)) return {exponent, 0};
  return {exponent, f32(std::pow(f64(breakPoint), f64(exponent)) / breakPoint)};
}

}  // namespace roz
