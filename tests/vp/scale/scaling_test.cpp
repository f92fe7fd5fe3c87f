#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numeric>

#include "core/adapter/platform_info.h"
#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "core/video/surface_blitter.h"
#include "shader/engine/shader_engine.h"
#include "shader/operations/scaling_filter_weights.h"
#include "tests/compute/compute_device.h"
#include "tests/vp/granted_features.h"
#include "vp/scale/filter_design.h"
#include "vp/scale/filter_table.h"
#include "vp/scale/scaling_operation.h"

namespace roz {
namespace {

using Format = ResourceFormat;

// --- Filters

TEST(PolyphaseFilters, HaveTheShapeOfTheirWindow) {
  f32 weights[128][4];
  ComputePolyphaseWeights(weights[0], 4, 128, FilterWindow::Scaled, 1, 1);
  const f32 exact[] = {0, 1, 0, 0};
  for (u32 tap = 0; tap < 4; ++tap) {
    EXPECT_NEAR(weights[0][tap], exact[tap], 1e-6f);
    EXPECT_NEAR(weights[64][tap], weights[64][3 - tap], 1e-6f);
  }
  for (const auto& phase : weights) {
    EXPECT_NEAR(std::accumulate(phase, phase + 4, 0.0f), 1, 1e-6f);
  }

  f32 eight[32][8];
  ComputePolyphaseWeights(eight[0], 8, 32, FilterWindow::OnlyWhenFull, 1, 1.953f);
  EXPECT_LT(eight[0][3], 0.6f) << "a pass band of half the width";
  ComputePolyphaseWeights32(eight[0], 8, 0.5f, 4);
  EXPECT_NEAR(eight[0][3], 1, 1e-5f);
}

TEST(PolyphaseFilters, GrowNarrowerAsThePictureShrinks) {
  struct Row {
    f32 zoom, sharpness, bandwidth;
  } const rows[] = {{1, 0, 1},          {2, 50, 1.430292f},  {2, -50, 0.673840f},
                    {0.5f, 0, 0.3720f}, {0.5f, 50, 0.9118f}, {1, 25, 1.301f}};
  for (const Row& row : rows) {
    EXPECT_NEAR(ComputeFilterBandwidth(row.zoom, row.sharpness), row.bandwidth, 2e-3f)
        << row.zoom << ' ' << row.sharpness;
  }
  EXPECT_TRUE(std::isfinite(ComputeFilterBandwidth(0, 0)));
}

TEST(FilterTables, HoldCubicWeightsInBothRows) {
  ComputeDevice device(GpuVariant::k130c);
  WorkSurface texture;
  ASSERT_EQ(FillCubicFilterTable(&device, &texture), kResultOk);
  f32 weights[2][kCubicPhases][4];
  const u32 pitch = texture.GetPlane()->GetPitchInFormat(SurfaceFormat::R8);
  for (u32 row = 0; row < 2; ++row) {
    std::memcpy(weights[row], device.GetPixels(texture.Get()) + row * pitch, sizeof(weights[row]));
  }
  EXPECT_EQ(std::memcmp(weights[0], weights[1], sizeof(weights[0])), 0);

  const f32 first[] = {0, 1, 0, 0}, middle[] = {-0.1125f, 0.6125f, 0.6125f, -0.1125f};
  const f32 last[] = {-0.0000545f, 0.0071040f, 0.9998723f, -0.0069218f};
  for (u32 i = 0; i < 4; ++i) {
    EXPECT_EQ(weights[0][0][i], first[i]);
    EXPECT_NEAR(weights[0][64][i], middle[i], 1e-6f);
    EXPECT_NEAR(weights[0][127][i], last[i], 1e-6f);
  }
  device.failLock = 1;
  EXPECT_EQ(FillCubicFilterTable(&device, &texture), kResultFailed);
}

// --- Threads

ScalerRequest MakeRequest(i32 filter, f32 width, f32 height, f32 fromWidth, f32 fromHeight) {
  ScalerRequest request;
  request.filter = filter;
  request.toRect = {0, 0, width, height};
  request.fromRect = {0, 0, fromWidth, fromHeight};
  request.isHalfSize = filter == kFilter4x4 && 2 * width == fromWidth;
  return request;
}

TEST(ScalerLayouts, CoverThePicture) {
  struct Row {
    ScalerRequest request;
    u32 width, height, tile, shared;
  } const rows[] = {{MakeRequest(kFilterAdaptive, 1280, 720, 1920, 1080), 320, 720, 232, 1856},
                    {MakeRequest(kFilterAdaptive, 1920, 1080, 1280, 720), 256, 1080, 296, 2368},
                    {MakeRequest(kFilter2x2, 1281, 721, 1281, 721), 672, 362, 296, 2368},
                    {MakeRequest(kFilter4x4, 683, 384, 1366, 768), 690, 384, 52, 832},
                    {MakeRequest(kFilter4x4, 1920, 1080, 1280, 720), 1920, 272, 76, 1472}};
  for (const Row& row : rows) {
    SCOPED_TRACE(row.request.filter);
    const ScalerLayout layout = ScalerLayout::ForShader(row.request);
    EXPECT_EQ(layout.threads.global[0], row.width);
    EXPECT_EQ(layout.threads.global[1], row.height);
    EXPECT_EQ(layout.tileWidth, row.tile);
    EXPECT_EQ(layout.threads.sharedBytes, row.shared);
  }
  const ScalerLayout halving =
      ScalerLayout::ForKernel(MakeRequest(kFilter4x4, 683, 384, 1366, 768));
  EXPECT_EQ(halving.threads.global[0], 688u);
  const ScalerLayout luma = ScalerLayout::ForKernel(MakeRequest(kFilter8x8, 960, 540, 1920, 1080));
  EXPECT_EQ(luma.rowsPerItem, 4u);
  EXPECT_EQ(luma.sourceRows, 135);
}

// --- Roads

class Scaling : public testing::Test {
 protected:
  void Start(GpuVariant variant) {
    device = std::make_unique<ComputeDevice>(variant);
    device->surfaceBlitter->CreateOperationTable(device.get());
  }
  void TearDown() override {
    operation.ReleaseResources(device.get());
    device->surfaceBlitter->ReleaseResources(device.get());
    for (VideoResource* resource : resources) device->DestroyResource(resource);
    device->ReleaseAll();
  }
  VideoResource* Make(Format format, u32 width, u32 height) {
    VideoResource* resource = nullptr;
    device->CreateResource(&resource, width, height, format, {.heapType = kHeapPreferLocal});
    resources.push_back(resource);
    return resource;
  }
  u32 TakeOperation() { return std::exchange(device->shaderEngine->currentOperation, 0); }

  std::unique_ptr<ComputeDevice> device;
  ScalingOperation operation;
  std::vector<VideoResource*> resources;
};

constexpr FloatRect kSmall = {0, 0, 128, 72}, kLarge = {0, 0, 192, 108};

TEST_F(Scaling, TakesTheBestOperationThatTheGpuHas) {
  constexpr u32 kKernel = 357;
  struct Row {
    GpuVariant variant;
    i32 filter;
    Format to, from;
    bool shrinks;
    u32 operation;
  } const rows[] = {
      {GpuVariant::k130c, kFilterAdaptive, Format::NV12, Format::NV12, false, 168},
      {GpuVariant::k130c, kFilter8x8, Format::NV12, Format::NV12, false, 169},
      {GpuVariant::k130c, kFilter8x4, Format::NV12, Format::NV12, true, 170},
      {GpuVariant::k130c, kFilter4x4, Format::NV12, Format::P010, true, 171},
      {GpuVariant::k130c, kFilter2x2, Format::NV12, Format::NV12, false, 172},
      {GpuVariant::k130c, 33, Format::NV12, Format::NV12, false, 21},  // unknown: a blit
      {GpuVariant::k130c, 1, Format::NV12, Format::NV12, false, 21},
      {GpuVariant::k130c, kFilterAdaptive, Format::XRGB8888, Format::NV12, false, 173},
      {GpuVariant::k130c, kFilter4x4, Format::XRGB8888, Format::NV12, false, 176},
      {GpuVariant::k130c, kFilter2x2, Format::ARGB8888, Format::NV12, false, 177},
      {GpuVariant::k142a, kFilterAdaptive, Format::XRGB8888, Format::NV12, false, 40},
      {GpuVariant::k146, kFilter8x8, Format::XRGB8888, Format::NV12, false, kKernel}};
  for (const Row& row : rows) {
    SCOPED_TRACE(testing::Message() << u32(row.variant) << ' ' << row.filter);
    Start(row.variant);
    const FloatRect &to = row.shrinks ? kSmall : kLarge, &from = row.shrinks ? kLarge : kSmall;
    VideoResource* const target = Make(row.to, u32(to.right), u32(to.bottom));
    VideoResource* const source = Make(row.from, u32(from.right), u32(from.bottom));
    const auto scale = [&] {
      return row.to == Format::NV12
                 ? operation.SelectScaler(device.get(), target, source, to, from, row.filter)
                 : operation.ScaleToRgb(device.get(), target, source, to, from, nullptr, 0,
                                        row.filter);
    };
    EXPECT_EQ(scale(), kResultOk);
    const u32 used = TakeOperation();
    EXPECT_TRUE(used == row.operation || (row.operation == 21 && (used == 41 || used == kKernel)))
        << used;
    device->failLock = 1;
    EXPECT_EQ(scale(), kResultOk) << "nothing is written for the next picture";
    device->failLock = 0;
    TearDown();
    resources.clear();
  }
  Start(GpuVariant::k130c);
}

TEST_F(Scaling, SparesProgramsForCallsTheLargeFilter) {
  Start(GpuVariant::k130c);
  char* const path = device->shell->platform->processImagePath;
  std::strcpy(path, "C:\\Programs\\Teams.exe");
  VideoResource *const small = Make(Format::NV12, 128, 72), *const large =
                                                                Make(Format::NV12, 192, 108);
  const auto scale = [&](VideoResource* to, const FloatRect& toRect, VideoResource* from,
                         const FloatRect& fromRect) {
    EXPECT_EQ(operation.SelectScaler(device.get(), to, from, toRect, fromRect, kFilterAdaptive),
              kResultOk);
    return TakeOperation();
  };
  EXPECT_EQ(scale(small, kSmall, large, kLarge), 357u) << "kernels";
  EXPECT_EQ(scale(large, kLarge, small, kSmall), 168u) << "only when pictures shrink";
}

// The directional scaler knows no place.
TEST_F(Scaling, DoublesPicturesWhereTheyBelong) {
  constexpr u32 kKernel = 357, kShader = 173;
  Start(GpuVariant::k130c);
  GrantedFeatures features(*device->shell);
  features.Grant(FeatureId::Scaling, 1 << 6);
  VideoResource* const screen = Make(Format::XRGB8888, 5120, 2160);
  const struct {
    Format format;
    f32 left;
    u32 operation;
  } rows[] = {{Format::NV12, 0, kKernel}, {Format::NV12, 640, kShader}, {Format::P010, 0, kShader}};
  for (const auto& row : rows) {
    EXPECT_EQ(operation.ScaleToRgb(device.get(), screen, Make(row.format, 1920, 1080),
                                   {row.left, 0, row.left + 3840, 2160}, {0, 0, 1920, 1080},
                                   nullptr, 0, kFilterAdaptive),
              kResultOk);
    EXPECT_EQ(TakeOperation(), row.operation) << row.left;
  }
}

TEST_F(Scaling, RefusesWhatItCannotScale) {
  Start(GpuVariant::k130c);
  VideoResource *const video = Make(Format::NV12, 128, 72), *const rgb =
                                                                Make(Format::XRGB8888, 192, 108);
  ScalingOperation& o = operation;
  VideoDevice* const d = device.get();
  EXPECT_EQ(o.SelectScaler(d, rgb, video, kLarge, kSmall, kFilter4x4), kResultFailed);
  EXPECT_EQ(o.SelectScaler(d, video, video, {}, kSmall, kFilter4x4), kResultFailed);
  EXPECT_EQ(o.ScaleToRgb(d, rgb, rgb, kLarge, kSmall, nullptr, 0, kFilter4x4), kResultFailed);
  EXPECT_EQ(o.ScaleToRgb(d, rgb, video, kSmall, kSmall, nullptr, 0, 1), kResultFailed)
      << "nothing to scale";
  EXPECT_EQ(o.ScaleRgb(d, rgb, rgb, &kLarge, kLarge), kResultFailed);
  EXPECT_EQ(o.ScaleRgb(d, rgb, Make(Format::XRGB8888, 128, 72), nullptr, kSmall), kResultOk);
  d->surfaceBlitter->ReleaseResources(d);
}

}  // namespace
}  // namespace roz
