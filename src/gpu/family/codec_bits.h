#pragma once

#include "platform/types.h"

namespace roz {

enum CodecBit : u32 {
  kCodecMpeg2Idct = 1,
  kCodecH264 = 2,
  kCodecVc1 = 4,
  kCodecMpeg2 = 8,
  kCodecMpeg4Private = 0x10,
  kCodecH264Mvc = 0x80,
  kCodecVc1Idct = 0x200,
  kCodecMjpeg = 0x400,
  kChannelEncode = 0x800,
  kCodecH264Stereo = 0x1000,
  kCodecMpeg4 = 0x2000,
  kChannelCompute = 0x8000,
  kCodecHevc = 0x10000,
  kCodecHevcMain10 = 0x20000,
  kCodecVp9 = 0x100000,
  kCodecVp9TenBit = 0x200000,
  kCodecAv1 = 0x400000,
  kChannelShaderTest = 0x800000
};

}  // namespace roz
