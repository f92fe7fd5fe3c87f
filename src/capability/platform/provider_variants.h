#pragma once

#include "capability/manager/mode_set.h"
#include "capability/platform/platform_info_provider.h"

namespace roz {

// One plain display, whatever the machine has; all else as it is.
class ReferencePlatformInfoProvider : public PlatformInfoProvider {
 public:
  using PlatformInfoProvider::PlatformInfoProvider;

  PlatformInfoProvider* GetReferenceProvider() override { return this; }

  u32 GetDesktopSize() const override;
  u32 GetSixtyHzNormalizedPixelCount() const override;
  Result GetDesktopResolution(u32 display, u32* width, u32* height) const override;
  u32 GetDisplayRefreshRate(u32 display) const override;
  bool IsSlsEnabled() const override { return false; }
  bool IsDwmCompositionEnabled() const override { return false; }
};

// Answers what the user chose from a mode set, so that a core can be asked "what if".
class CachedPlatformInfoProvider : public PlatformInfoProvider {
 public:
  CachedPlatformInfoProvider(DeviceShell& shell, const ModeSet& chosen)
      : PlatformInfoProvider(shell), modes(chosen) {}

  ModeSet modes;
  bool deinterlaceAutoDetect = false;
  bool colorOverride = false;
  bool internetVideo = false;
  bool videoQualityOnDx11 = false;

  i32 GetZelDeinterlaceMode() const override;
  i32 GetZelColorRange() const override;
  i32 GetZelDemoMode() const override;
  bool IsZelDeinterlaceAutoDetect() const override { return deinterlaceAutoDetect; }
  bool IsZelPulldownEnabled() const override;
  bool IsZelDenoiseEnabled() const override;
  bool IsZelDetailEnhanceEnabled() const override;
  bool IsZelColorVibranceEnabled() const override;
  bool IsZelFleshtoneEnhanceEnabled() const override;
  bool IsZelDynamicContrastEnabled() const override;
  bool IsZelLcdOverdriveEnabled() const override;
  bool IsZelStaticGammaEnabled() const override;
  bool IsZelBlueStretchEnabled() const override;
  bool IsZelColorOverrideEnabled() const override { return colorOverride; }
  bool IsZelMosquitoNrEnabled() const override;
  bool IsZelDeblockEnabled() const override;
  bool IsZelInternetVideoEnabled() const override { return internetVideo; }
  bool IsZelCameraShakeEnabled() const override;
  bool IsZelCameraShakeStrong() const override;
  bool IsZelShakeDetectionEnabled() const override;
  bool IsZelFalseContourEnabled() const override;
  bool IsZelColorStretchEnabled() const override;
  bool IsZelSuperResolutionEnabled() const override;
  bool IsZelHolisticAdaptivityEnabled() const override;
  bool IsZelVideoQualityOnDx11() const override { return videoQualityOnDx11; }
  bool IsZelFrameRateConvEnabled() const override;
};

}  // namespace roz
