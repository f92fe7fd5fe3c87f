#include <gtest/gtest.h>

#include <cstring>

#include "core/resource/video_resource.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/pass_scene.h"
#include "vp/processor/contrast/dynamic_contrast_shader_filter.h"

namespace roz {
namespace {

struct LevelContrast : testing::Test {
  u32 Compute(const LevelStatistics& statistics) {
    return ComputeLevelCurve(parameters, levels, statistics, &state);
  }
  ContrastParameters parameters{32};
  LevelCurveParameters levels;
  ContrastCurveState state;
};

TEST_F(LevelContrast, StretchesTheRangeThatIsInUse) {
  const u32 gain = Compute({.lowest = 80, .highest = 900, .mean = 500, .deviation = 200});
  EXPECT_EQ(state.filteredLow, 80u) << "nothing is smoothed at a cut";
  EXPECT_EQ(state.filteredHigh, 900u);
  EXPECT_EQ(state.filteredMean, 500u);
  EXPECT_TRUE(std::ranges::is_sorted(state.curve));
  EXPECT_EQ(state.curve[64], 20u) << "the lowest output for this mean";
  EXPECT_EQ(state.curve[940], 1020u);
  EXPECT_GT(gain, kUnityGain);

  Compute({.lowest = 40, .highest = 1000, .mean = 510, .deviation = 200});
  EXPECT_LT(state.filteredLow, 80u) << "a similar picture moves it a little";
  EXPECT_GT(state.filteredLow, 75u);
  Compute({.lowest = 40, .highest = 1000, .mean = 20, .deviation = 4});
  EXPECT_EQ(state.filteredLow, 40u) << "another one at once";
  EXPECT_EQ(state.curve[0], 63u);
}

TEST_F(LevelContrast, KeepsTheCurveWhileDisabled) {
  levels.isEnabled = false;
  state.curve[500] = 7;
  EXPECT_EQ(Compute({.lowest = 80, .highest = 900, .mean = 500}), kUnityGain);
  EXPECT_EQ(state.curve[500], 7u);
  parameters.reportsGain = false;
  parameters.fixedGain = 2222;
  EXPECT_EQ(Compute({}), 2222u);
}

TEST_F(LevelContrast, FollowsHowManyPixelsAreDark) {
  levels.followsCounts = true;
  levels.darkPercent = levels.brightPercent = 10;
  const LevelStatistics picture = {.lowest = 64, .highest = 940, .mean = 500, .area = 1000};
  Compute(picture);
  const u32 few = state.curve[300];
  state = {};
  state.levelCounts[0] = state.levelCounts[1] = 400;
  Compute(picture);
  EXPECT_NE(state.curve[300], few);
  EXPECT_EQ(state.curve[1023], 1023u) << "the ends stay where they are";
}

TEST(LevelContrastFilter, UsesWhatThePictureBeforeShowed) {
  PassScene scene{GpuVariant::k125a};
  VideoDevice* const device = &scene.device;
  device->contrastCurveState = std::make_unique<ContrastCurveState>();
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoResource* const from = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Xx");
  VideoResource* const to = scene.AddPicture(ResourceFormat::NV12, 640, 480, "Yy");
  const FloatRect whole = {0, 0, 640, 480};
  DynamicContrastShaderFilter filter;
  const auto run = [&](bool enable) {
    return filter.Run(device, to, from, from, whole, whole, {}, enable, false, 1);
  };
  ASSERT_EQ(run(true), kResultOk);
  EXPECT_EQ(filter.state.statistics.max, 0u);

  for (VideoResource* const surface : created.all) {
    if (surface->width != 3 || surface->height != 2) continue;
    const f32 sum = 640 * 480 * 0.5f;  // half of white
    const u8 level = 100;
    if (surface->format == ResourceFormat::X8) {
      std::memset(scene.device.GetPixels(surface), level, 3);
    } else {
      std::memcpy(scene.device.GetPixels(surface), &sum, sizeof(sum));
    }
  }
  ASSERT_EQ(run(true), kResultOk);
  EXPECT_EQ(filter.state.statistics.max, 100u);
  EXPECT_DOUBLE_EQ(filter.state.statistics.mean, 127.5);
  EXPECT_NEAR(filter.state.statistics.deviation, 127.5, 0.001);

  const u32 level = filter.state.curve[512];
  ASSERT_EQ(run(false), kResultOk);
  EXPECT_EQ(filter.state.curve[512], level);
  filter.ReleaseResources(device);
  EXPECT_EQ(device->contrastCurveState->curve[512], level);
}

}  // namespace
}  // namespace roz
