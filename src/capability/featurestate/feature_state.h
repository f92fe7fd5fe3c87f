#pragma once

#include <memory>
#include <span>

#include "core/forward.h"
#include "core/registry/slot_table_base.h"
#include "core/root_object.h"

namespace roz {

struct FeatureDescriptor {
  u32 size = 128;
  char name[16] = {};
  u32 group = 0, section = 0, scope = 0;
  i32 minusOne = -1;
  u32 flags = 0;
  i32 options[4] = {};
  u32 defaultOn = 0;
  i32 intMin = 0, intMax = 0, intStep = 0, intValue = 0;
  f32 min = 0, max = 0, step = 0, value = 0;
  u32 allowedValues = 0, zero[8] = {};
};

struct FeatureValueRecord {
  u32 size = 64;
  char name[16] = {};
  u32 enabled = 0;
  i32 intValue = 0;
  f32 value = 0;
  u32 choice = 0, zero[7] = {};
};

static_assert(sizeof(FeatureDescriptor) == 128 && sizeof(FeatureValueRecord) == 64);

// What the user chose; the base answers nothing. Records go to the kernel driver as they are.
class FeatureState : public SlotTableBase {
 public:
  virtual Result Initialize(DeviceShell&);
  virtual Result Start();
  virtual void ReleaseRecords();
  virtual void SetZelSettings(const ClassicSettingsBlock*);
  virtual std::span<const FeatureDescriptor> GetDescriptors() const;
  virtual std::span<const FeatureValueRecord> GetValues() const;
  virtual Result RefreshFromKernel(VideoDevice*);
  virtual Result PublishRecords(VideoDevice*);
  virtual Result PublishAll(VideoDevice*);
  virtual Result ApplyApplicationProfile(VideoDevice*);
  virtual Result ApplyChanges(VideoDevice*);
  virtual void RefreshUnderlayState(VideoDevice*);
  virtual void AcknowledgeVideoProbe(VideoDevice*);
  virtual void ApplyDesktopColorAdjustments(VideoDevice*);
  virtual void SetCameraShakeMotionStatus(VideoDevice*, u8 status);
  virtual u32 GetColorRange() const;
  virtual u32 GetDemoMode() const;
  virtual u32 GetDeinterlaceMethod() const;
  virtual u32 GetPowerFeatureSet() const;
  virtual u32 GetZelSettingsWord2() const;
  virtual f32 GetBrightness() const;
  virtual f32 GetContrast() const;
  virtual f32 GetHue() const;
  virtual f32 GetSaturation() const;
  virtual f32 GetChromaCorrectorStrength() const;
  virtual f32 GetLrtcCoefficient() const;
  virtual f32 GetFalseContourStrength() const;
  virtual f32 GetCameraShakeStrength() const;
  virtual f32 GetCameraShakeDelay() const;
  virtual f32 GetCameraShakeZoom() const;
  virtual f32 GetSuperResolutionDetailStrength() const;
  virtual f32 GetFrameRateConversionStrength() const;
  virtual f32 GetColorVibranceGain() const;
  virtual f32 GetDetailStrength() const;
  virtual f32 GetColorVibranceStrength() const;
  virtual f32 GetFleshtoneStrength() const;
  virtual f32 GetDenoiseStrength() const;
  virtual f32 GetMosquitoNoiseStrength() const;
  virtual f32 GetDeblockingStrength() const;
  virtual f32 GetStaticGamma() const;
  virtual void GetColorStretchPairs(f32 out[12]) const;  // 0 to 1
  f32 GetDetailStrengthNormalized() const;
  f32 GetColorVibranceStrengthNormalized() const;
  f32 GetFleshtoneStrengthNormalized() const;
  f32 GetDenoiseStrengthNormalized() const;
  f32 GetMosquitoNoiseStrengthNormalized() const;
  f32 GetDeblockingStrengthNormalized() const;
  f32 GetStaticGammaNormalized() const;
  virtual bool IsDefaultColorSettings() const;
  virtual bool IsDefaultPresetSelected() const;
  virtual bool IsDeinterlaceAutoDetect() const;
  virtual bool IsPulldownEnabled() const;
  virtual bool IsDenoiseEnabled() const;
  virtual bool IsDetailEnhanceEnabled() const;
  virtual bool IsColorVibranceEnabled() const;
  virtual bool IsFleshtoneEnhanceEnabled() const;
  virtual bool IsDynamicContrastEnabled() const;
  virtual bool IsLcdOverdriveEnabled() const;
  virtual bool IsTrueWhiteEnabled() const;
  virtual bool IsStaticGammaEnabled() const;
  virtual bool IsBlueStretchEnabled() const;
  virtual bool IsColorOverrideEnabled() const;
  virtual bool IsMosquitoNoiseRemovalEnabled() const;
  virtual bool IsAutoMosquitoNoiseRemoval() const;
  virtual bool IsDeblockingEnabled() const;
  virtual bool IsAutoDeblocking() const;
  virtual bool IsInternetVideoEnabled() const;
  virtual bool IsCameraShakeEnabled() const;
  virtual bool IsCameraShakeSideBySide() const;
  virtual bool IsCameraShakeLogoShown() const;
  virtual bool IsCameraShakeMotionDetect() const;
  virtual bool IsFalseContourEnabled() const;
  virtual bool IsUpscaleArtifactEnabled() const;
  virtual bool IsAutoDenoise() const;
  virtual bool IsColorStretchEnabled() const;
  virtual bool IsSuperResolutionEnabled() const;
  virtual bool IsChromaCorrectorEnabled() const;
  virtual bool IsFrameRateConversionEnabled() const;
  virtual bool IsAnyAutoFeatureEnabled() const;
  virtual bool IsVideoQualityOnDx11() const;
};

std::unique_ptr<FeatureState> CreateFeatureState(const DriverSettings&);

}  // namespace roz
