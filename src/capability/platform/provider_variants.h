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

// Takes a mode set for what the user chose, so that a core can be asked "what if".
class CachedPlatformInfoProvider : public PlatformInfoProvider {
 public:
  CachedPlatformInfoProvider(DeviceShell& shell, const ModeSet& modes);

  UserChoices GetUserChoices() const override { return choices; }

  UserChoices choices;  // the user's own where no mode tells
};

}  // namespace roz
