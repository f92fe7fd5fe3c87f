/*
 * Decides which colour changes run, taking each feature's grant as the default that a tweak may
 * override.
 */
#include "vp/processor/color/color_switches.h"

#include "capability/manager/cap_manager.h"
#include "core/settings/pass_tuning.h"
#include "vp/enhance/common/enhance_support.h"
#include "vp/enhance/common/enhance_tweaks.h"

namespace roz {

ColorSwitches::ColorSwitches(const VideoDevice& device) {
  const CapManager* const manager = device.GetCapManager();
  const auto ask = [&](const char* name, FeatureId feature) {
    // Without a manager nothing is granted, so only a tweak can switch a change on.
    return Tune(device, name,
                manager != nullptr && (manager->QueryCurrentFeature(feature) & 1) != 0);
  };
  vibrance = ask(kTweakVibrance, FeatureId::ColorVibrance);
  stretch = ask(kTweakColorStretch, FeatureId::ColorStretch);
  // The programs are checked apart from the tweak, so it cannot force this on without them.
  fleshTone = ask(kTweakFleshTone, FeatureId::FleshtoneEnhancement) &&
              HasEnhancePrograms(device, EnhanceStage::FleshTone);
  blueStretch = ask(kTweakBlueStretch, FeatureId::BlueStretch);
}

}  // namespace roz
