/*
 * Checks what MotionStatisticsFilter measures and hands over in StabilizationParams, depending on
 * the features granted to the device. A test grants a feature and calls Run, which creates the
 * results and the buffers of search places. As no GPU fills them, a test can write block records
 * itself and run again, because one run's results decide where the next one searches. The buffers
 * are found by size among all that the device created, so the sizes in the helpers must follow the
 * level table.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "shader/engine/shader_engine.h"
#include "standin/draw_scene.h"
#include "tests/vp/created_resources.h"
#include "tests/vp/granted_features.h"
#include "tests/vp/processor/stabilisation/published_tweaks.h"
#include "vp/processor/stabilisation/motion_statistics_filter.h"

namespace roz {
namespace {

struct MotionStatistics : testing::Test {
  MotionStatistics() {
    scene.device.surfaceBlitter->CreateOperationTable(&scene.device);
    SetSize(1920, 1080);
  }
  ~MotionStatistics() override {
    filter.ReleaseResources(&scene.device);
    scene.device.surfaceBlitter->ReleaseResources(&scene.device);
    scene.device.DestroyResource(picture);
    // Whatever is wide or not X8 must be gone by now. The picture would count too, so it is
    // destroyed first.
    const auto isOurs = [](const VideoResource* resource) {
      return resource->width > 256 || resource->format != ResourceFormat::X8;
    };
    EXPECT_EQ(std::ranges::count_if(created.all, isOurs), 0) << "the engines keep small buffers";
  }

  void SetSize(u32 width, u32 height, ResourceFormat format = ResourceFormat::NV12) {
    if (picture != nullptr) scene.device.DestroyResource(picture);
    scene.device.CreateDefaultResource(&picture, width, height, format);
  }
  Result Run() { return filter.Run(&scene.device, picture, params, false); }

  // The smallest picture, 113 wide, has six blocks, which all came from four pixels to the right.
  void WriteCoarseMotion() {
    const auto results = std::ranges::find_if(created.all, [](const VideoResource* resource) {
      return resource->width == 113 && resource->format == ResourceFormat::XRGB8888;
    });
    ASSERT_NE(results, created.all.end());
    auto* const records = reinterpret_cast<BlockMatchRecord*>(scene.device.GetPixels(*results));
    for (i32 i = 0; i < 6; ++i) {
      // Three blocks across and two down. The vector counts half pixels, so 8 is four pixels.
      records[i] = {.costs = {0, 20000, 20000}, .vectorX = 8, .x = 32 * (i % 3), .y = 32 * (i / 3)};
    }
  }

  // Where the next size's blocks are searched, six across.
  std::vector<SearchEntry> ReadPlaces() {
    // The 226x128 level has 6 by 3 blocks, and each entry takes four words.
    const std::vector<VideoResource*> places = created.GetBuffers(6 * 3 * 4);
    EXPECT_EQ(places.size(), 1u);
    return created.Read<SearchEntry>(places.at(0), 0, 18);
  }

  DrawScene scene;
  CreatedResources& created = CreatedResources::Watch(scene.device);
  GrantedFeatures features{*scene.device.shell};
  VideoResource* picture = nullptr;
  MotionStatisticsFilter filter;
  StabilizationParams params;
};

// Nothing is created or handed over in three cases: no feature is granted, the picture is just 64
// by 64, or its format is YUY2.
TEST_F(MotionStatistics, RestUnlessSomebodyWantsThem) {
  EXPECT_EQ(Run(), kResultOk);
  features.Grant(FeatureId::ImageStabilization, 2);
  SetSize(64, 64);
  EXPECT_EQ(Run(), kResultOk);
  SetSize(640, 480, ResourceFormat::YUY2);
  EXPECT_EQ(Run(), kResultOk);
  EXPECT_EQ(created.all.size(), 1u) << "the picture";
  EXPECT_EQ(params.levels, nullptr);
}

TEST_F(MotionStatistics, ServeStabilisation) {
  features.Grant(FeatureId::ImageStabilization, 2);
  // A value that Run has to replace, so that the 0 below isn't simply the default.
  params.centreIndex = 6;
  ASSERT_EQ(Run(), kResultOk);
  EXPECT_EQ(params.coarsestLevel, 4);
  EXPECT_EQ(params.finestLevel, 2);
  EXPECT_EQ(params.levels[0].width, 1920u);
  EXPECT_EQ(params.delayFrames, 1);
  EXPECT_EQ(params.centreIndex, 0);

  // Two results in turns.
  VideoResource* const first = params.levelResults[2];
  const size_t count = created.all.size();
  ASSERT_EQ(Run(), kResultOk);
  EXPECT_NE(params.levelResults[2], first);
  ASSERT_EQ(Run(), kResultOk);
  EXPECT_EQ(params.levelResults[2], first);
  EXPECT_EQ(created.all.size(), count);

  SetSize(720, 480);
  // Set after SetSize, so that just the creations within Run count. A failed run clears both
  // pointers, as the results of the old size are gone; the next run builds everything for the new
  // one.
  scene.device.failCreation = 5;
  EXPECT_NE(Run(), kResultOk);
  EXPECT_EQ(params.levels, nullptr);
  EXPECT_EQ(params.levelResults, nullptr);
  ASSERT_EQ(Run(), kResultOk);
  EXPECT_EQ(params.levels[0].width, 720u);
  EXPECT_EQ(params.coarsestLevel, 3);

  features.Grant(FeatureId::ImageStabilization, 1);  // reads the results of the same picture
  ASSERT_EQ(Run(), kResultOk);
  EXPECT_EQ(params.delayFrames, 0);
}

TEST_F(MotionStatistics, ServeNoiseRemoval) {
  features.Grant(FeatureId::Denoise, 2);
  // Noise removal must leave this value alone, so it starts as something that Run wouldn't set for
  // the camera.
  params.delayFrames = 5;
  ASSERT_EQ(Run(), kResultOk);
  EXPECT_EQ(params.coarsestLevel, 1);
  EXPECT_EQ(params.finestLevel, 0);
  // Blocks of 16 pixels cover the whole picture here, 1080 rows rounded up to 68 blocks. The
  // results take eight words for each of them.
  EXPECT_EQ(params.levels[0].blockCount, 120u * 68);
  ASSERT_NE(params.levelResults[0], nullptr);
  EXPECT_EQ(params.levelResults[0]->width, 120u * 68 * 8);
  EXPECT_EQ(params.delayFrames, 5) << "the camera doesn't matter";

  // The record that the GPU predicts from.
  const std::vector<VideoResource*> records = created.GetBuffers(120 * 68 * 17);
  ASSERT_EQ(records.size(), 1u);
  const PyramidLevel record = created.Read<PyramidLevel>(records[0], 0, 1)[0];
  // The comparison is byte by byte, so the buffer has to begin with a plain copy of the first
  // level's record.
  EXPECT_EQ(std::memcmp(&record, params.levels, sizeof record), 0);
}

TEST_F(MotionStatistics, FollowACoarseMotion) {
  features.Grant(FeatureId::ImageStabilization, 1);
  ASSERT_EQ(Run(), kResultOk);
  // The first picture succeeds but has no levels to offer yet.
  EXPECT_EQ(params.levels, nullptr);

  WriteCoarseMotion();
  ASSERT_EQ(Run(), kResultOk);
  const std::vector<SearchEntry> entries = ReadPlaces();
  // Four pixels in the picture 113 wide are eight in the one 226 wide.
  EXPECT_EQ(entries[0].dx, 8);
  EXPECT_EQ(entries[0].dy, 0);
  // Entry 7 is column 1 of row 1, with its centre at 48, 48. The search begins eight pixels to the
  // left, where the motion points.
  EXPECT_EQ(entries[7].x, 32 + 16 - 8);
  EXPECT_EQ(entries[7].y, 32 + 16);
}

// On the CPU, by a tuning value; its switches choose the way.
TEST_F(MotionStatistics, PredictPlacesByThemselves) {
  PublishedTweaks tweaks(*scene.device.shell);
  features.Grant(FeatureId::ImageStabilization, 2);
  const struct {
    const char* name;
    bool copies, fits;
    // Copying keeps the block's centre at 48 and passes on just the vector. The other two ways
    // also move the start, to 48 - 8 = 40.
    i32 x;  // where the search begins for a block that was in the middle
  } kCases[] = {
      {"copied", true, false, 48}, {"fitted", false, true, 40}, {"voted", false, false, 40}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    // Publish adds to the list, so the values of the last case have to go first.
    tweaks.Clear();
    tweaks.Publish("MotionPredictsOnGpu", 0);
    tweaks.Publish("MotionCopiesVectors", test.copies);
    tweaks.Publish("MotionFitsLevels", test.fits);
    ASSERT_EQ(Run(), kResultOk);
    WriteCoarseMotion();
    // The results take turns, so two runs per case bring each case back to the set that
    // WriteCoarseMotion finds first.
    ASSERT_EQ(Run(), kResultOk);
    const SearchEntry entry = ReadPlaces()[7];
    EXPECT_EQ(entry.x, test.x);
    EXPECT_EQ(entry.y, 48);
    EXPECT_EQ(entry.dx, 8);
    EXPECT_EQ(entry.dy, 0);
  }
}

// What tuning tools can switch on works in all ways of measuring.
TEST_F(MotionStatistics, ShowTheirWork) {
  PublishedTweaks tweaks(*scene.device.shell);
  const struct {
    FeatureId feature;
    u32 modes;
  } kWays[] = {{FeatureId::ImageStabilization, 1},
               {FeatureId::ImageStabilization, 2},
               {FeatureId::Denoise, 2}};
  for (const auto& [feature, modes] : kWays) {
    // Takes back what the last way granted; otherwise noise removal would be tried with
    // stabilisation still on.
    features.Grant(FeatureId::ImageStabilization, 0);
    features.Grant(feature, modes);
    tweaks.Clear();
    EXPECT_EQ(Run(), kResultOk);
    tweaks.Publish("MotionShowBlocks", 2);
    tweaks.Publish("VectorShowWork", 2);
    tweaks.Publish("MotionSmoothsVectors", 1);
    EXPECT_EQ(Run(), kResultOk);
    tweaks.Publish("MotionBlockMode", 3);
    EXPECT_EQ(Run(), kResultOk);
  }
}

// So that a tuning tool can measure the steps one by one.
TEST_F(MotionStatistics, WaitAtEachSizeWhenAsked) {
  PublishedTweaks tweaks(*scene.device.shell);
  features.Grant(FeatureId::ImageStabilization, 2);
  // Creates everything beforehand, so that the counts below cover just the locks of a settled run.
  ASSERT_EQ(Run(), kResultOk);
  const auto countLocks = [&] {
    constexpr u32 kMany = 1000;
    // The device counts down to the lock that fails. Starting at 1000, none fails, and what is
    // missing afterwards is the number of locks. Putting back 0 keeps later locks from failing.
    scene.device.failLock = kMany;
    EXPECT_EQ(Run(), kResultOk);
    return kMany - std::exchange(scene.device.failLock, 0u);
  };
  const u32 usual = countLocks();
  tweaks.Publish("MotionWaitsForPlaces", 1);
  EXPECT_GE(countLocks(), usual + 3) << "three sizes";
}

TEST_F(MotionStatistics, SearchASingleLevel) {
  VideoResource* results = nullptr;
  scene.device.CreateDefaultResource(&results, 1920, 1200, ResourceFormat::XRGB8888);
  StatisticsPass simple;
  const auto run = [&](auto& pass, i32 level, bool isDense) {
    return pass.RunLevel(&scene.device, results, picture, level, false, true, false, isDense);
  };
  // A picture of 1920x1080 has levels 0 to 4, so 5 is the first one too many.
  for (const i32 level : {-1, 5, 10, 1 << 30}) {
    EXPECT_EQ(run(simple, level, false), kResultFailed) << level;
    EXPECT_EQ(run(filter, level, false), kResultFailed) << level;
  }
  for (const i32 level : {0, 4}) {
    EXPECT_EQ(run(simple, level, false), kResultOk) << level;
    EXPECT_EQ(run(filter, level, false), kResultOk) << level;
    EXPECT_EQ(run(filter, level, true), kResultOk) << level;
  }
  // The fixture releases just its own filter; what this pass keeps would be found by the count in
  // the destructor.
  simple.ReleaseResources(&scene.device);
  scene.device.DestroyResource(results);
}

}  // namespace
}  // namespace roz
