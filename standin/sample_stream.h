#pragma once

#include <span>
#include <vector>

#include "gpu/family/codec_bits.h"
#include "platform/guid.h"
#include "standin/byte_record.h"

namespace roz {

// Numbers of compressed buffers, as DXVA gives them.
enum DxvaBufferType : u32 {
  kDxvaPictureParameters = 1,
  kDxvaMacroblocks = 2,
  kDxvaResiduals = 3,
  kDxvaDeblocking = 4,
  kDxvaMatrices = 5,
  kDxvaSlices = 6,
  kDxvaBitstream = 7
};

// The plainest pictures of a codec: 64 x 32, one frame each, no references. What the decoder block
// shows depends on `content`.
struct SampleStream {
  static constexpr u32 kWidth = 64, kHeight = 32, kMacroblocks = 8;

  const char* name;
  u32 codec;  // a codec bit
  u32 parameterBytes;
  RecordFields parameters;
  std::vector<u8> bitstreamHead;  // before the content; none: transformed by the application
  u32 matrixBytes = 0, sliceBytes = 0;
  u32 sliceLength = 0;  // where the record of a slice has it

  std::vector<u8> MakeBuffer(u32 type, u8 content) const;  // empty if the codec has none
};

std::span<const SampleStream> GetSampleStreams();

// One that the decoder with this GUID can play, or null.
const SampleStream* FindSampleStream(const Guid& decoder);

// The one that most tests play.
inline constexpr Guid kH264Decoder = {
    0x1B81BE68, 0xA0C7, 0x11D3, {0xB9, 0x84, 0x00, 0xC0, 0x4F, 0x2E, 0x73, 0xC5}};
const SampleStream& GetH264Stream();

}  // namespace roz
