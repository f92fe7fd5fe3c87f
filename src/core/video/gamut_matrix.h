#pragma once

#include "core/video/color_space.h"
#include "platform/types.h"

namespace roz {

// Takes linear colours from the primaries of one colour space to those of another.
struct GamutMatrix {
  f32 m[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};  // row by row

  void GetWithoutOffsets(f32 out[12]) const;  // three rows of four
};

// Unknown primaries count as BT.709, like those of all videos before BT.2020.
GamutMatrix BuildGamutMatrix(ColorPrimaries from, ColorPrimaries to);
// From a display's: x and y of red, green, blue, white. Without usable ones it counts as BT.709.
GamutMatrix BuildGamutMatrix(const f32 primaries[8], ColorPrimaries to);

// false: there is no white, or the primaries lie on one line.
bool PrimariesToXyz(f32 out[9], const f32 primaries[8]);
// Scales the three primaries so that together they give white. false: they lie on one line.
bool BalanceToWhite(f32 toXyz[9], const f32 whitePoint[2]);
bool InvertMatrix3x3(f32 out[9], const f32 in[9]);  // false: singular, out unchanged

}  // namespace roz
