#pragma once

#include "platform/types.h"

namespace roz {

inline constexpr u32 kTransferEntries = 1024;

// Curves between signals and light, both of 0 to 1, that kernels look up. Light of 1 is 10,000
// cd/m2 for PQ.
enum class TransferCurve : u32 {
  PqToLight = 0,
  LightToPq = 1,  // by the tenth root of the light, which leaves dark tones enough entries
  LightToBt709 = 3,
  Bt709ToLight = 4,
  LightToHlg = 5,
  HlgToLight = 6
};

void BuildTransferTable(TransferCurve, f32 table[kTransferEntries]);

// cd/m2 of the darkest and of the brightest colour
struct ToneRange {
  bool operator==(const ToneRange&) const = default;

  f32 sourceMin = 0, sourceMax = 0, targetMin = 0, targetMax = 0;
};

// From PQ to PQ: compresses the highlights of the source into what the target can show.
void BuildToneCurveTable(const ToneRange&, f32 table[kTransferEntries]);

}  // namespace roz
