#include "encode/xep/session/record_fields.h"

namespace roz {

void ComputePictureShares(LayerRateBlock& block) {
  const u64 pictures = block.frameRateNumerator, seconds = block.frameRateDenominator;
  const u64 peak = block.peakBitrate * seconds;
  block.targetBitsPerPicture = u32(block.targetBitrate * seconds / pictures);
  block.peakBitsPerPicture = u32(peak / pictures);
  block.peakBitsFraction = u32((peak % pictures << 32) / pictures);
}

u32 GetTableMode(u32 sequenceModeCode) {
  static constexpr u32 kModes[] = {0, 4, 5, 6, 1, 2, 3, 7, 8};
  return kModes[sequenceModeCode];
}

}  // namespace roz
