#pragma once

#include "platform/types.h"

namespace roz {

enum GamutConversion : u32 {
  kBt709ToBt2020 = 0,
  kBt709ToBt601 = 1,
  kBt709Kept = 2,
  kBt601ToBt2020 = 3,
  kBt601ToBt709 = 4,
  kBt601Kept = 5,
  kBt2020ToBt601 = 6,
  kBt2020ToBt709 = 7,
  kBt2020Kept = 8
};

// Takes linear colours from the primaries of one colour space to those of another.
struct GamutMatrix {
  f32 m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};  // row by row
  u32 conversionKind = 0;                  // GamutConversion

  void GetWithoutOffsets(f32 out[12]) const;  // three rows of four
};

// Both ids are ColorMatrixIds. customPrimaries replace the source's: x and y of red, green, blue,
// white.
GamutMatrix BuildGamutMatrix(u32 sourceId, u32 destinationId, const f32* customPrimaries);

// false: the primaries lie on one line.
bool PrimariesToXyz(f32 out[9], const f32 primaries[8]);
// Scales the three primaries so that together they give white. false: they lie on one line.
bool BalanceToWhite(f32 toXyz[9], const f32 whitePoint[2]);
bool InvertMatrix3x3(f32 out[9], const f32 in[9]);  // false: singular, out unchanged

}  // namespace roz
