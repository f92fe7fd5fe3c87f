/*
 * Checks the words that the pass constant functions write into a locked block, and who releases
 * the blocks. The fixture adds one block and reads it back through the fake device's memory. Lock
 * and creation failures are set on the device just before the call that should meet them.
 */
#include "shader/pipeline/pass_constants.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "core/resource/video_resource.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

class PassConstants : public testing::Test {
 protected:
  PassConstants() {
    EXPECT_EQ(blocks.Add(), kResultOk);
    // The pattern makes untouched words differ from words cleared to zero.
    std::memset(device.GetPixels(blocks.blocks[0]), 0xCC, kBytes);
  }
  // 1000 stands for 1.0, where words are floats.
  std::vector<u32> Read(u32 firstWord, u32 count) {
    std::vector<u32> words(count);
    std::memcpy(words.data(), device.GetPixels(blocks.blocks[0]) + 4 * firstWord, 4 * count);
    return words;
  }
  static u32 Bits(f32 value) { return std::bit_cast<u32>(value); }

  static constexpr u32 kBytes = 4 * kConstantBlockWords;
  FakeVideoDevice device;
  // Declared after the device, so it is destroyed first and can still release its blocks there.
  PassConstantBlocks blocks{&device};
};

TEST_F(PassConstants, SayHowLargeTheGridIs) {
  ASSERT_EQ(FillPassConstants(&device, blocks.blocks[0], 100, 50, 32, 8), kResultOk);
  std::vector<u32> expected = {100, 50, 1, 2, 32, 8, 1, 0, 3, 6, 1, 0};
  expected.resize(kConstantBlockWords);
  expected[21] = Bits(0.5f);
  expected[22] = Bits(1);
  expected[23] = Bits(2);
  EXPECT_EQ(Read(0, kConstantBlockWords), expected);

  ASSERT_EQ(WriteDispatchHeader(&device, blocks.blocks[0], 64, 24,
                                {.groupWidth = 32, .groupHeight = 8, .depth = 9, .dimensions = 3}),
            kResultOk);
  EXPECT_EQ(Read(0, 24), (std::vector<u32>{64, 24, 9, 3, 32, 8, 1, 0, 2, 3, 9, 0,
                                           0,  0,  0, 0, 0,  0, 0, 0, 0, 0, 0, 0}));
}

TEST_F(PassConstants, HoldSizesWithTheirSteps) {
  VideoResource* const block = blocks.blocks[0];
  ASSERT_EQ(block->Lock(&device, 0), kResultOk);
  // Without the clearing, the words around the entry would keep the 0xCC pattern.
  ClearPassSurfaceMemory(block);
  // Entry 1 begins at word 4, and its reciprocals follow at word 8.
  WriteTexCoordEntry(block, 1, 40, 20);
  block->Unlock(&device);
  EXPECT_EQ(Read(0, 16), (std::vector<u32>{0, 0, 0, 0, 40, 20, 1, 0, Bits(0.025f), Bits(0.05f),
                                           Bits(1), 0, 0, 0, 0, 0}));
  EXPECT_EQ(Read(kConstantBlockWords - 1, 1), std::vector<u32>{0});
}

TEST_F(PassConstants, FailWithTheLock) {
  device.failLock = 1;
  EXPECT_EQ(FillPassConstants(&device, blocks.blocks[0], 1, 1, 1, 1), kResultFailed);
  // The block still holds its pattern, so a failed lock writes nothing.
  EXPECT_EQ(Read(0, 1), std::vector<u32>{0xCCCCCCCC});
}

TEST_F(PassConstants, GoWithTheirRun) {
  const u32 before = device.liveResources;
  {
    PassConstantBlocks more(&device);
    EXPECT_EQ(more.Add(), kResultOk);
    device.failCreation = 1;
    EXPECT_EQ(more.Add(17), kResultFailed);
    EXPECT_EQ(more.Add(17), kResultOk);
    // The failed Add left no entry behind, so the retry is at index 1 and only two resources are
    // added.
    EXPECT_EQ(more.blocks[1]->width, 17u);
    EXPECT_EQ(device.liveResources, before + 2);
  }
  EXPECT_EQ(device.liveResources, before);
}

}  // namespace
}  // namespace roz
