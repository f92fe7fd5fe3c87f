/*
 * Checks the blocks of limit words that KexFamilyLimits builds for an encoder, and its helpers for
 * alignment and value lists. Initialize fills the blocks for the variant, looks at the device's
 * adapter, and can run again after the adapter has changed. Alignment and lists work without it.
 */
#include "gpu/family/kex_family_limits.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/adapter/platform_info.h"
#include "gpu/family/gpu.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;
using Words = std::vector<u32>;

// Copies words from the block of a mode without checking the range, so first + count must stay
// inside the block.
Words GetWords(const KexFamilyLimits& limits, u32 mode, u32 first, u32 count) {
  const u32* const words = limits.GetBlock(mode).words + first;
  return {words, words + count};
}

TEST(KexFamilyLimits, BlocksOfEachGeneration) {
  const struct {
    GpuVariant variant;
    u32 fullWidth, fullHeight, svcWidth, svcHeight;
    Words usages;  // with their count
    u32 levels, fullFlags, moreFlags;
  } cases[] = {
      {k110a, 1920, 1920, 1920, 1920, {1, 1, 0}, 15, 0x100, 0},
      {k120a, 1920, 1920, 1920, 1920, {2, 1, 4}, 15, 0x101, 0x100},
      {k130a, 4096, 2160, 1920, 1920, {2, 1, 4}, 16, 0x101, 0x100},
      {k130c, 4096, 4096, 4096, 4096, {2, 1, 4}, 16, 0x100, 0x1010100},
      {k135c, 4096, 2160, 1920, 1920, {2, 1, 4}, 16, 0x100, 0x100},
      {k143b, 4096, 4096, 4096, 4096, {2, 1, 4}, 16, 0x100, 0x1010100},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(u32(test.variant));
    FakeVideoDevice device(test.variant);
    KexFamilyLimits limits(GetGpu(test.variant));
    ASSERT_EQ(limits.Initialize(&device), kResultOk);
    EXPECT_EQ(GetWords(limits, 1, 0, 5),
              (Words{test.fullWidth, 64, test.fullHeight, 64, 100'000'000}));
    EXPECT_EQ(GetWords(limits, 2, 0, 5),
              (Words{test.svcWidth, 64, test.svcHeight, 64, 100'000'000}));
    EXPECT_EQ(GetWords(limits, 1, 5, 3), test.usages);
    for (const u32 mode : {1, 2}) {
      // Word 25 holds the number of levels and words 26 to 41 the levels themselves. So levels[16]
      // is word 41, the sixteenth level: 52, or 0 where there are only 15.
      const Words levels = GetWords(limits, mode, 25, 17);
      EXPECT_EQ(levels[0], test.levels);
      EXPECT_EQ(levels[15], 51u);
      EXPECT_EQ(levels[16], test.levels == 16 ? 52u : 0u);
    }
    EXPECT_EQ(GetWords(limits, 1, 42, 1)[0], test.fullFlags);
    EXPECT_EQ(GetWords(limits, 1, 68, 1)[0], test.moreFlags);
    EXPECT_EQ(GetWords(limits, 1, 62, 2), (Words{70000, 721050}));
    EXPECT_EQ(GetWords(limits, 2, 42, 10), (Words{0, 3, 0, 0, 256, 5, 0, 3, 4, 5}));
    EXPECT_EQ(GetWords(limits, 4, 0, 2), (Words{1, 16}));
    EXPECT_EQ(GetWords(limits, 8, 42, 8), (Words{1, 6, 0, 3, 1, 5, 4, 6}));
  }
}

TEST(KexFamilyLimits, OneVariantHasNoEncoder) {
  FakeVideoDevice device(k110c);
  KexFamilyLimits limits(GetGpu(k110c));
  EXPECT_EQ(limits.Initialize(&device), kResultOk);
  // Round brackets make 125 zeros; Words{125} would be a single element. Initialisation succeeds
  // on k110c but leaves this block empty, and sizes aren't rounded: 1918 is just halved to 959.
  EXPECT_EQ(GetWords(limits, 8, 0, 125), Words(125));
  EXPECT_EQ(limits.AlignWidth(1918, true), 959u);
  EXPECT_EQ(limits.AlignPitch(1921), 1921u);
  EXPECT_FALSE(limits.HasBlock(~0u));
}

TEST(KexFamilyLimits, TheLowestModeCounts) {
  FakeVideoDevice device(k130a);
  KexFamilyLimits limits(GetGpu(k130a));
  EXPECT_EQ(limits.Initialize(nullptr), kResultFailed);
  EXPECT_EQ(limits.Initialize(&device), kResultOk);
  // GetBlock goes by the lowest set bit, 2 in 0b1010, and falls back to block 1 for 0 and 0x100.
  // Its result doesn't tell whether the mode exists; HasBlock does.
  EXPECT_EQ(&limits.GetBlock(0b1010), &limits.GetBlock(2));
  EXPECT_EQ(&limits.GetBlock(0), &limits.GetBlock(1));
  EXPECT_EQ(&limits.GetBlock(0x100), &limits.GetBlock(1));
  EXPECT_TRUE(limits.HasBlock(0b1010));
  EXPECT_FALSE(limits.HasBlock(0x100));
}

TEST(KexFamilyLimits, OneChipHasIntraSecondFields) {
  FakeVideoDevice device(k141a);
  KexFamilyLimits limits(GetGpu(k141a));
  limits.Initialize(&device);
  EXPECT_FALSE(limits.hasIntraSecondField);
  device.shell->platform->adapter.deviceId = 0x686C;
  limits.Initialize(&device);
  EXPECT_TRUE(limits.hasIntraSecondField);
  device.shell->platform.reset();
  EXPECT_EQ(limits.Initialize(&device), kResultInvalid);
}

TEST(KexFamilyLimits, AlignsSizes) {
  const KexFamilyLimits oldest(GetGpu(k110a)), newer(GetGpu(k130a));
  // With true the result is the halved size: 1918 ends at 960, a rounded half. The pitch 1921 goes
  // up to a multiple of 8 on k130a (1928) and of 16 on k110a (1936).
  EXPECT_EQ(newer.AlignWidth(1918, true), 960u);
  EXPECT_EQ(newer.AlignHeight(1081, false), 1082u);
  EXPECT_EQ(oldest.AlignHeight(1081, false), 1088u);
  EXPECT_EQ(newer.AlignPitch(1921), 1928u);
  EXPECT_EQ(oldest.AlignPitch(1921), 1936u);
}

TEST(KexFamilyLimits, ListsFillOnlyTheRoomThatThereIs) {
  const KexFamilyLimits limits(GetGpu(k130a));
  // The room goes in as the count, which comes back as the number of values written; the 9s show
  // what stayed untouched. A room of 5 is fine for three elements because list 2 has just two
  // values.
  const struct {
    u32 index, room, count;
    Words values;
  } cases[] = {
      {2, 5, 2, {0, 3, 9}}, {2, 1, 1, {0, 9, 9}}, {4, 2, 2, {0, 5, 9}}, {5, 3, 0, {9, 9, 9}}};
  for (const auto& test : cases) {
    Words values(3, 9);
    u32 count = test.room;
    limits.GetValueList(test.index, &count, values.data());
    EXPECT_EQ(count, test.count);
    EXPECT_EQ(values, test.values);
  }
  u32 count = 0;
  // With a room of 0 nothing is written, so null will do, and the count comes back as 2 instead of
  // 0.
  limits.GetValueList(0, &count, nullptr);
  EXPECT_EQ(count, 2u);
}

}  // namespace
}  // namespace roz
