#include "core/video/gamut_matrix.h"

#include <algorithm>
#include <cmath>

namespace roz {
namespace {

constexpr f32 kBt709ToXyz[] = {0.412391f, 0.357584f, 0.180481f, 0.212639f, 0.715169f,
                               0.072192f, 0.019331f, 0.119195f, 0.950532f};
constexpr f32 kBt2020ToXyz[] = {0.636958f, 0.144617f, 0.168881f, 0.2627f,  0.677998f,
                                0.059302f, 0,         0.028073f, 1.060985f};

const f32* GetMatrixToXyz(ColorPrimaries primaries) {
  return primaries == ColorPrimaries::Bt2020 ? kBt2020ToXyz : kBt709ToXyz;
}

void Multiply(f32 out[9], const f32 a[9], const f32 b[9]) {
  for (u32 i = 0; i < 9; ++i) {
    const f32 *const row = a + i / 3 * 3, *const column = b + i % 3;
    out[i] = row[0] * column[0] + row[1] * column[3] + row[2] * column[6];
  }
}

GamutMatrix BuildFromXyz(const f32 toXyz[9], ColorPrimaries to) {
  f32 fromXyz[9];
  InvertMatrix3x3(fromXyz, GetMatrixToXyz(to));
  GamutMatrix matrix;
  Multiply(matrix.m, fromXyz, toXyz);
  return matrix;
}

}  // namespace

bool InvertMatrix3x3(f32 out[9], const f32 in[9]) {
  const auto minor = [&](u32 a, u32 b, u32 c, u32 d) { return in[a] * in[d] - in[b] * in[c]; };
  const f32 cofactors[9] = {minor(4, 5, 7, 8), minor(2, 1, 8, 7), minor(1, 2, 4, 5),
                            minor(5, 3, 8, 6), minor(0, 2, 6, 8), minor(2, 0, 5, 3),
                            minor(3, 4, 6, 7), minor(1, 0, 7, 6), minor(0, 1, 3, 4)};
  const f32 determinant = in[0] * cofactors[0] + in[1] * cofactors[3] + in[2] * cofactors[6];
  if (std::fabs(determinant) < 1e-7f) return false;
  for (u32 i = 0; i < 9; ++i) out[i] = cofactors[i] / determinant;
  return true;
}

bool BalanceToWhite(f32 toXyz[9], const f32 whitePoint[2]) {
  f32 inverse[9];
  if (!InvertMatrix3x3(inverse, toXyz)) return false;
  const f32 x = whitePoint[0], y = whitePoint[1];
  const f32 white[3] = {x / y, 1, (1 - x - y) / y};
  for (u32 i = 0; i < 3; ++i) {
    const f32* const row = inverse + 3 * i;
    const f32 scale = row[0] * white[0] + row[1] * white[1] + row[2] * white[2];
    for (u32 j = i; j < 9; j += 3) toXyz[j] *= scale;
  }
  return true;
}

bool PrimariesToXyz(f32 out[9], const f32 primaries[8]) {
  f32 columns[9];
  for (u32 i = 0; i < 3; ++i) {
    const f32 x = primaries[2 * i], y = primaries[2 * i + 1];
    columns[i] = x;
    columns[3 + i] = y;
    columns[6 + i] = 1 - x - y;
  }
  if (!(primaries[7] > 0) || !BalanceToWhite(columns, primaries + 6)) return false;
  std::copy_n(columns, 9, out);
  return true;
}

GamutMatrix BuildGamutMatrix(ColorPrimaries from, ColorPrimaries to) {
  const f32* const toXyz = GetMatrixToXyz(from);
  return toXyz == GetMatrixToXyz(to) ? GamutMatrix() : BuildFromXyz(toXyz, to);
}

GamutMatrix BuildGamutMatrix(const f32 primaries[8], ColorPrimaries to) {
  f32 toXyz[9];
  return PrimariesToXyz(toXyz, primaries) ? BuildFromXyz(toXyz, to)
                                          : BuildGamutMatrix(ColorPrimaries::Bt709, to);
}

void GamutMatrix::GetWithoutOffsets(f32 out[12]) const {
  for (u32 row = 0; row < 3; ++row) {
    std::copy_n(m + 3 * row, 3, out + 4 * row);
    out[4 * row + 3] = 0;
  }
}

}  // namespace roz
