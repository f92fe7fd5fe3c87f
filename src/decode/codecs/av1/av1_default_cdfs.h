#pragma once

#include "platform/types.h"

namespace roz {

// The decoder block starts every stream with these sets of CDFs, one for each context of the
// coefficients' quantiser.
struct Av1CdfSet {
  u16 words[11264];
};
constexpr u32 kAv1CdfSetCount = 4;

// All write into a set that was cleared; together they fill it.
void WriteCommonCdfs(Av1CdfSet* set);
void WriteMvCdfs(Av1CdfSet* set);
void WriteCoefficientCdfs(Av1CdfSet* set, u32 quantizerContext);

}  // namespace roz
