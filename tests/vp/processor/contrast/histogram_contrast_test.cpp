#include "vp/processor/contrast/histogram_contrast_filter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <map>

#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "tests/vp/processor/stabilisation/published_tweaks.h"

namespace roz {
namespace {

struct HistogramContrast : testing::Test {
  HistogramContrast() { scene.device.contrastCurveState = std::make_unique<ContrastCurveState>(); }
  ~HistogramContrast() override { filter.ReleaseResources(device); }

  Result Run(bool contrast, bool gamma, u32 width = 640) {
    const FloatRect measured = {0, 0, f32(width), 480};
    return filter.Run(device, to, from, from, {0, 0, 640, 480}, measured, {}, contrast, gamma, 1);
  }
  std::vector<f32> GetCurve() { return created.Read<f32>(created.GetBuffers(256).back(), 0, 256); }

  PassScene scene{GpuVariant::k125a};
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoDevice* const device = &scene.device;
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Xx");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Yy");
  HistogramContrastFilter filter;
};

TEST_F(HistogramContrast, DrawsByTheHistogramOfThePictureBefore) {
  ASSERT_EQ(Run(true, false), kResultOk);
  // All pixels in two bins: their levels spread.
  const auto fill = [&] {
    for (VideoResource* const surface : created.all) {
      if (surface->width != 3 || surface->height != 2) continue;
      const u32 counts[] = {100, 0, 0, 0};
      std::memcpy(scene.device.GetPixels(surface), counts, sizeof(counts));
    }
  };
  fill();
  const std::vector<f32> first = GetCurve();
  ASSERT_EQ(Run(true, false), kResultOk);
  EXPECT_NE(GetCurve(), first);
  EXPECT_TRUE(std::ranges::is_sorted(GetCurve()));

  scene.TakeLog();
  ASSERT_EQ(Run(true, false), kResultOk);
  EXPECT_NE(scene.TakeLog().find("Y"), std::string::npos);
  const u32 level = filter.state.curve[512];
  ASSERT_EQ(Run(true, false, 320), kResultOk);
  EXPECT_NE(filter.state.curve[512], 0u) << "the device keeps the curve";
  EXPECT_NEAR(f32(filter.state.curve[512]), f32(level), 100);
}

// What the shaders should count, for tuning tools that ask. This picture is black.
TEST_F(HistogramContrast, IsCheckedWhereATuningToolAsks) {
  PublishedTweaks tweaks{*device->shell};
  ASSERT_EQ(Run(true, false, 320), kResultOk);
  EXPECT_EQ(filter.GetCheckHistogram()[0], 0);
  tweaks.Publish("HistogramContrastCheck", 1);
  for (u32 frame = 0; frame < 2; ++frame) {
    ASSERT_EQ(Run(true, false, 320), kResultOk);
    EXPECT_EQ(filter.GetCheckHistogram()[0], 320 * 480);
  }
}

// Luma of what is filled.
struct Painter : SurfaceBlitter {
  Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                     const FloatRect&, const BlitParams&) override {
    return kResultFailed;
  }
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32 color, const FloatRect& rect) override {
    for (u32 y = u32(rect.top); y < u32(rect.bottom); ++y) {
      for (u32 x = u32(rect.left); x < u32(rect.right); ++x) pixels[{x, y}] = color >> 16;
    }
    return kResultOk;
  }
  std::map<std::pair<u32, u32>, u32> pixels;
};

TEST_F(HistogramContrast, ShowsItsCurvesToATuningTool) {
  PublishedTweaks tweaks{*device->shell};
  tweaks.Publish("ContrastSecondCurve", 1);
  auto owned = std::make_unique<Painter>();
  auto& pixels = owned->pixels;
  device->surfaceBlitter = std::move(owned);
  for (const u32 scale : {2u, 1u}) {
    to->height = scale == 2 ? 480 : 720;
    pixels.clear();
    ASSERT_EQ(Run(true, false), kResultOk);
    EXPECT_EQ(pixels.size(), 256 / scale * 256 / scale) << "nothing lies outside";
    EXPECT_EQ((pixels[{2, 20}]), 0xC0u) << "a band";
    EXPECT_EQ((pixels[{8 / scale, 20}]), 0x80u) << "between two";
  }
}

TEST_F(HistogramContrast, GammaLeavesTheLimitsOfVideo) {
  struct Choices : FeatureState {
    f32 GetStaticGamma() const override { return control; }
    f32 control = 0;
  };
  auto owned = std::make_unique<Choices>();
  Choices& user = *owned;
  device->shell->featureState = std::move(owned);
  struct {
    f32 control, exponent;
  } const cases[] = {{100, 1}, {50, 2}, {350, 1 / 3.5f}};
  for (const auto& c : cases) {
    user.control = c.control;
    ASSERT_EQ(Run(false, true), kResultOk);
    const std::vector<f32> curve = GetCurve();
    EXPECT_FLOAT_EQ(curve[16], 16 / 255.0f);
    EXPECT_FLOAT_EQ(curve[250], 250 / 255.0f);
    EXPECT_NEAR(curve[125], (std::pow(109 / 219.0f, c.exponent) * 219 + 16) / 255, 1e-5f)
        << c.control;
  }
}

TEST_F(HistogramContrast, CopiesWhenNothingIsWanted) {
  ASSERT_EQ(Run(false, false), kResultOk);
  EXPECT_TRUE(created.all.empty());
  EXPECT_EQ(filter.frameCount, 0u);
  scene.device.failCreation = 7;
  EXPECT_EQ(Run(true, false), kResultOutOfMemory);
  EXPECT_EQ(Run(true, false), kResultOk);
}

}  // namespace
}  // namespace roz
