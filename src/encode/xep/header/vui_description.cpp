#include "encode/xep/header/vui_description.h"

#include "encode/xep/header/rbsp_bit_writer.h"
#include "encode/xep/session/rate_parameters.h"

namespace roz {

void PutVuiDescription(RbspBitWriter& bits, const VuiAspectRatio& aspectRatio,
                       const VuiOverscan& overscan, const VuiVideoSignal& signal,
                       const VuiChromaLocation& chromaLocation) {
  bits.PutBits(aspectRatio.isPresent, 1);
  if (aspectRatio.isPresent) {
    constexpr u32 kExtended = 255;
    bits.PutBits(aspectRatio.code, 8);
    if (aspectRatio.code == kExtended) {
      bits.PutBits(aspectRatio.width, 16);
      bits.PutBits(aspectRatio.height, 16);
    }
  }

  bits.PutBits(overscan.isPresent, 1);
  if (overscan.isPresent) bits.PutBits(overscan.isAppropriate, 1);

  bits.PutBits(signal.isPresent, 1);
  if (signal.isPresent) {
    bits.PutBits(signal.format, 3);
    bits.PutBits(signal.isFullRange, 1);
    bits.PutBits(signal.hasColorDescription != 0, 1);
    if (signal.hasColorDescription != 0) {
      bits.PutBits(signal.primaries, 8);
      bits.PutBits(signal.transfer, 8);
      bits.PutBits(signal.matrix, 8);
    }
  }

  bits.PutBits(chromaLocation.isPresent, 1);
  if (chromaLocation.isPresent) {
    bits.PutUe(chromaLocation.topField);
    bits.PutUe(chromaLocation.bottomField);
  }
}

}  // namespace roz
