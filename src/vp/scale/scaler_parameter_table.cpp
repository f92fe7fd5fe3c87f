/*
 * Turns a reduction factor into the weights of one direction's filters, by finding the two table
 * rows around it and blending them. The search walks from the last row towards the first, so the
 * rows must stay sorted by rising factor. Whether two stages are needed is read from the lower row
 * alone, not from the blend.
 */
#include "vp/scale/scaler_parameter_table.h"

#include <iterator>

namespace roz {
namespace {

// The rows for 3 and 3.001 lie so close together that the change to two stages isn't smeared over
// a range of factors.
constexpr ScalerParameters kRows[] = {{1.0f, 1, 1, 1, 1, 1, 0},
                                      {1.007f, 1, 1, 1, 0.93109f, 0.783892f, 0.0681116f},
                                      {1.015f, 1, 1, 1, 0.820646f, 0.596584f, 0.166667f},
                                      {1.031f, 1, 1, 1, 0.730969f, 0.394876f, 0.25f},
                                      {1.5f, 1, 1, 1, 0.547067f, 0.298304f, 0.25f},
                                      {1.813f, 1, 1, 1, 0.60096f, 0, 0.134354f},
                                      {2.0f, 1, 1, 1, 0.477281f, 0, 0.16607f},
                                      {2.5f, 1, 1, 1, 0.297363f, 0, 0.172478f},
                                      {3.0f, 1, 1, 1, 0.136094f, 0, 0.166253f},
                                      {3.001f, 2, 0, 0, 0.945445f, 1.26672f, 0.25f},
                                      {3.497f, 2, 0, 0, 0.809454f, 0.923649f, 0.237056f},
                                      {4.0f, 2, 0, 0, 0.662266f, 0.863479f, 0.246812f},
                                      {4.129f, 2, 0, 0, 0.69063f, 0.634244f, 0.205585f},
                                      {4.344f, 2, 0, 0, 0.715292f, 0.142577f, 0.147256f},
                                      {4.374f, 2, 0, 0, 0.662073f, 0.392065f, 0.180019f},
                                      {4.561f, 2, 0, 0, 0.631265f, 0, 0.1542f},
                                      {5.0f, 2, 0, 0, 0.487839f, 0, 0.173551f},
                                      {6.0f, 2, 0, 0, 0.27192f, 0, 0.17451f},
                                      {7.0f, 2, 0, 0, 0.0807947f, 0, 0.1693f},
                                      {7.5f, 2, 0, 0, 0, 0, 0.160254f},
                                      {8.0f, 2, 0, 0, 0, 0, 0.120221f},
                                      {10.0f, 2, 0, 0, 0, 0, 0.0442934f},
                                      {12.0f, 2, 0, 0, 0, 0, 0.0212934f}};

constexpr u32 kLast = u32(std::size(kRows)) - 1;

}  // namespace

ScalerParameters GetScalerParameters(f32 factor) {
  // A factor below 1 ends at row 0, and so does one that is no number, since its comparisons fail.
  u32 row = kLast;
  while (row > 0 && !(kRows[row].factor <= factor)) --row;

  const ScalerParameters& from = kRows[row];
  ScalerParameters parameters = from;
  // The last row has no successor to blend with. Row 0 is taken as it is, which holds for factors
  // below 1.007.
  if (row != 0 && row != kLast) {
    const ScalerParameters& to = kRows[row + 1];
    // For 2.25, between 2 and 2.5, the share is 0.5, so lastMiddle lands halfway from 0.477281 to
    // 0.297363, at about 0.387.
    const f32 share = (factor - from.factor) / (to.factor - from.factor);
    for (f32 ScalerParameters::*const value :
         {&ScalerParameters::factor, &ScalerParameters::firstFactor, &ScalerParameters::firstMiddle,
          &ScalerParameters::firstHighest, &ScalerParameters::lastMiddle,
          &ScalerParameters::lastHighest, &ScalerParameters::sharpening}) {
      parameters.*value = from.*value + (to.*value - from.*value) * share;
    }
  }
  // At 3.0005 the blended firstFactor is about 1.5, yet the lower row says 1 and one stage still
  // serves.
  parameters.needsTwoStages = from.firstFactor > 1;
  return parameters;
}

}  // namespace roz
