/*
 * Follows motion from matched blocks to the transforms that steady a picture. MotionModelEstimator
 * fits scale, angle and shift to blocks made from a known model, and CameraPath turns a row of
 * such shifts into corrections. HistogramAnalyzer does both from block records in a results
 * picture, which the tests fill by hand. It also keeps the vectors it has read, so ReadLevel must
 * come before a prediction that is to follow them.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "core/resource/resource_create_desc.h"
#include "standin/fake_device.h"
#include "tests/vp/processor/stabilisation/published_tweaks.h"
#include "vp/processor/stabilisation/histogram_analyzer.h"

namespace roz {
namespace {

// --- Models

// Blocks of a picture that is moved, turned and scaled; one in ten goes its own way.
std::vector<MotionBlock> MakeBlocks(const SimilarityModel& model, f32 strayDistance = 0) {
  std::vector<MotionBlock> blocks;
  for (u32 i = 0; i < 400; ++i) {
    MotionBlock block;
    block.isValid = true;
    block.weight = 1;
    // The grid of 20 by 20 is centred on 0, with x from -0.475 to 0.475 and y over half that
    // range. Scale and angle thus leave the mean of the blocks alone, and just tx and ty move it.
    block.x = f32(i % 20) / 20 - 0.475f;
    block.y = f32(i / 20) / 40 - 0.2375f;
    block.xMatched = model.tx + model.m00 * block.x + model.m01 * block.y;
    block.yMatched = model.ty + model.m10 * block.x + model.m11 * block.y;
    // Column 3 strays one way and column 13 the other, 20 blocks each, so the mean shift stays
    // right. A plain least squares fit would still get the scale wrong by about 0.012 for a
    // distance of 0.05, over ten times what the test allows.
    if (i % 10 == 3) block.xMatched += strayDistance * (i % 20 == 3 ? 1 : -1);
    blocks.push_back(block);
  }
  return blocks;
}

SimilarityModel MakeModel(f32 scale, f32 angle, f32 tx, f32 ty) {
  // The values go by position, so their order has to match the fields of SimilarityModel.
  return {tx,
          ty,
          scale * std::cos(angle),
          scale * std::sin(angle),
          -scale * std::sin(angle),
          scale * std::cos(angle),
          scale,
          angle};
}

TEST(MotionModels, FindTheMotionOfThePicture) {
  struct Row {
    f32 scale, angle, tx, ty, stray;
  } const rows[] = {
      {1, 0, 0.01f, -0.02f, 0}, {1.05f, 0.03f, 0.02f, 0.01f, 0}, {0.97f, -0.02f, 0, 0, 0.05f}};
  for (const Row& row : rows) {
    std::vector<MotionBlock> blocks =
        MakeBlocks(MakeModel(row.scale, row.angle, row.tx, row.ty), row.stray);
    MotionModelEstimator estimator;
    const MotionEstimate motion = estimator.Estimate(blocks, 1920, 1, {});
    const MotionModelResult& found = motion.models[0];
    EXPECT_FALSE(found.isUnstable);
    // The first value is the scale's difference from 1, so 1.05 is found as 0.05.
    EXPECT_NEAR(found.values[0], row.scale - 1, 0.001f);
    EXPECT_NEAR(found.values[1], row.angle, 0.001f);
    EXPECT_NEAR(found.values[2], row.tx, 0.001f);
    EXPECT_NEAR(found.values[3], row.ty, 0.001f);
  }
}

TEST(MotionModels, TellAMovingThingFromThePicture) {
  std::vector<MotionBlock> blocks = MakeBlocks({});
  // The top three rows of 20 move by themselves. With a weight of 1 for each block, 340 are left
  // for the first model and 60 make up the second.
  for (u32 i = 0; i < 60; ++i) blocks[i].xMatched += 0.02f;
  MotionModelEstimator estimator;
  const MotionEstimate motion = estimator.Estimate(blocks, 1920, 2, {});
  EXPECT_FLOAT_EQ(motion.models[0].values[2], 0);
  EXPECT_FLOAT_EQ(motion.models[0].weight, 340);
  EXPECT_NEAR(motion.models[1].values[2], 0.02f, 0.0001f);
  EXPECT_FLOAT_EQ(motion.models[1].weight, 60);
}

// --- The path

struct Path : testing::Test {
  void Play(f32 x, bool isReset = false) {
    MotionEstimate motion;
    motion.models[0].values[2] = x;
    motion.models[0].weight = motion.totalWeight = 100;
    // With a delay of 3 the transform in the middle, at index 3, belongs to a picture that has
    // later ones to be smoothed with.
    path.Update({}, {.motion = motion, .isReset = isReset, .delay = 3, .zoom = 0.9f}, &params);
  }
  CameraPath path;
  StabilizationParams params;
};

TEST_F(Path, LeavesASteadyCameraAlone) {
  Play(0, true);
  EXPECT_EQ(params.transforms[3][3][3], 0) << "not usable";
  for (u32 i = 0; i < 40; ++i) Play(0.01f);
  EXPECT_NEAR(params.transforms[3][0][3], 0, 0.0001f);
  // An even pan needs no correction in the middle. Entry 5 is two pictures further on, at 0.01
  // each.
  EXPECT_NEAR(params.transforms[5][0][3], 0.02f, 0.0001f);
  EXPECT_FLOAT_EQ(params.transforms[3][0][0], 0.9f);
  EXPECT_EQ(params.centreIndex, 3);
}

TEST_F(Path, TakesTheShakingOut) {
  Play(0, true);
  f32 place = 0, shown = 0;
  // The camera swings between 0.004 and 0, and the extra Play below carries on the same rhythm.
  for (u32 i = 0; i < 60; ++i) {
    const f32 moved = i % 2 == 0 ? 0.004f : -0.004f;
    Play(moved);
    place += moved;
  }
  shown = params.transforms[3][0][3];
  Play(0.004f);
  // From one picture to the next the correction changes by a full swing. Its sign depends on the
  // delay, so just the size is compared.
  EXPECT_NEAR(std::fabs(params.transforms[3][0][3] - shown), 0.004f, 0.001f)
      << "moves against the shaking";
}

// --- All of it

struct Analyzer : testing::Test {
  Analyzer() {
    level.width = 1280;
    level.height = 720;
    level.blocksAcross = 40;
    level.blocksDown = 22;
    level.blockCount = 880;
    level.blockWidth = level.blockHeight = level.tileWidth = level.tileHeight = 32;
    device.CreateResource(&results, 4096, 2, ResourceFormat::XRGB8888,
                          {.heapType = kHeapPreferLocal});
  }
  ~Analyzer() override { device.DestroyResource(results); }

  void Write(i32 vectorX, i32 vectorY) {
    auto* const records = reinterpret_cast<BlockMatchRecord*>(device.GetPixels(results));
    for (u32 i = 0; i < level.blockCount; ++i) {
      // Positions are block centres: block 41 is in column 1 of row 1, at 48, 48. The first cost
      // is far below the others, so each match is a clear one.
      records[i] = {{0, 8000, 8000},      0, vectorX, vectorY, i32(i % 40 * 32 + 16),
                    i32(i / 40 * 32 + 16)};
    }
  }
  Result Run() { return analyzer.Run(&device, {.results = &results, .levels = &level}, &params); }

  FakeVideoDevice device;
  PyramidLevel level;
  VideoResource* results = nullptr;
  HistogramAnalyzer analyzer;
  StabilizationParams params;
};

TEST_F(Analyzer, FollowsTheHistogram) {
  for (u32 i = 0; i < 30; ++i) {
    Write(i % 2 == 0 ? 8 : -8, 0);  // four pixels to and fro
    ASSERT_EQ(Run(), kResultOk);
  }
  EXPECT_EQ(params.transforms[0][3][3], 1);
  // Vectors count half pixels, so 8 is four pixels, or 0.003125 of the width.
  EXPECT_NEAR(std::fabs(params.transforms[1][0][3] - params.transforms[0][0][3]), 4.0f / 1280,
              0.0001f);
  device.locksAreBusy = true;
  EXPECT_EQ(Run(), kResultOk) << "nothing is known, and nobody waits";
}

TEST_F(Analyzer, TellsWhatItCosts) {
  constexpr u32 kFrames = 500;
  PublishedTweaks tweaks(*device.shell);
  tweaks.Publish("MotionCollectsCosts", 1);
  level.blockCount = 100;
  Write(8, 0);
  for (u32 i = 0; i < kFrames; ++i) {
    // Costs are gathered in batches: they read 0 before each of the 500 runs and show up after the
    // last one. Fewer runs would leave nothing to check below.
    EXPECT_EQ(analyzer.GetCosts().refits.work, 0u);
    ASSERT_EQ(Run(), kResultOk);
  }
  EXPECT_GE(analyzer.GetCosts().refits.work, kFrames * level.blockCount);
  EXPECT_GT(analyzer.GetCosts().pathFits.work, kFrames);
}

TEST_F(Analyzer, LooksWhereThePictureWent) {
  CandidateList list;
  analyzer.PredictCandidatesFromVotes(level, &list);
  EXPECT_EQ(list.entries[0].dx, 0) << "nobody knows";
  Write(40, 0);
  ASSERT_EQ(analyzer.ReadLevel(&device, results, level, true), kResultOk);
  // The finer level keeps the 40 by 22 blocks and doubles just the picture. A vector of 40 half
  // pixels is 20 pixels in the coarse level and 40 in this one.
  PyramidLevel finer = level;
  finer.index = 0;
  finer.width *= 2;
  finer.height *= 2;
  analyzer.PredictGridFromModel(finer, level, &list);
  ASSERT_EQ(list.entries.size(), 880u);
  EXPECT_EQ(list.entries[0].dx, 40) << "20 pixels in the coarser level";
  // The search starts at the block's centre less the vector, but the vector counts for at most 15
  // here: 16 - 15 instead of 16 - 40. The full 40 stays in dx.
  EXPECT_EQ(list.entries[0].x, 16 - 15) << "no further than the GPU can search";
  analyzer.CopyCoarseVectors(finer, level, &list);
  EXPECT_EQ(list.entries[5].dx, 40);
  analyzer.PropagateCoarseVectors(finer, level, &list);
  EXPECT_EQ(list.entries[5].dx, 40);
  EXPECT_EQ(list.entries[5].x, 5 * 32 + 16 - 15);
  EXPECT_EQ(list.entries[5].y, 16);
  analyzer.PredictCandidatesFromVotes(finer, &list);
  EXPECT_EQ(list.entries[100].dx, 40);

  // One block more in each direction than 40 by 22; the grid has to follow blockCount.
  level.blockCount = 41 * 23;
  HistogramAnalyzer::BuildBlockGrid(level, false, &list);
  EXPECT_EQ(list.entries.size(), 41u * 23);
  level.blockCount = 4096;
  EXPECT_EQ(analyzer.ReadLevel(&device, results, level, false), kResultFailed)
      << "more than there are";
}

}  // namespace
}  // namespace roz
