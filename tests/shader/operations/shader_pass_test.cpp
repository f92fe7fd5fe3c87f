/*
 * Checks the 4096-byte block of constants a pass hands to its program, and when ShaderPass writes
 * it again. BlockScene writes a block through the fake device and reads its words back from the
 * plane's memory. The last test makes locks fail to tell a write from a skipped one.
 */
#include "shader/operations/shader_pass.h"

#include <gtest/gtest.h>

#include <cstring>

#include "shader/operations/dispatch_rows.h"
#include "standin/draw_scene.h"

namespace roz {
namespace {

struct BlockScene {
  // What a block says, up to a word.
  std::vector<u32> Read(u32 count) {
    std::vector<u32> words(count);
    const SurfaceBase& plane = *block.GetPlane();
    EXPECT_EQ(plane.GetSize(), 4096u);
    std::memcpy(words.data(), device.GetPixels(plane.GetResource()), 4 * count);
    return words;
  }
  static u32 Bits(f32 value) { return std::bit_cast<u32>(value); }

  FakeVideoDevice device;
  ConstantBlock block;
};

TEST(ConstantBlocks, SayHowTheThreadsStand) {
  BlockScene scene;
  const ThreadGrid odd = {
      .width = 100, .height = 50, .groupWidth = 32, .groupHeight = 8, .hasFractions = true};
  ASSERT_EQ(scene.block.WriteThreads(&scene.device, odd), kResultOk);
  // Words 8 and 9 count whole groups, rounded down: 100 / 32 gives 3 and 50 / 8 gives 6.
  std::vector<u32> expected = {100, 50, 1, 2, 32, 8, 1, 0, 3, 6, 1, 0};
  expected.resize(1024);
  expected[21] = scene.Bits(0.5f);
  expected[22] = scene.Bits(1);
  expected[23] = scene.Bits(2);
  EXPECT_EQ(scene.Read(1024), expected);

  ASSERT_EQ(scene.block.WriteThreads(&scene.device, {64, 24, 32, 8, 9, 3}), kResultOk);
  EXPECT_EQ(scene.Read(24), (std::vector<u32>{64, 24, 9, 3, 32, 8, 1, 0, 2, 3, 9, 0,
                                              0,  0,  0, 0, 0,  0, 0, 0, 0, 0, 0, 0}));
}

TEST(ConstantBlocks, HoldSizesWithTheirSteps) {
  BlockScene scene;
  // Byte offset 16 is word 4. The size is followed by its reciprocals, 1 / 40 and 1 / 20.
  ASSERT_EQ(scene.block.Write(&scene.device, ConstantWords({{0, 7u}}).AddSize(16, 40, 20)),
            kResultOk);
  EXPECT_EQ(scene.Read(16), (std::vector<u32>{7, 0, 0, 0, 40, 20, 1, 0, scene.Bits(0.025f),
                                              scene.Bits(0.05f), scene.Bits(1), 0, 0, 0, 0, 0}));
}

TEST(ShaderPasses, WriteConstantsOnlyWhenTheyChange) {
  DrawScene scene;
  VideoDevice* const device = &scene.device;
  ShaderPass pass(kSumRows);
  const auto run = [&](f32 strength) {
    const Result result = pass.SetThreads(device, 64, 64);
    if (result != kResultOk) return result;
    const Result written = pass.SetConstants(device, {{0, 64u}, {16, strength}});
    return written == kResultOk ? pass.Run(device, {&scene.table, &scene.luma}) : written;
  };
  EXPECT_EQ(run(1), kResultOk);
  // The armed failure survives the next run, as unchanged constants need no lock. It strikes when
  // the strength becomes 2, and those values must not count as written, or the last run would skip
  // them.
  scene.device.failLock = 1;
  EXPECT_EQ(run(1), kResultOk);
  EXPECT_EQ(run(2), kResultFailed);
  EXPECT_EQ(run(2), kResultOk) << "a failed write is tried again";
}

}  // namespace
}  // namespace roz
