#include "capability/debugtext/debug_text.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/settings/driver_settings.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

struct DebugText : testing::Test {
  VideoResource* Create(ResourceFormat format) {
    VideoResource* resource = nullptr;
    device.CreateResource(&resource, 64, 64, format, {.heapType = kHeapPreferLocal, .flags = 1});
    return resource;
  }

  FakeVideoDevice device;
};

TEST_F(DebugText, DrawsOnlyOnRequest) {
  VideoResource* const target = Create(ResourceFormat::XRGB8888);
  const u32* const pixels = reinterpret_cast<u32*>(device.GetPixels(target));
  EXPECT_EQ(DrawDebugText(&device, target, "A", 0, 0, 0xFFFFFFFF, 0), kResultOk);
  EXPECT_EQ(std::count(pixels, pixels + 64, 0u), 64);

  device.SetSetting(kSetting_VP9HybridInfo, 1);
  EXPECT_EQ(DrawDebugText(&device, target, "ab\ncde\x7F", 10, 20, 0x11223344, 0x55667788),
            kResultOk);
  const u32 pitch = GetFramePlane(target, 0)->pitch;
  u32 ink = 0, ground = 0;
  for (u32 y = 0; y < 64; ++y) {
    for (u32 x = 0; x < 64; ++x) {
      const u32 pixel = pixels[y * pitch + x];
      const bool isInside = x >= 10 && x < 42 && y >= 20 && y < 42;
      // Behind the end of the shorter line nothing was written.
      const bool isText = isInside && (y >= 31 || x < 26);
      ink += pixel == 0x44332211;
      ground += pixel == 0x44776655;
      const bool isWritten = pixel == 0x44332211 || pixel == 0x44776655;
      if (isText || !isInside) {
        EXPECT_EQ(isWritten, isText) << x << ' ' << y;
      }
    }
  }
  EXPECT_GT(ink, 40u);
  EXPECT_GT(ground, ink);
  device.DestroyResource(target);
  EXPECT_EQ(device.liveResources, 0u);
}

TEST_F(DebugText, LeavesNothingWhenItFails) {
  device.SetSetting(kSetting_EnableVisualizer, 1);
  VideoResource* const target = Create(ResourceFormat::ARGB8888);
  for (u32* const failure : {&device.failCreation, &device.failLock, &device.failBlit}) {
    *failure = 1;
    EXPECT_EQ(DrawDebugText(&device, target, "H", 0, 0, 1, 0), kResultFailed);
    EXPECT_EQ(device.liveResources, 1u);
  }
  EXPECT_EQ(DrawDebugText(&device, target, "H", 0, 0, 1, 0), kResultOk);
  device.DestroyResource(target);
}

}  // namespace
}  // namespace roz
