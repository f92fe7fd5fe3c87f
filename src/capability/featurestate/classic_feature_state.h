#pragma once

#include <bitset>

#include "capability/featurestate/recorded_feature_state.h"
#include "core/os/published.h"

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

// A switch and a strength for each filter.
class ClassicFeatureState final : public RecordedFeatureState {
 public:
  explicit ClassicFeatureState(const DriverSettings& settings)
      : RecordedFeatureState(settings, 0, kClassicRowCount) {}

  Result Initialize(DeviceShell&) override;
  void SetZelSettings(const ClassicSettingsBlock*) override;
  Result PublishAll(VideoDevice*) override;
  void SetCameraShakeMotionStatus(VideoDevice*, u8 status) override;

  UserChoices GetChoices() const override;
  f32 GetBrightness() const override { return f32(block_.Get().brightness); }
  f32 GetContrast() const override { return f32(block_.Get().contrast) / 100; }
  f32 GetHue() const override { return f32(block_.Get().hue) / 10; }
  f32 GetSaturation() const override { return f32(block_.Get().saturation) / 100; }
  f32 GetChromaCorrectorStrength() const override { return GetStrength(kRowCCStrength); }
  f32 GetLrtcCoefficient() const override { return f32(block_.Get().lrtcCoefficient); }
  f32 GetFalseContourStrength() const override { return GetStrength(kRowFCStrength); }
  f32 GetCameraShakeStrength() const override { return GetStrength(kRowCSStrength); }
  f32 GetCameraShakeDelay() const override { return GetStrength(kRowCSDelay); }
  f32 GetCameraShakeZoom() const override { return GetStrength(kRowCSZoom); }
  f32 GetSuperResolutionDetailStrength() const override { return GetStrength(kRowSRDEStrength); }
  f32 GetFrameRateConversionStrength() const override;
  f32 GetColorVibranceGain() const override { return 0.25f; }
  f32 GetDetailStrength() const override;
  f32 GetColorVibranceStrength() const override;
  f32 GetFleshtoneStrength() const override { return f32(block_.Get().fleshtoneStrength); }
  f32 GetDenoiseStrength() const override;
  f32 GetMosquitoNoiseStrength() const override;
  f32 GetDeblockingStrength() const override;
  f32 GetStaticGamma() const override { return f32(block_.Get().staticGamma); }
  void GetColorStretchPairs(f32 out[12]) const override;

 private:
  enum EnableBit : u32 {
    kEnableDenoise = 0,
    kEnableDetail = 1,
    kEnableColorVibrance = 2,
    kEnableFleshtone = 3,
    kEnableDynamicContrast = 4,
    kEnableTrueWhite = 6,
    kEnableLcdOverdrive = 7,
    kEnableBlueStretch = 9,
    kEnableStaticGamma = 10,
    kEnableColorOverride = 12,
    kEnableDeblocking = 14,
    kEnableMosquitoNoise = 15,
    kEnableInternetVideo = 16
  };

  void BuildDescriptor(u32 row, FeatureDescriptor*) const override;
  void UpdateSupported(VideoDevice&, const FeatureAnswers&) override;
  void UpdateAvailable(VideoDevice&, const FeatureAnswers&) override;
  Result LoadProfile(VideoDevice&, AppProfile&, bool* on) override;

  void BuildBlock();
  void ChoosePowerRows(const DeviceShell&);
  Result SendCapabilityBlock(VideoDevice&) const;
  void SetAvailable(u32 first, u32 last, bool isAvailable);
  void SetDeinterlaceLevels(u32 bits);

  bool HasEnableBit(EnableBit bit) const { return (block_.Get().enableBits >> bit & 1) != 0; }
  bool IsSwitchOn(u32 row, EnableBit withoutRecords) const;
  i32 GetDeinterlaceMethod() const;
  i32 GetPowerFeatureSet() const;
  i32 GetAutoModes() const;
  bool UsesAdvancedColors() const;
  bool StretchesColors() const;
  f32 GetStrength(u32 row) const;  // within the row's range

  std::bitset<kClassicRowCount> rows_;  // that this chip and the settings leave
  // The two switches for all features on battery, and for stabilised video only.
  u32 allFeaturesRow_ = kFeatureRowCount, steadyRow_ = kFeatureRowCount;
  bool isSuperResolutionFull_ = false;
  Published<ClassicSettingsBlock> block_;
};

}  // namespace roz
