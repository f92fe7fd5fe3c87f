#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <numeric>

#include "gpu/commands/command_writer.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/pass_scene.h"
#include "vp/processor/contrast/dynamic_contrast_filter.h"

namespace roz {
namespace {

// --- Curves

constexpr u32 kPixels = 1000 * 1000;

// The same count for each bin from `first` on.
std::vector<f32> FillBins(u32 bins, u32 first, u32 count) {
  std::vector<f32> histogram(bins);
  std::fill_n(histogram.begin() + first, count, f32(kPixels) / f32(count));
  return histogram;
}

TEST(HistogramCurves, StayStraightWhereAllLevelsAreUsed) {
  for (const u32 bins : {32, 256}) {
    SCOPED_TRACE(bins);
    ContrastCurveState state;
    const u32 gain =
        ComputeHistogramCurve(ContrastParameters(bins), FillBins(bins, 0, bins), kPixels, &state);
    EXPECT_NEAR(f32(gain), 2048, 25);
    for (u32 level = 0; level < 1024; ++level) {
      ASSERT_NEAR(f32(state.curve[level]), f32(level) * 1020 / 1024, 12) << level;
    }
  }
}

TEST(HistogramCurves, SpreadLevelsThatAreCrowded) {
  ContrastParameters parameters(256);
  ContrastCurveState state;
  const u32 gain = ComputeHistogramCurve(parameters, FillBins(256, 100, 40), kPixels, &state);
  EXPECT_GT(gain, 2048u);
  EXPECT_LE(gain, 2457u);
  EXPECT_TRUE(std::is_sorted(state.curve, state.curve + 1024));
  for (u32 level = 0; level < 1024; ++level) {
    ASSERT_NEAR(f32(state.curve[level]), f32(level) * 1020 / 1024, 0.05f * 1023 + 1) << level;
  }

  parameters.reportsGain = false;
  parameters.fixedGain = 0;
  EXPECT_EQ(ComputeHistogramCurve(parameters, FillBins(256, 100, 40), kPixels, &state), 2048u);
  EXPECT_NE(state.gain, 2048u);
  ContrastCurveState empty;
  ComputeHistogramCurve(ContrastParameters(256), std::vector<f32>(256), 0, &empty);
  EXPECT_NEAR(f32(empty.curve[512]), 510, 1) << "no pixels";
}

TEST(HistogramCurves, FollowSlowlyExceptAtACut) {
  const ContrastParameters parameters(256);
  ContrastCurveState state;
  const auto add = [&](u32 firstBin) {
    ComputeHistogramCurve(parameters, FillBins(256, firstBin, 40), kPixels, &state);
    return state.filteredMean;
  };
  const u32 first = add(40);
  EXPECT_EQ(state.sceneValue, 1024u) << "nothing came before";
  const u32 slow = add(44);
  EXPECT_EQ(state.sceneValue, 0u);
  EXPECT_GE(slow, first);
  EXPECT_LE(slow, first + 1);
  const u32 cut = add(190);
  EXPECT_EQ(state.sceneValue, 1024u);
  EXPECT_GT(cut, first + 200);
  EXPECT_LE(add(40), cut);
  EXPECT_EQ(state.sceneValue, 0u) << "like the picture before the last one";
}

TEST(HistogramCurves, ClipAndSmooth) {
  ContrastParameters parameters(32);
  std::vector<f32> histogram(32, 100);
  f32 out[32];
  ClipHistogram(parameters, histogram, 3200, out);
  EXPECT_TRUE(std::equal(histogram.begin(), histogram.end(), out)) << "nothing above the cap";
  histogram[4] = 1000;
  ClipHistogram(parameters, histogram, 3200, out);
  EXPECT_FLOAT_EQ(out[4], 160 + 840 / 20.0f);
  EXPECT_FLOAT_EQ(out[24], 100);
  EXPECT_NEAR(std::accumulate(out, out + 32, 0.0f), 4100, 0.1f);

  parameters.histogramFilter = HistogramFilter::Smooth;
  ClipHistogram(parameters, histogram, 3200, out);
  EXPECT_FLOAT_EQ(out[0], 100);
  EXPECT_FLOAT_EQ(out[1], 325);
  EXPECT_FLOAT_EQ(out[31], 25);
}

TEST(ContrastCurveTrackers, ReplaceTheCurveOnlyAtACut) {
  ContrastCurveTracker tracker;
  const auto update = [&](u32 firstLevel, u32 levels) {
    u32 histogram[256] = {};
    std::fill_n(histogram + firstLevel, levels, kPixels / levels);
    tracker.Update(histogram, kPixels, {.strength = 1, .fadesHighlights = false});
  };
  update(60, 25);
  const std::vector<f32> curve(tracker.GetLut(), tracker.GetLut() + 256);
  EXPECT_LT(curve[60], 57);
  EXPECT_GT(curve[84], 86);
  EXPECT_EQ(curve[19], 19);
  EXPECT_EQ(curve[236], 236);
  const f32 gain = tracker.GetGain();
  EXPECT_GT(gain, 1);

  update(60, 25);
  EXPECT_TRUE(std::ranges::equal(curve, std::span(tracker.GetLut(), 256)));
  update(61, 25);
  EXPECT_NEAR(tracker.GetLut()[60], curve[60], 0.5f);
  update(16, 1);  // black
  EXPECT_NEAR(tracker.GetLut()[120], 120.33f, 0.05f);
  EXPECT_EQ(tracker.GetGain(), 1);
  tracker.Update(nullptr, 0, {});
  EXPECT_NEAR(tracker.GetLut()[120], 120.33f, 0.05f) << "an empty region changes nothing";
}

// --- The filter

struct ContrastFilter : testing::Test {
  ~ContrastFilter() override { filter.ReleaseResources(device); }

  std::string Run(bool enable = true) {
    scene.log.clear();
    EXPECT_EQ(filter.Run(device, to, nullptr, from, rect, {}, {}, enable, false, 1), kResultOk);
    return scene.TakeLog();
  }

  PassScene scene{GpuVariant::k130c};
  GrantedFeatures granted{*scene.device.shell};
  CreatedResources& created = CreatedResources::Watch(scene.device);
  VideoDevice* const device = &scene.device;
  DynamicContrastFilter filter;
  VideoResource *from = scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Yy"),
                *to = scene.AddPicture(ResourceFormat::NV12, 1920, 1080, "Zz");
  FloatRect rect = {0, 0, 1920, 1080};
};

TEST_F(ContrastFilter, MapsEachPictureByTheOneBefore) {
  granted.Grant(FeatureId::DynamicContrast, 2);  // on the CPU
  const std::string passes = "0Y.26/int 0Y.26/int b12Z.4x552960 ~Z 0y.26/int b12z.4x276480 ~z";
  EXPECT_EQ(Run(), passes);
  const std::vector<VideoResource*> buffers = created.GetBuffers(1024);
  VideoResource *const histograms[] = {buffers[0], buffers[1]}, *const lut = buffers[2];
  EXPECT_EQ(created.Read<f32>(lut, 0, 3), (std::vector<f32>{0, 1, 2}));

  u32 counts[256] = {};
  std::fill_n(counts + 30, 40, 1920 * 1080 / 40);
  std::memcpy(scene.device.GetPixels(histograms[0]), counts, sizeof(counts));
  EXPECT_EQ(Run(), passes);
  EXPECT_GT(created.Read<f32>(lut, 0, 70)[69], 72);

  EXPECT_EQ(Run(false), "") << "a copy on the CPU";
  std::swap(from, to);
  from = to;
  EXPECT_EQ(Run(false), "");
}

TEST_F(ContrastFilter, FindsTheCurveOnTheGpu) {
  Run();
  const size_t count = created.all.size();
  EXPECT_EQ(created.GetBuffers(2052).size(), 1u);
  Run();
  EXPECT_EQ(created.all.size(), count);
  filter.ReleaseResources(device);
  EXPECT_TRUE(created.GetBuffers(1024).empty());
  scene.device.failCreation = 2;
  EXPECT_EQ(filter.Run(device, to, nullptr, from, rect, {}, {}, true, false, 1), kResultFailed);
  EXPECT_EQ(filter.frameCount, 0u);
  Run();
}

}  // namespace
}  // namespace roz
