#include "capability/afs/decision_model.h"

#include <gtest/gtest.h>

namespace roz {
namespace {

// A stream of 1920 x 1080 at 60 frames per second on a display of the same size; fast clocks.
DecisionInputs MakeInputs() {
  DecisionInputs in;
  in.memWidthPerChannel = 64;
  in.memChannels = 2;
  in.memClockHz = 1'250'000'000;
  in.memSizeMB = 4096;
  in.gpuClockHz = 600'000'000;
  in.gpuEngines = 8;
  in.srcFps = in.dstFps = 60;
  in.srcWidth = in.srcOutWidth = in.dstWidth = in.actualDstWidth = 1920;
  in.srcHeight = in.srcOutHeight = in.dstHeight = in.actualDstHeight = 1080;
  in.srcPixelDepth = in.dstPixelDepth = 8;
  in.horizontalFrequencyHz = 66'587;
  in.monitorPixelDepth = 32;
  return in;
}

DecisionInputs MakeSlowInputs() {
  DecisionInputs in = MakeInputs();
  in.memClockHz = 1'066'000'000;
  in.gpuClockHz = 300'000'000;
  in.gpuEngines = 2;
  return in;
}

TEST(DecisionModel, WorksOutClocks) {
  const struct {
    const char* name;
    u32 family;
    DecisionInputs inputs;
    i32 level;
    bool passes;
    u32 memoryHz, engineHz;
  } kCases[] = {
      {"fast, level 7", 141, MakeInputs(), 7, true, 302'308'800, 181'440'000},
      {"fast, level 1", 141, MakeInputs(), 1, true, 199'625'723, 57'024'000},
      {"slow, level 4", 141, MakeSlowInputs(), 4, false, 240'499'569, 414'720'000},
      {"slow, level 1", 143, MakeSlowInputs(), 1, true, 305'649'107, 228'096'000},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    ModelResult result;
    const DecisionModel model(expected.family, 0);
    EXPECT_EQ(model.RunModel(expected.level, expected.inputs, &result), expected.passes);
    EXPECT_NEAR(result.memClockRequestHz, expected.memoryHz, 10);
    EXPECT_NEAR(result.gpuClockRequestHz, expected.engineHz, 10);
  }
}

TEST(DecisionModel, CountsWhatDisplaysAndCompositionAdd) {
  const auto measure = [](const DecisionInputs& inputs) {
    ModelResult result;
    DecisionModel(141, 0).RunModel(1, inputs, &result);
    return result;
  };
  const ModelResult plain = measure(MakeInputs());
  constexpr u64 kPixelRate = 1920 * 1080 * 60;
  constexpr u64 kDisplay = 1920 * 4 * u64(66'587);
  constexpr u64 kSurfaces = u64(2.02 * 4 * kPixelRate);  // written and read by composition
  constexpr u64 kComposition = kSurfaces + 4 * kPixelRate;
  constexpr u64 kCompositionClocks = kPixelRate * 3 / 4 / 8;

  DecisionInputs in = MakeInputs();
  in.monitorPixelDepth = 16;
  EXPECT_NEAR(f64(measure(in).accumMemBandwidth - plain.accumMemBandwidth), kDisplay + kComposition,
              100);

  in = MakeInputs();
  in.usePcom = 1;
  EXPECT_NEAR(f64(measure(in).accumMemBandwidth - plain.accumMemBandwidth), kComposition, 100);
  EXPECT_EQ(measure(in).accumGpuLoad - plain.accumGpuLoad, kCompositionClocks);

  in = MakeInputs();
  in.virtualResolutionEnabled = 1;
  in.actualDstWidth = 960;
  EXPECT_NEAR(f64(measure(in).accumMemBandwidth - plain.accumMemBandwidth),
              kSurfaces + 2 * kPixelRate, 100);
  EXPECT_EQ(measure(in).accumGpuLoad, plain.accumGpuLoad);
  in.virtualResolutionWithShaders = 1;
  EXPECT_EQ(measure(in).accumGpuLoad - plain.accumGpuLoad, kCompositionClocks / 2);

  in = MakeInputs();
  in.decodeOutputFormat = 2;
  EXPECT_EQ(measure(in).accumGpuLoad - plain.accumGpuLoad, kPixelRate * 3 / 2);
}

TEST(DecisionModel, NeedsSlackAboveZero) {
  DecisionInputs in = MakeInputs();
  ModelResult result;
  in.gpuClockHz = 181'440'000;  // exactly what level 7 asks for
  EXPECT_FALSE(DecisionModel(141, 0).RunModel(7, in, &result));
  in.gpuClockHz += 2;
  EXPECT_TRUE(DecisionModel(141, 0).RunModel(7, in, &result));
}

TEST(DecisionModel, AddsFurtherStreamsToTheTotals) {
  const DecisionModel model(141, 0);
  DecisionInputs in = MakeInputs();
  ModelResult result;
  result.accumMemBandwidth = 1;  // of an earlier round
  ASSERT_TRUE(model.RunModel(1, in, &result));
  const ModelResult first = result;
  ASSERT_TRUE(model.RunModel(1, in, &result));
  EXPECT_EQ(result.accumMemBandwidth, first.accumMemBandwidth);

  in.multipleStream = 1;
  ASSERT_TRUE(model.RunModel(1, in, &result));
  const ModelResult second = result;
  EXPECT_GT(second.accumMemBandwidth, first.accumMemBandwidth);
  EXPECT_EQ(second.accumGpuLoad, first.accumGpuLoad + 31'104'000);  // without composition

  in.srcFps = 6000;  // does not fit: the totals stay, the clocks are told
  EXPECT_FALSE(model.RunModel(1, in, &result));
  EXPECT_EQ(result.accumMemBandwidth, second.accumMemBandwidth);
  EXPECT_EQ(result.accumGpuLoad, second.accumGpuLoad);
  EXPECT_GT(result.gpuClockRequestHz, second.gpuClockRequestHz);
}

TEST(DecisionModel, RefusesWhatCannotBe) {
  DecisionInputs in = MakeInputs();
  ModelResult result;
  in.srcWidth = in.srcHeight = in.srcFps = 0xFFFFFFFF;
  EXPECT_FALSE(DecisionModel(141, 0).RunModel(1, in, &result));
  EXPECT_EQ(result.memClockRequestHz, 0xFFFFFFFF);

  in = MakeInputs();
  in.dstFps = 0;
  result.accumGpuLoad = 7;
  EXPECT_FALSE(DecisionModel(141, 0).RunModel(1, in, &result));
  EXPECT_EQ(result.accumGpuLoad, 7u);
}

TEST(DecisionModel, LimitsLevels) {
  const struct {
    const char* name;
    u32 family, revision;
    i32 level;
    void (*change)(DecisionInputs&);
    bool passes;
  } kCases[] = {
      {"top level", 141, 0, 7, [](DecisionInputs&) {}, true},
      {"above the top", 141, 0, 8, [](DecisionInputs& in) { in.forceLevel = 1; }, false},
      {"negative", 141, 0, -1, [](DecisionInputs&) {}, false},
      {"full model of the older family", 130, 80, 4, [](DecisionInputs&) {}, true},
      {"basic model of the older family", 130, 79, 4, [](DecisionInputs&) {}, false},
      {"forced", 130, 79, 4, [](DecisionInputs& in) { in.forceLevel = 1; }, true},
      {"level 2 is free", 142, 0, 2, [](DecisionInputs& in) { in.restrictLevels = 1; }, true},
      {"restricted", 141, 0, 3, [](DecisionInputs& in) { in.restrictLevels = 1; }, false},
      {"restricted, level 1", 141, 0, 1, [](DecisionInputs& in) { in.restrictLevels = 1; }, true},
      {"one channel", 141, 0, 6, [](DecisionInputs& in) { in.memChannels = 1; }, false},
      {"one channel, level 5", 141, 0, 5, [](DecisionInputs& in) { in.memChannels = 1; }, true},
      {"10 bits", 141, 0, 7, [](DecisionInputs& in) { in.dstPixelDepth = 10; }, false},
      {"small memory, full", 141, 0, 3, [](DecisionInputs& in) { in.memSizeMB = 79; }, true},
      {"small memory", 142, 0, 3, [](DecisionInputs& in) { in.forceLevel = 1, in.memSizeMB = 79; },
       false},
      {"enough memory", 142, 0, 3, [](DecisionInputs& in) { in.forceLevel = 1, in.memSizeMB = 80; },
       true},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    DecisionInputs in = MakeInputs();
    expected.change(in);
    ModelResult result;
    const DecisionModel model(expected.family, expected.revision);
    EXPECT_EQ(model.CheckMode(expected.level, in, &result), expected.passes);
  }
}

TEST(DecisionModel, ChoosesTheBestLevel) {
  const struct {
    const char* name;
    i32 supportedLevel;
    void (*change)(DecisionInputs&);
    i32 compositionLevel;
    bool compositionPasses;
    i32 otherLevel;
    bool otherPasses;
  } kCases[] = {
      {"60 frames", 7, [](DecisionInputs&) {}, 7, true, 5, true},
      {"31 frames", 7, [](DecisionInputs& in) { in.srcFps = 31; }, 7, true, 5, true},
      {"30 frames", 7, [](DecisionInputs& in) { in.srcFps = 30; }, 6, true, 5, true},
      {"10 bits", 7, [](DecisionInputs& in) { in.dstPixelDepth = 10; }, 4, true, 5, true},
      {"restricted", 7, [](DecisionInputs& in) { in.restrictLevels = 1; }, 1, true, 3, false},
      {"capped at 1", 1, [](DecisionInputs&) {}, 1, true, 3, false},
      {"nothing allowed", -1, [](DecisionInputs&) {}, 0, false, 3, false},
      {"slow engine", 7, [](DecisionInputs& in) { in.gpuClockHz = 150'000'000; }, 4, true, 3,
       false},
      {"no engine clock", 7, [](DecisionInputs& in) { in.gpuClockHz = 0; }, 0, false, 3, false},
      {"level 2 only", 7, [](DecisionInputs& in) { in.forceLevelTwo = 1; }, 2, true, 2, true},
  };
  for (const auto& expected : kCases) {
    SCOPED_TRACE(expected.name);
    DecisionInputs in = MakeInputs();
    expected.change(in);
    DecisionModel model(141, 0);
    model.SetFeatureLevelOverride(expected.supportedLevel);
    ModelResult result;
    bool passes = false;
    EXPECT_EQ(model.AssessPcomMode(in, &result, &passes), expected.compositionLevel);
    EXPECT_EQ(passes, expected.compositionPasses);
    EXPECT_EQ(model.AssessSvMode(in, &result, &passes), expected.otherLevel);
    EXPECT_EQ(passes, expected.otherPasses);
  }
}

TEST(LevelFeatures, AreSetOrAdded) {
  LevelFeatureBlock block;
  block[FeatureId::Scaling] = 8;
  block[FeatureId::ImageStabilization] = 4;
  ApplyLevelFeatures(4, &block);
  EXPECT_EQ(block[FeatureId::Deinterlacing], 4u);
  EXPECT_EQ(block[FeatureId::Scaling], 1u);
  EXPECT_EQ(block[FeatureId::DetailEnhancement], 16u);
  EXPECT_EQ(block[FeatureId::ImageStabilization], 4u);  // not for level 4 to say

  LevelFeatureBlock all;
  AccumulateLevelFeatures(7, &all);
  EXPECT_EQ(all[FeatureId::Deinterlacing], 13u);
  EXPECT_EQ(all[FeatureId::DetailEnhancement], 18u);
  EXPECT_EQ(all[FeatureId::Denoise], 5u);
  EXPECT_EQ(all[FeatureId::ImageStabilization], 2u);
  EXPECT_EQ(all[FeatureId::MosquitoNR], 0u);

  LevelFeatureBlock none;
  AccumulateLevelFeatures(-1, &none);
  ApplyLevelFeatures(8, &none);
  EXPECT_EQ(none[FeatureId::Deinterlacing], 0u);
}

}  // namespace
}  // namespace roz
