#pragma once

#include <gtest/gtest.h>

#include <cstring>

#include "capability/featurestate/feature_state.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/platform_info.h"
#include "core/settings/driver_settings.h"
#include "platform/os.h"
#include "standin/fake_device.h"

namespace roz {

// A platform that answers whatever a test says.
class PlainProvider : public PlatformInfoProvider {
 public:
  using PlatformInfoProvider::PlatformInfoProvider;

  i32 capClass = 56;
  u32 family = 130, revision = 25, deviceId = 7, units = 8, policy = 0;
  u32 engineClock = 60'000, memoryClock = 125'000, memoryType = 0x20;
  u64 memory = u64{2} << 30;
  u32 width = 1920, height = 1080, displays = 1;

  i32 GetCapClass() const override { return capClass; }
  u32 GetAsicId() const override { return family; }
  u32 GetAsicRevision() const override { return revision; }
  u32 GetDeviceId() const override { return deviceId; }
  u32 GetSimdCount() const override { return units; }
  u32 GetPowerPolicy() const override { return policy; }
  u64 GetMemorySize() const override { return memory; }
  u32 GetMemoryWidth() const override { return 256; }
  u32 GetMinimumMemoryClock() const override { return 150; }
  Result GetMemoryType(u32* type) const override {
    *type = memoryType;
    return kResultOk;
  }
  Result GetMaxClocks(u32* engine, u32* memory, u32* a, u32* b) const override {
    *engine = engineClock;
    *memory = memoryClock;
    *a = *b = 0;
    return kResultOk;
  }
  Result GetDisplayDriverClocks(u32* engine, u32* memory) const override {
    *engine = engineClock;
    *memory = memoryClock;
    return kResultOk;
  }
  Result GetDesktopResolution(u32 display, u32* outWidth, u32* outHeight) const override {
    *outWidth = display < displays ? width : 0;
    *outHeight = display < displays ? height : 0;
    return kResultOk;
  }
  u32 GetDesktopSize() const override { return width * height * displays; }
  u32 GetDisplayRefreshRate(u32) const override { return 60; }
  u32 GetDisplayBitsPerPixel(u32) const override { return 32; }
  PlatformInfoProvider* GetReferenceProvider() override { return this; }
};

}  // namespace roz
