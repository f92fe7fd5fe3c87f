#pragma once

#include "core/forward.h"
#include "core/video/hdr_metadata.h"

namespace roz {

enum TransferClass : u32 {
  kTransferGamma22 = 0,
  kTransferSt2084 = 1,
  kTransferLinear = 2,
  kTransferHlg = 3
};

// How the composer takes a conversion between two DXGI colour spaces; descriptions that don't apply
// when it knows no such conversion.
struct ColorSpacePair {
  HdrColorDescription input, output;
};
ColorSpacePair DescribeColorSpaces(u32 inputSpace, u32 outputSpace);

bool IsSt2084(u32 dxgiSpace);

// The DXGI space of RGB pictures in the same colours.
u32 GetRgbSpace(u32 dxgiSpace);

// The same for the bit field of older hosts.
HdrColorDescription DescribeColorBits(u32 bits, const VideoResource&);
inline constexpr u32 kNominalRangeBits = 0x30, kFullRange = 0x20;

// Where the colour space has the chroma samples of a picture.
void SetChromaSiting(VideoResource*, u32 dxgiSpace);

}  // namespace roz
