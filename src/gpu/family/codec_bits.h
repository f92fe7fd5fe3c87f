#pragma once

#include "platform/types.h"

namespace roz {

// One bit for each codec, and for the channels that are opened like a decoder. A request names one
// of them.
enum CodecBit : u32 {
  kCodecMpeg2Idct = 1,
  kCodecH264 = 2,
  kCodecVc1 = 4,
  kCodecMpeg2 = 8,
  kCodecMpeg4Private = 0x10,
  kCodecNewerH264 = 0x20,  // the second generation of H.264 decoding; not asked for by itself
  kCodecPrivateIdct = 0x40,
  kCodecH264Mvc = 0x80,
  kCodecVc1Idct = 0x200,
  kCodecMjpeg = 0x400,
  kChannelEncode = 0x800,
  kCodecH264Stereo = 0x1000,
  kCodecMpeg4 = 0x2000,
  kChannelPrivate = 0x4000,
  kChannelCompute = 0x8000,
  kCodecHevc = 0x10000,
  kCodecHevcMain10 = 0x20000,
  kCodecMjpegEngine = 0x80000,  // an engine of its own for MJPEG; not asked for either
  kCodecVp9 = 0x100000,
  kCodecVp9TenBit = 0x200000,
  kCodecAv1 = 0x400000,
  kChannelShaderTest = 0x800000
};

// Whose applications may ask what became of their pictures.
inline constexpr u32 kCodecsWithStatus =
    kCodecH264 | kCodecVc1 | kCodecMpeg4Private | kCodecH264Mvc | kCodecH264Stereo | kCodecMpeg4 |
    kCodecHevc | kCodecHevcMain10 | kCodecVp9 | kCodecVp9TenBit | kCodecAv1;

}  // namespace roz
