#pragma once

#include "platform/types.h"

namespace roz {

// Engines of the GPU, as the library numbers them.
enum EngineKind : u32 {
  kEngineMain = 0,  // shaders, kernels, blits

  kEngineDecoder = 1,
  kEngineMjpeg = 8,
  kEngineDecoderNew = 18,  // these two: families whose decoder has a second generation
  kEngineMjpegNew = 19,
  kEngineRegisterJobs = 20,

  kEngineKex = 4,
  kEngineKexSecond = 5,
  kEngineKexDisplay = 6,
  kEngineKexDual = 9,  // command records; takes the place of Display when engineAvailable[6]
  kEngineKex10 = 10,   // nobody uses this one and the next
  kEngineKex11 = 11,

  kEngineHevcEncode0 = 12,  // the older HEVC encoder
  kEngineHevcEncode1 = 13,
  kEngineXep0 = 14,
  kEngineXep1 = 15,
  kEngineXep2 = 16,
  kEngineXepSecond0 = 21,
  kEngineXepSecond1 = 22,
  kEngineXepSecond2 = 23,
  kEngineEncodeCommand = 17,

  kEngineHost2 = 2,  // the host's own
  kEngineHost3 = 3,
  kEngineHost7 = 7,

  kEngineCount = 24
};

// Engines of the older H.264 encoder.
constexpr bool IsKexKind(EngineKind kind) {
  return (kind >= kEngineKex && kind <= kEngineKexDisplay) ||
         (kind >= kEngineKexDual && kind <= kEngineKex11);
}
constexpr bool IsHostKind(EngineKind kind) {
  return kind == kEngineHost2 || kind == kEngineHost3 || kind == kEngineHost7;
}

}  // namespace roz
