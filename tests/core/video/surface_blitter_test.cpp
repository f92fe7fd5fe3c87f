#include "core/video/surface_blitter.h"

#include <gtest/gtest.h>

#include "core/float_rect.h"
#include "tests/compute/compute_device.h"

namespace roz {
namespace {

class PlainBlitter : public SurfaceBlitter {
 protected:
  Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                     const FloatRect&, const BlitParams&) override {
    return kResultFailed;
  }
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
    return kResultNotHandled;
  }
};

// A filter would soften a picture that keeps its size.
TEST(SurfaceBlitter, FiltersRgbOnlyWhereTheSizeChanges) {
  ComputeDevice device(GpuVariant::k120a);
  PlainBlitter blitter;
  blitter.CreateOperationTable(&device);
  VideoResource *to = nullptr, *from = nullptr;
  device.CreateDefaultResource(&to, 64, 32, ResourceFormat::XRGB8888);
  device.CreateDefaultResource(&from, 64, 32, ResourceFormat::XRGB8888);

  const auto run = [&](u32 flags, const FloatRect* fromRect) {
    device.shaderEngine->currentOperation = 0;
    EXPECT_EQ(blitter.BltWithFormats(&device, to, from, nullptr, fromRect, {.flags = flags}),
              kResultOk);
    return device.shaderEngine->currentOperation;
  };
  const FloatRect whole = {0, 0, 64, 32}, part = {0, 0, 48, 24};
  const u32 copy = run(0, nullptr);
  EXPECT_NE(copy, 0u);
  EXPECT_EQ(run(kBlitFilter, nullptr), copy);
  EXPECT_EQ(run(kBlitFilter, &whole), copy);
  EXPECT_NE(run(kBlitFilter, &part), copy);

  VideoResource *video = nullptr, *packed = nullptr;
  device.CreateDefaultResource(&video, 64, 32, ResourceFormat::NV12);
  device.CreateDefaultResource(&packed, 64, 32, ResourceFormat::YUY2);
  EXPECT_EQ(blitter.BltWithFormats(&device, packed, video), kResultOk);
  EXPECT_EQ(blitter.BltWithFormats(&device, packed, video, nullptr, nullptr, {.rotation = 90}),
            kResultFailed)
      << "can't be turned";
  device.DestroyResource(video);
  device.DestroyResource(packed);

  device.DestroyResource(to);
  device.DestroyResource(from);
  blitter.ReleaseResources(&device);
}

}  // namespace
}  // namespace roz
