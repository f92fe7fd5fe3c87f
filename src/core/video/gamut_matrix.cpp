#include "core/video/gamut_matrix.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "core/video/color_conversion.h"

namespace roz {
namespace {

enum Primaries : u8 { kSmpteC, kBt709, kBt2020, kPrimariesCount, kNoPrimaries = kPrimariesCount };

constexpr f32 kToXyz[kPrimariesCount][9] = {
    {0.393589f, 0.365250f, 0.191631f, 0.212413f, 0.701044f, 0.086543f, 0.018742f, 0.111931f,
     0.958156f},
    {0.412391f, 0.357584f, 0.180481f, 0.212639f, 0.715169f, 0.072192f, 0.019331f, 0.119195f,
     0.950532f},
    {0.636958f, 0.144617f, 0.168881f, 0.2627f, 0.677998f, 0.059302f, 0, 0.028073f, 1.060985f}};

Primaries GetSourcePrimaries(u32 id) {
  if (id == kMatrixFromBt601 || id == kMatrixFromBt601Full) return kSmpteC;
  if (id == kMatrixFromBt709 || id == kMatrixFromBt709Full) return kBt709;
  return id == kMatrixFromBt2020TenBit || id == kMatrixFromBt2020Full ? kBt2020 : kNoPrimaries;
}

Primaries GetDestinationPrimaries(u32 id) {
  if (id == kMatrixToBt601 || id == kMatrixToBt601Full) return kSmpteC;
  if (id == kMatrixToBt709 || id == kMatrixToBt709Full) return kBt709;
  return id == kMatrixToBt2020TenBit || id == kMatrixToBt2020Full ? kBt2020 : kNoPrimaries;
}

// By source and destination; the diagonal and an unknown destination keep the colours.
constexpr u8 kConversions[kPrimariesCount][kPrimariesCount + 1] = {
    {kBt601Kept, kBt601ToBt709, kBt601ToBt2020, kBt601Kept},
    {kBt709ToBt601, kBt709Kept, kBt709ToBt2020, kBt709Kept},
    {kBt2020ToBt601, kBt2020ToBt709, kBt2020Kept, kBt2020Kept}};

void Multiply(f32 out[9], const f32 a[9], const f32 b[9]) {
  for (u32 i = 0; i < 9; ++i) {
    const f32 *const row = a + i / 3 * 3, *const column = b + i % 3;
    out[i] = row[0] * column[0] + row[1] * column[3] + row[2] * column[6];
  }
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
  if (!BalanceToWhite(columns, primaries + 6)) return false;
  std::copy_n(columns, 9, out);
  return true;
}

GamutMatrix BuildGamutMatrix(u32 sourceId, u32 destinationId, const f32* customPrimaries) {
  GamutMatrix matrix;
  const Primaries source = GetSourcePrimaries(sourceId);
  const Primaries destination = GetDestinationPrimaries(destinationId);
  if (source == kNoPrimaries) return matrix;
  matrix.conversionKind = kConversions[source][destination];
  if (destination == kNoPrimaries || destination == source) return matrix;

  f32 toXyz[9];
  std::copy_n(kToXyz[source], 9, toXyz);
  if (customPrimaries != nullptr && !PrimariesToXyz(toXyz, customPrimaries)) {
    std::copy_n(GamutMatrix().m, 9, toXyz);
  }
  f32 fromXyz[9];
  InvertMatrix3x3(fromXyz, kToXyz[destination]);
  Multiply(matrix.m, fromXyz, toXyz);
  return matrix;
}

void GamutMatrix::GetWithoutOffsets(f32 out[12]) const {
  for (u32 row = 0; row < 3; ++row) {
    std::copy_n(m + 3 * row, 3, out + 4 * row);
    out[4 * row + 3] = 0;
  }
}

}  // namespace roz
