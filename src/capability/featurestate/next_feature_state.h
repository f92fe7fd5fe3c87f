#pragma once

#include <cstddef>

#include "capability/featurestate/recorded_feature_state.h"
#include "core/os/published.h"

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

// A preset, or the user's own levels, from which the settings of all filters follow.
class NextFeatureState final : public RecordedFeatureState {
 public:
  explicit NextFeatureState(const DriverSettings& settings)
      : RecordedFeatureState(settings, kFirstNextRow, kNextRowCount) {}

  Result Initialize(DeviceShell&) override;
  Result RefreshFromKernel(VideoDevice*) override;
  Result PublishAll(VideoDevice*) override;
  void AcknowledgeVideoProbe(VideoDevice*) override;
  void ApplyDesktopColorAdjustments(VideoDevice*) override;

  UserChoices GetChoices() const override;
  f32 GetBrightness() const override { return block_.Get().brightness; }
  f32 GetContrast() const override { return block_.Get().contrast / 100; }
  f32 GetHue() const override { return block_.Get().hue / 10; }
  f32 GetSaturation() const override { return block_.Get().saturation / 100; }
  f32 GetFalseContourStrength() const override { return f32(block_.Get().falseContourStrength); }
  f32 GetCameraShakeStrength() const override { return 1; }
  f32 GetCameraShakeDelay() const override { return 1; }
  f32 GetCameraShakeZoom() const override { return 95; }
  f32 GetSuperResolutionDetailStrength() const override {
    return f32(block_.Get().superResolutionStrength / 10);
  }
  f32 GetFrameRateConversionStrength() const override { return 1; }
  f32 GetColorVibranceGain() const override { return block_.Get().colorVibranceGain; }
  f32 GetDetailStrength() const override { return f32(block_.Get().detailStrength); }
  f32 GetColorVibranceStrength() const override { return f32(block_.Get().colorVibranceStrength); }
  f32 GetDenoiseStrength() const override { return f32(block_.Get().denoiseStrength); }
  f32 GetMosquitoNoiseStrength() const override { return f32(block_.Get().mosquitoNoiseStrength); }
  f32 GetStaticGamma() const override { return 100; }
  void GetColorStretchPairs(f32 out[12]) const override;

 private:
  void BuildDescriptor(u32 row, FeatureDescriptor*) const override;
  bool IsPublicationPaused() const override;
  void UpdateSupported(VideoDevice&, const FeatureAnswers&) override;
  void UpdateAvailable(VideoDevice&, const FeatureAnswers&) override;
  Result LoadProfile(VideoDevice&, AppProfile&, bool* on) override;

  void BuildBlock();
  void ApplyPreset(NextSettingsBlock&);

  bool isBatteryUnchanged_ = false;  // by the last choices that were read
  bool isCompositor_ = false;        // this process composes the desktop
  Published<NextSettingsBlock> block_;
};

}  // namespace roz
