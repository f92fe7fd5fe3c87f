#pragma once

#include "platform/types.h"

namespace roz {

// The user's settings as the control centre sends them.
struct ClassicSettingsBlock {
  u32 size = sizeof(ClassicSettingsBlock), word4 = 0, settingsWord2 = 0;
  u32 pulldown = 0, word16 = 0;
  u32 denoiseStrength = 0, detailStrength = 0, colorVibranceStrength = 0, fleshtoneStrength = 0;
  u32 words36[2] = {}, lrtcCoefficient = 0;
  i32 brightness = 0, contrast = 0 /*percent*/, hue = 0 /*tenths*/, saturation = 0 /*percent*/;
  u32 isDefaultColor = 0, dynamicContrast = 0, word72 = 0, enableBits = 0;
  u32 deinterlaceMethod = 0, staticGamma = 0, dynamicRange = 0, overridesColor = 0, demoMode = 0;
  u32 deblockingStrength = 0, mosquitoNoiseStrength = 0, word108 = 0, internetVideo = 0;
  u32 words116[3] = {};
};
static_assert(sizeof(ClassicSettingsBlock) == 128);

}  // namespace roz
