#pragma once

#include <cstddef>

#include "platform/types.h"

namespace roz {

// The picture settings behind the user's preset, as the program's profile may change them.
struct NextSettingsBlock {
  u32 size = sizeof(NextSettingsBlock);
  f32 brightness = 0, saturation = 100, contrast = 100, hue = 0;
  u8 colorStretchOn = 0;
  u32 colorStretchGain = 0, colorStretchAngle = 0;
  u8 fleshtoneOn = 0;
  i32 fleshtoneStrength = 0;
  u8 blueStretchOn = 0, trueWhiteOn = 0, detailOn = 0;
  u32 detailStrength = 0;
  u8 superResolutionOn = 0;
  u32 superResolutionStrength = 0;
  u8 denoiseOn = 0;
  u32 denoiseStrength = 0;
  u8 secondDenoiseOn = 0;
  u32 secondDenoiseStrength = 0;
  u8 dynamicContrastOn = 0;
  f32 colorVibranceGain = 0;
  u8 deinterlaceAutoDetect = 0;
  u32 deinterlaceMethod = 0;
  u8 pulldownOn = 0, mosquitoNoiseOn = 0;
  u32 mosquitoNoiseStrength = 0;
  u8 byte96 = 0, falseContourOn = 0;
  u32 falseContourStrength = 0;
  u8 videoQualityOnDx11 = 0, allFeaturesOnBattery = 0, internetVideo = 0, colorVibranceOn = 0;
  u32 colorVibranceStrength = 0;
  u8 dynamicRangeOn = 0;
  i32 dynamicRange = 0;
  u8 staticGammaOn = 0;
  i32 staticGamma = 0;
  u8 deblockingOn = 0;
  i32 deblockingStrength = 0;
  u32 word136 = 0;
  u8 overridesColor = 0, demoModeOn = 0, lcdOverdriveOn = 0;
  i32 lrtcCoefficient = 0;
  u8 isDefaultColor = 0;  // the default preset
  u8 stabilisationOn = 0;
  u32 word152 = 0;
  u8 frameRateConversionOn = 0;
};
static_assert(sizeof(NextSettingsBlock) == 160 && offsetof(NextSettingsBlock, denoiseOn) == 56 &&
              offsetof(NextSettingsBlock, falseContourOn) == 97 &&
              offsetof(NextSettingsBlock, dynamicRange) == 116 &&
              offsetof(NextSettingsBlock, isDefaultColor) == 148 &&
              offsetof(NextSettingsBlock, frameRateConversionOn) == 156);

}  // namespace roz
