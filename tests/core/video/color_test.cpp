#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "core/video/color_conversion.h"
#include "core/video/fast_math.h"
#include "core/video/gamut_matrix.h"

namespace roz {
namespace {

TEST(ColorMatrix, InversePairsBothWays) {
  for (const auto& [id, inverse] : {std::pair{0, 12}, {12, 0}, {2, 11}, {7, 7}, {40, 40}}) {
    EXPECT_EQ(InverseColorMatrixId(id), u32(inverse));
  }
}

TEST(ColorMatrix, ConvertsPrimaryColoursToYuv) {
  struct Case {
    u8 r, g, b, y, u, v;
  };
  for (const Case& row :
       {Case{0, 0, 0, 15, 127, 127}, {255, 255, 255, 234, 127, 127}, {255, 0, 0, 81, 89, 239}}) {
    u8 y, u, v;
    ConvertColor8(row.r, row.g, row.b, &y, &u, &v, kMatrixToBt601);
    EXPECT_EQ(y, row.y);
    EXPECT_EQ(u, row.u);
    EXPECT_EQ(v, row.v);
  }
}

TEST(GamutMatrix, KeepsWhite) {
  using enum ColorPrimaries;
  const GamutMatrix matrix = BuildGamutMatrix(Bt709, Bt2020);
  for (u32 row = 0; row < 3; ++row) {
    EXPECT_NEAR(matrix.m[3 * row] + matrix.m[3 * row + 1] + matrix.m[3 * row + 2], 1, 1e-3);
  }
  EXPECT_NEAR(matrix.m[0], 0.6274, 1e-3);
  EXPECT_EQ(BuildGamutMatrix(Unknown, Bt709).m[1], 0);
}

TEST(GamutMatrix, TakesThePrimariesOfADisplay) {
  const f32 bt709[8] = {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0.3127f, 0.3290f};
  const GamutMatrix standard = BuildGamutMatrix(ColorPrimaries::Bt709, ColorPrimaries::Bt2020);
  const GamutMatrix custom = BuildGamutMatrix(bt709, ColorPrimaries::Bt2020);
  for (u32 i = 0; i < 9; ++i) EXPECT_NEAR(custom.m[i], standard.m[i], 1e-3) << i;

  const f32 unusable[][8] = {{0.1f, 0.1f, 0.2f, 0.2f, 0.3f, 0.3f, 0.3f, 0.3f},   // on one line
                             {0.64f, 0.33f, 0.30f, 0.60f, 0.15f, 0.06f, 0, 0}};  // without white
  for (const auto& primaries : unusable) {
    f32 unused[9];
    EXPECT_FALSE(PrimariesToXyz(unused, primaries));
    EXPECT_EQ(BuildGamutMatrix(primaries, ColorPrimaries::Bt2020).m[0], standard.m[0]);
  }
}

TEST(FastMath, AngleIsCloseInEveryDirection) {
  for (f32 angle = -3.1f; angle < 3.1f; angle += 0.05f) {
    EXPECT_NEAR(FastAtan2(std::sin(angle), std::cos(angle)), angle, 0.0021f);
  }
  constexpr f32 kPi = std::numbers::pi_v<f32>;
  EXPECT_EQ(FastAtan2(0, 0), kPi);
  EXPECT_EQ(FastAtan2(0, -1), kPi);
  EXPECT_EQ(FastAtan2(-1, 0), -kPi / 2);
}

TEST(FastMath, PqCodesEndAtTenThousandCandelas) {
  EXPECT_FLOAT_EQ(LinearToPq(10'000), 1);
  EXPECT_NEAR(LinearToPq(100), 0.5081, 1e-3);
  EXPECT_NEAR(LinearToPq(0), 7.3e-7, 1e-8);
}

}  // namespace
}  // namespace roz
