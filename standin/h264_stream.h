#pragma once

#include <vector>

#include "platform/guid.h"
#include "platform/types.h"

namespace roz {

// Numbers of compressed buffers, as DXVA gives them.
enum DxvaBufferType : u32 {
  kDxvaPictureParameters = 1,
  kDxvaMatrices = 5,
  kDxvaSlices = 6,
  kDxvaBitstream = 7
};

// The plainest H.264 pictures: 64 x 32, one frame each, no references. What the decoder block shows
// depends on `content`.
struct H264Stream {
  static constexpr Guid kDecoder = {
      0x1B81BE68, 0xA0C7, 0x11D3, {0xB9, 0x84, 0x00, 0xC0, 0x4F, 0x2E, 0x73, 0xC5}};
  static constexpr u32 kWidth = 64, kHeight = 32;

  // Empty for buffers that they don't need.
  static std::vector<u8> MakeBuffer(u32 type, u8 content);
};

}  // namespace roz
