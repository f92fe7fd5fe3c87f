#include "decode/codecs/av1/av1_film_grain.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>

#include "tests/decode/codecs/checksum.h"

namespace roz {
namespace {

using Points = std::vector<std::pair<u8, u8>>;

struct GrainCase {
  const char* name;
  u16 seed;
  u8 bitDepth, scaleShift, lag, coefficientShift, fromLuma;
  bool hasCoefficients;
  Points y, cb, cr;
  // From another implementation of the published process: a checksum, and where it starts.
  u32 checksum;
  i16 luma[4], chroma[4];
};

const GrainCase kCases[] = {
    {"luma only",
     0x1234,
     8,
     0,
     0,
     6,
     0,
     false,
     {{0, 20}, {128, 90}, {255, 40}},
     {},
     {},
     0xFCB67D61,
     {-39, -5, 16, 27},
     {0, 0, 0, 0}},
    {"all planes, 10 bits",
     0xBEEF,
     10,
     1,
     3,
     7,
     0,
     true,
     {{10, 20}, {200, 255}},
     {{64, 100}},
     {{0, 0}, {255, 255}},
     0xD2652D78,
     {102, -55, 34, 39},
     {87, 48, -176, 54}},
    {"chroma from luma",
     0x00FF,
     8,
     0,
     1,
     6,
     1,
     true,
     {{0, 0}, {255, 255}},
     {},
     {},
     0x20CE4A28,
     {-1, -4, -2, -30},
     {-85, -9, 49, 19}},
    {"chroma only",
     7,
     8,
     0,
     2,
     8,
     0,
     true,
     {},
     {{0, 50}},
     {},
     0x0D930A05,
     {0, 0, 0, 0},
     {32, 13, -5, -65}},
};

template <size_t kMost>
void SetPoints(const Points& from, u8 (&to)[kMost][2], u8* count) {
  *count = u8(from.size());
  for (size_t i = 0; i < from.size(); ++i) {
    to[i][0] = from[i].first;
    to[i][1] = from[i].second;
  }
}

Av1GrainParameters MakeParameters(const GrainCase& c) {
  Av1GrainParameters out;
  out.grainSeed = c.seed;
  out.bitDepthMinus8 = c.bitDepth - 8;
  out.grainScaleShift = c.scaleShift;
  out.arCoeffLag = c.lag;
  out.arCoeffShift = c.coefficientShift;
  out.chromaScalingFromLuma = c.fromLuma;
  SetPoints(c.y, out.scalingPointsY, &out.numYPoints);
  SetPoints(c.cb, out.scalingPointsCb, &out.numCbPoints);
  SetPoints(c.cr, out.scalingPointsCr, &out.numCrPoints);
  if (!c.hasCoefficients) return out;
  for (i32 i = 0; i < 24; ++i) out.arCoeffsY[i] = i8(i * 5 % 23 - 11);
  for (i32 i = 0; i < 25; ++i) {
    out.arCoeffsCb[i] = i8(i * 7 % 19 - 9);
    out.arCoeffsCr[i] = i8(i * 3 % 17 - 8);
  }
  return out;
}

TEST(Av1FilmGrain, IsThatOfTheStandard) {
  Av1PictureData data;
  Av1FilmGrain grain;  // what one picture leaves doesn't count for the next
  for (const GrainCase& c : kCases) {
    SCOPED_TRACE(c.name);
    grain.Generate(MakeParameters(c), &data);
    EXPECT_TRUE(std::ranges::equal(std::span(data.luma[0].samples[0]).first(4), c.luma));
    EXPECT_TRUE(std::ranges::equal(std::span(data.cb[0].samples[0]).first(4), c.chroma));
    const u8* const bytes = reinterpret_cast<const u8*>(&data);
    EXPECT_EQ(GetChecksum(std::span(bytes + offsetof(Av1PictureData, luma),
                                    bytes + offsetof(Av1PictureData, pad20224))),
              c.checksum);
  }
}

TEST(Av1FilmGrain, ScalingTables) {
  u16 table[256] = {7};
  Av1FilmGrain::BuildScalingTable({}, table);
  EXPECT_EQ(table[0], 7);

  const u8 one[][2] = {{64, 100}};
  Av1FilmGrain::BuildScalingTable(one, table);
  EXPECT_TRUE(std::ranges::all_of(table, [](u16 value) { return value == 100; }));

  const u8 diagonal[][2] = {{0, 0}, {255, 255}};
  u16 expected[256];
  std::iota(std::begin(expected), std::end(expected), 0);
  Av1FilmGrain::BuildScalingTable(diagonal, table);
  EXPECT_TRUE(std::ranges::equal(table, expected));
}

}  // namespace
}  // namespace roz
