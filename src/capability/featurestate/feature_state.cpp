#include "capability/featurestate/feature_state.h"

#include <new>

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result FeatureState::Initialize(DeviceShell&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result FeatureState::Start() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void FeatureState::ReleaseRecords() { ROZ_FIRST_FORM(); }

void FeatureState::SetZelSettings(const ClassicSettingsBlock*) { ROZ_FIRST_FORM(); }

std::span<const FeatureDescriptor> FeatureState::GetDescriptors() const {
  ROZ_FIRST_FORM();
  return {};
}

std::span<const FeatureValueRecord> FeatureState::GetValues() const {
  ROZ_FIRST_FORM();
  return {};
}

Result FeatureState::RefreshFromKernel(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result FeatureState::PublishRecords(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result FeatureState::PublishAll(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result FeatureState::ApplyApplicationProfile(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result FeatureState::ApplyChanges(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void FeatureState::RefreshUnderlayState(VideoDevice*) { ROZ_FIRST_FORM(); }

void FeatureState::AcknowledgeVideoProbe(VideoDevice*) { ROZ_FIRST_FORM(); }

void FeatureState::ApplyDesktopColorAdjustments(VideoDevice*) { ROZ_FIRST_FORM(); }

void FeatureState::SetCameraShakeMotionStatus(VideoDevice*, u8 status) { ROZ_FIRST_FORM(); }

u32 FeatureState::GetColorRange() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 FeatureState::GetDemoMode() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 FeatureState::GetDeinterlaceMethod() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 FeatureState::GetPowerFeatureSet() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 FeatureState::GetZelSettingsWord2() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetBrightness() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetContrast() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetHue() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetSaturation() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetChromaCorrectorStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetLrtcCoefficient() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetFalseContourStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetCameraShakeStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetCameraShakeDelay() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetCameraShakeZoom() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetSuperResolutionDetailStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetFrameRateConversionStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetColorVibranceGain() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetDetailStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetColorVibranceStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetFleshtoneStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetDenoiseStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetMosquitoNoiseStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetDeblockingStrength() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetStaticGamma() const {
  ROZ_FIRST_FORM();
  return {};
}

void FeatureState::GetColorStretchPairs(f32 out[12]) const { ROZ_FIRST_FORM(); }

f32 FeatureState::GetDetailStrengthNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetColorVibranceStrengthNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetFleshtoneStrengthNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetDenoiseStrengthNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetMosquitoNoiseStrengthNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetDeblockingStrengthNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

f32 FeatureState::GetStaticGammaNormalized() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDefaultColorSettings() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDefaultPresetSelected() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDeinterlaceAutoDetect() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsPulldownEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDenoiseEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDetailEnhanceEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsColorVibranceEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsFleshtoneEnhanceEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDynamicContrastEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsLcdOverdriveEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsTrueWhiteEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsStaticGammaEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsBlueStretchEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsColorOverrideEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsMosquitoNoiseRemovalEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsAutoMosquitoNoiseRemoval() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsDeblockingEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsAutoDeblocking() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsInternetVideoEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsCameraShakeEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsCameraShakeSideBySide() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsCameraShakeLogoShown() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsCameraShakeMotionDetect() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsFalseContourEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsUpscaleArtifactEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsAutoDenoise() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsColorStretchEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsSuperResolutionEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsChromaCorrectorEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsFrameRateConversionEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsAnyAutoFeatureEnabled() const {
  ROZ_FIRST_FORM();
  return {};
}

bool FeatureState::IsVideoQualityOnDx11() const {
  ROZ_FIRST_FORM();
  return {};
}

std::unique_ptr<FeatureState> CreateFeatureState(const DriverSettings&) {
  ROZ_FIRST_FORM();
  return std::unique_ptr<FeatureState>(new (std::nothrow) FeatureState);
}

}  // namespace roz
