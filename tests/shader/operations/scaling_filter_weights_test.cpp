/*
 * Tests the four-tap scaling weights as floats and as the packed words made from them. The same
 * taps are expected from two builders with different phase counts, and the state object is then
 * checked for packing, for updates per axis and for empty rectangles.
 */
#include "shader/operations/scaling_filter_weights.h"

#include <gtest/gtest.h>

namespace roz {
namespace {

TEST(ScalingFilterTaps, FollowTheRatio) {
  struct {
    f32 ratio;
    u32 phase;
    f32 taps[4];
  } const cases[] = {{1, 0, {0, 1, 0, 0}},
                     {1, 4, {-0.126562f, 0.885937f, 0.282812f, -0.042187f}},
                     {2, 8, {-0.1125f, 0.6125f, 0.6125f, -0.1125f}},
                     {0.5f, 0, {0.220885f, 0.558230f, 0.220885f, 0}},
                     {0.5f, 8, {0.045799f, 0.454201f, 0.454201f, 0.045799f}}};
  for (const auto& test : cases) {
    f32 weights[kScalingPhases][4], table[kCubicPhases][4];
    ComputeScalingFilterTaps(test.ratio, kScalingSharpness, weights);
    BuildResamplingTable(table[0], test.ratio, kScalingSharpness);
    for (u32 i = 0; i < 4; ++i) {
      EXPECT_NEAR(weights[test.phase][i], test.taps[i], 2e-6f) << test.ratio << ' ' << test.phase;
      // Phases are counted in sixteenths, so the finer table is read at a multiple: phase 8 is its
      // middle row.
      EXPECT_NEAR(table[kCubicPhases / 16 * test.phase][i], test.taps[i], 2e-6f) << test.ratio;
    }
  }
}

TEST(ScalingFilterState, GivesTheWeightsAsTheGpuTakesThem) {
  ScalingFilterState state;
  const FloatRect small = {0, 0, 100, 100}, large = {0, 0, 200, 200};
  // The ratio is the first rectangle over the second, here 200 / 100 = 2.
  const std::span<const u32> words = state.GetWords(large, small);
  // Two axes of nine phases, two words each.
  ASSERT_EQ(words.size(), 36u);
  EXPECT_EQ(words[0], 0x200u);                           // 0, 1
  EXPECT_EQ(words[1], 1u << 22);                         // 0, 0
  // Taps are cut to 9 fraction bits, with 0x400 as the sign: 0.6125 * 512 = 313.6 gives 0x139, and
  // 0.1125 * 512 = 57.6 gives 0x39.
  EXPECT_EQ(words[16], 8u << 23 | 0x439 << 11 | 0x139);  // -0.1125, 0.6125
  EXPECT_EQ(words[35], 1u << 27 | 8 << 23 | 1 << 22 | 0x139 << 11 | 0x439);

  // Copied because the span shows the state's own storage, which the next call rewrites. Only the
  // height ratio changes there.
  const u32 across = words[16], down = words[34];
  state.GetWords({0, 0, 200, 50}, small);
  EXPECT_EQ(words[16], across);
  EXPECT_NE(words[34], down);
  EXPECT_TRUE(state.GetWords(large, {5, 5, 5, 10}).empty());
  EXPECT_TRUE(state.GetWords({5, 5, 10, 5}, small).empty());
}

}  // namespace
}  // namespace roz
