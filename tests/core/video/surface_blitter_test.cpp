#include "core/video/surface_blitter.h"

#include <gtest/gtest.h>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "standin/draw_scene.h"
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

  // Only those that become smaller can be turned.
  const struct {
    u32 flags, rotation;
    FloatRect toRect;
    Result result;
  } turns[] = {{0, 90, {0, 0, 16, 32}, kResultFailed},
               {kBlitDownscale, 90, {0, 0, 16, 32}, kResultOk},
               {kBlitDownscale, 180, {0, 0, 32, 16}, kResultOk},
               {kBlitDownscale, 180, whole, kResultFailed}};
  for (const auto& turn : turns) {
    EXPECT_EQ(blitter.BltWithFormats(&device, packed, video, &turn.toRect, nullptr,
                                     {.flags = turn.flags, .rotation = turn.rotation}),
              turn.result)
        << turn.flags << ", " << turn.rotation;
  }
  device.DestroyResource(video);
  device.DestroyResource(packed);

  device.DestroyResource(to);
  device.DestroyResource(from);
  blitter.ReleaseResources(&device);
}

// A field has half the rows of its frame, and half of those are chroma.
TEST(SurfaceBlitter, CountsRowsOfFieldsInFields) {
  DrawScene scene;
  PlainBlitter blitter;
  blitter.CreateOperationTable(&scene.device);
  VideoResource *stacked = nullptr, *plain = nullptr;
  scene.device.CreateDefaultResource(&stacked, 64, 32, ResourceFormat::NV12Stacked);
  scene.device.CreateDefaultResource(&plain, 64, 32, ResourceFormat::NV12);

  // What the last draw writes, the chroma of the bottom field, and from which part of the source.
  constexpr f32 kWidth = 16;  // two pairs in each element
  EXPECT_EQ(blitter.BltWithFormats(&scene.device, stacked, plain), kResultOk);
  EXPECT_EQ(scene.GetVertexConstants(0, 4), (std::vector<f32>{0, 0, 0, 0}));
  EXPECT_EQ(scene.GetVertexConstants(2, 4), (std::vector<f32>{kWidth, 8, 1, 1}));

  const FloatRect rows = {0, 8, 64, 16};
  EXPECT_EQ(blitter.ColorFill(&scene.device, stacked, 0, &rows), kResultOk);
  EXPECT_EQ(scene.GetVertexConstants(0, 2), (std::vector<f32>{0, 2}));
  EXPECT_EQ(scene.GetVertexConstants(2, 2), (std::vector<f32>{32, 4}));

  // Woven at an odd place, with all samples that it touches.
  const FloatRect from = {0, 0, 32, 16}, to = {3, 1, 35, 17};
  EXPECT_EQ(blitter.BltWithFormats(&scene.device, plain, stacked, &to, &from), kResultOk);
  EXPECT_EQ(scene.GetVertexConstants(0, 2), (std::vector<f32>{1, 0}));
  EXPECT_EQ(scene.GetVertexConstants(2, 2), (std::vector<f32>{18, 9}));

  for (VideoResource* resource : {stacked, plain}) scene.device.DestroyResource(resource);
  blitter.ReleaseResources(&scene.device);
}

}  // namespace
}  // namespace roz
