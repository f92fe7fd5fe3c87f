#pragma once

#include "platform/types.h"

namespace roz {

enum EngineKind : u32 {
  kEngineMain = 0,  // shaders, kernels, blits
  kEngineDecoder = 1,
  kEngineMjpeg = 8,
  kEngineDecoderNew = 18,
  kEngineMjpegNew = 19,  // new: families with decoder flag 36
  kEngineKex = 4,
  kEngineKexSecond = 5,
  kEngineKexDisplay = 6,
  kEngineKexDual = 9,  // command records; Display when engineAvailable[6]
  kEngineHevcEncode0 = 12,
  kEngineHevcEncode1 = 13,  // older HEVC encoder
  kEngineXep0 = 14,
  kEngineXep1 = 15,
  kEngineXep2 = 16,
  kEngineXepSecond0 = 21,
  kEngineXepSecond1 = 22,
  kEngineXepSecond2 = 23,
  kEngineEncodeCommand = 17,
  kEngineRegisterJobs = 20,
  kEngineHost2 = 2,
  kEngineHost3 = 3,
  kEngineHost7 = 7,
  kEngineKex10 = 10,
  kEngineKex11 = 11,  // nobody uses these
  kEngineCount = 24
};

}  // namespace roz
