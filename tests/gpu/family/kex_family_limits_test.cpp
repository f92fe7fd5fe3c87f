#include "gpu/family/kex_family_limits.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/adapter/platform_info.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

using enum GpuVariant;
using Words = std::vector<u32>;

Words GetWords(const KexFamilyLimits& params, u32 mode, u32 first, u32 count) {
  const u32* const words = params.GetBlock(mode).words + first;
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
    KexFamilyLimits params(test.variant);
    ASSERT_EQ(params.Initialize(&device), kResultOk);
    EXPECT_EQ(GetWords(params, 1, 0, 5),
              (Words{test.fullWidth, 64, test.fullHeight, 64, 100'000'000}));
    EXPECT_EQ(GetWords(params, 2, 0, 5),
              (Words{test.svcWidth, 64, test.svcHeight, 64, 100'000'000}));
    EXPECT_EQ(GetWords(params, 1, 5, 3), test.usages);
    for (const u32 mode : {1, 2}) {
      const Words levels = GetWords(params, mode, 25, 17);
      EXPECT_EQ(levels[0], test.levels);
      EXPECT_EQ(levels[15], 51u);
      EXPECT_EQ(levels[16], test.levels == 16 ? 52u : 0u);
    }
    EXPECT_EQ(GetWords(params, 1, 42, 1)[0], test.fullFlags);
    EXPECT_EQ(GetWords(params, 1, 68, 1)[0], test.moreFlags);
    EXPECT_EQ(GetWords(params, 1, 62, 2), (Words{70000, 721050}));
    EXPECT_EQ(GetWords(params, 2, 42, 10), (Words{0, 3, 0, 0, 256, 5, 0, 3, 4, 5}));
    EXPECT_EQ(GetWords(params, 4, 0, 2), (Words{1, 16}));
    EXPECT_EQ(GetWords(params, 8, 42, 8), (Words{1, 6, 0, 3, 1, 5, 4, 6}));
  }
}

TEST(KexFamilyLimits, OneVariantHasNoEncoder) {
  FakeVideoDevice device(k110c);
  KexFamilyLimits params(k110c);
  EXPECT_EQ(params.Initialize(&device), kResultOk);
  EXPECT_FALSE(params.HasBlock(~0u));
  EXPECT_EQ(GetWords(params, 8, 0, 125), Words(125));
  EXPECT_EQ(params.AlignWidth(1918, true), 959u);
}

TEST(KexFamilyLimits, TheLowestModeCounts) {
  FakeVideoDevice device(k130a);
  KexFamilyLimits params(k130a);
  EXPECT_EQ(params.Initialize(nullptr), kResultFailed);
  EXPECT_EQ(params.Initialize(&device), kResultOk);
  EXPECT_EQ(&params.GetBlock(0b1010), &params.GetBlock(2));
  EXPECT_EQ(&params.GetBlock(0), &params.GetBlock(1));
  EXPECT_EQ(&params.GetBlock(0x100), &params.GetBlock(1));
}

TEST(KexFamilyLimits, OneChipHasAnOptionMore) {
  FakeVideoDevice device(k141a);
  KexFamilyLimits params(k141a);
  params.Initialize(&device);
  EXPECT_FALSE(params.options[12]);
  device.shell->platform->adapter.deviceId = 0x686C;
  params.Initialize(&device);
  EXPECT_TRUE(params.options[12]);
  device.shell->platform.reset();
  EXPECT_EQ(params.Initialize(&device), kResultInvalid);
}

TEST(KexFamilyLimits, AlignsSizes) {
  const KexFamilyLimits oldest(k110a), newer(k130a);
  EXPECT_EQ(newer.AlignWidth(1918, true), 960u);
  EXPECT_EQ(newer.AlignHeight(1081, false), 1082u);
  EXPECT_EQ(newer.AlignPitch(1921), 1928u);
  EXPECT_EQ(oldest.AlignHeight(1081, false), 1088u);
  EXPECT_EQ(oldest.AlignPitch(1921), 1936u);
}

TEST(KexFamilyLimits, ValueListsFitTheRoom) {
  const KexFamilyLimits params(k130a);
  u32 values[5] = {9, 9, 9, 9, 9}, count = 5;
  params.GetValueList(2, &count, values);
  EXPECT_EQ(Words(values, values + 3), (Words{0, 3, 9}));
  EXPECT_EQ(count, 2u);
  count = 1;
  params.GetValueList(4, &count, values);
  EXPECT_EQ(Words(values, values + 2), (Words{0, 3}));
  EXPECT_EQ(count, 1u);
  params.GetValueList(4, &count, nullptr);
  EXPECT_EQ(count, 2u);
  params.GetValueList(5, &count, values);
  EXPECT_EQ(count, 0u);
}

}  // namespace
}  // namespace roz
