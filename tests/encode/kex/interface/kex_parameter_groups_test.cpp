/*
 * Checks the translation between an application's parameter blocks and the session configuration
 * in both directions. ReadKexGroup fills a block from the configuration, and WriteKexGroup stores
 * a block and marks the group as changed. The first test sends each group there and back, and the
 * other two pin down single words and bits, which a round trip alone can't prove. The level in the
 * context decides which words of a block are used and which flags its mask shows.
 */
#include "encode/kex/interface/kex_parameter_groups.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

namespace roz {
namespace {

constexpr u32 kConfigWords = sizeof(KexSessionConfig) / 4;
using Block = std::array<u32, 160>;

u32* GetWords(KexSessionConfig& config) { return reinterpret_cast<u32*>(&config); }

struct Group {
  const char* name;
  KexParameterGroup group;
  u32 layer, level;
  u32 changed, mask;
};

// What is read is written back to where it came from.
TEST(KexParameterGroups, ReadAndWriteMeetTheSameWords) {
  // The changed bit of a rate moves with its layer: 0x4 for layer 0, and 0x4 << 3 = 0x20 for layer
  // 3. The mask grows with the level, so some groups appear at several levels.
  for (const Group& row : {Group{"rate 2", kKexGroupRate, 0, 2, 0x4, 0},
                           Group{"rate 3", kKexGroupRate, 0, 3, 0x4, 0x3},
                           Group{"rate 4", kKexGroupRate, 0, 4, 0x4, 0x1FF},
                           Group{"rate 7", kKexGroupRate, 0, 7, 0x4, 0xFFF},
                           Group{"layer rate", kKexGroupLayerRate, 3, 7, 0x20, 0xFFF},
                           Group{"motion 5", kKexGroupMotion, 0, 5, 0x400, 0},
                           Group{"motion 6", kKexGroupMotion, 0, 6, 0x400, 1},
                           Group{"distortion 6", kKexGroupDistortion, 0, 6, 0x800, 1},
                           Group{"VUI", kKexGroupVui, 0, 6, 0x2000, 0},
                           Group{"buffering", kKexGroupBuffering, 0, 6, 0x4000, 0},
                           Group{"timing", kKexGroupTiming, 0, 6, 0x8000, 0},
                           Group{"pan-scan", kKexGroupPanScan, 0, 6, 0x10000, 0},
                           Group{"17", kKexGroupSeventeen, 0, 6, 0x20000, 0},
                           Group{"layers 4", kKexGroupLayers, 0, 4, 0x2, 0},
                           Group{"layers 6", kKexGroupLayers, 0, 6, 0x2, 3},
                           Group{"picture 4", kKexGroupPicture, 0, 4, 0x1, 0xD7},
                           Group{"picture 6", kKexGroupPicture, 0, 6, 0x1, 0x3D7}}) {
    KexSessionConfig config;
    for (u32 i = 1; i < kConfigWords; ++i) GetWords(config)[i] = 1;  // also good as flags
    // Both blocks start as zeros, so words that the group doesn't use are equal in the final
    // comparison.
    Block block = {}, again = {};
    const KexGroupContext context = {.level = row.level, .macroblockCount = 10};
    ReadKexGroup(row.group, context, config, row.layer, block.data());
    EXPECT_EQ(block[1], row.mask) << row.name;

    // A fresh configuration, so that a word which the write misses keeps its default and shows up
    // as a difference after the second read.
    KexSessionConfig target;
    ASSERT_TRUE(WriteKexGroup(row.group, context, block.data(), row.layer, &target)) << row.name;
    EXPECT_EQ(target.groups, row.changed) << row.name;
    ReadKexGroup(row.group, context, target, row.layer, again.data());
    EXPECT_EQ(again, block) << row.name;
  }
}

// If two fields were swapped in both reading and writing, the round trip would still succeed.
// Different values in each field show that every one lands in its own word.
TEST(KexParameterGroups, NamesOfSomeFields) {
  KexSessionConfig config;
  Block block = {};
  config.rateControl[0].frameRateDen = 1;
  config.rateControl[0].gopSize = 2;
  config.rateControl[0].vbvBufferSize = 3;
  config.rateControl[0].maxAuSize = 4;
  config.rateControl[0].vbvBufferLevel = 5;
  config.rateControl[0].reInitDisable = 6;
  ReadKexGroup(kKexGroupRate, {.level = 7}, config, 0, block.data());
  EXPECT_EQ(block[6], 1u);
  EXPECT_EQ(block[7], 2u);
  EXPECT_EQ(block[11], 3u);
  EXPECT_EQ(block[12], 4u);
  EXPECT_EQ(block[13], 5u);
  EXPECT_EQ(block[21], 6u);

  config.pictureControl.numMbsPerSlice = 4;
  config.pictureControl.intraRefreshMode = 2;
  config.pictureControl.forceImbPeriod = 9;
  config.pictureControl.bPicPattern = 3;
  ReadKexGroup(kKexGroupPicture, {.level = 4, .macroblockCount = 10}, config, 0, block.data());
  // Slices are counted in the block but sized in the configuration: 10 macroblocks in slices of 4
  // make 3 slices, the last with 2.
  EXPECT_EQ(block[16], 3u);
  EXPECT_EQ(block[17], 7u);
  EXPECT_EQ(block[18], 9u);
  EXPECT_EQ(block[28], 3u);

  block.fill(99);
  config.vui.cbrFlag[0] = 8;
  ReadKexGroup(kKexGroupVui, {.level = 4}, config, 0, block.data());
  EXPECT_EQ(block[90], 8u);
  EXPECT_EQ(std::count(&block[26], &block[58], 99u), 32);  // bit rates but the first
}

TEST(KexParameterGroups, ClockWordsKeepTheirOtherBits) {
  KexSessionConfig config;
  Block block = {};
  // With all bits set, the result shows how wide each field is: 22 bits for the flags and 17 for
  // the time.
  block[9] = block[12] = 0xFFFFFFFF;
  ASSERT_TRUE(WriteKexGroup(kKexGroupTiming, {.level = 4}, block.data(), 0, &config));
  EXPECT_EQ(config.pictureTiming.clockFlags[0], 0x3FFFFFu);
  EXPECT_EQ(config.pictureTiming.clockTime[0], 0x1FFFFu);
  // Bits above the lower 22 are set beforehand; the write must replace the lower ones with 1 and
  // leave these as they are.
  config.pictureTiming.clockFlags[0] = 0xF0000000;
  block[9] = 1;
  ASSERT_TRUE(WriteKexGroup(kKexGroupTiming, {.level = 4}, block.data(), 0, &config));
  EXPECT_EQ(config.pictureTiming.clockFlags[0], 0xF0000001u);
}

}  // namespace
}  // namespace roz
