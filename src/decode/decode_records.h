#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "platform/types.h"

namespace roz {

// Stream types of the decoder block.
enum class KdxCodecType : u32 {
  H264Legacy = 0,
  Vc1 = 1,
  Mpeg2Idct = 2,
  Mpeg2 = 3,
  Mpeg4 = 4,
  Vc1Idct = 6,
  H264 = 7,
  Mjpeg = 8,
  Hevc = 16,
  Vp9 = 17,
  Av1 = 19
};

// What a front end asks for. Decoding reads the first eight words; `codec` is one bit of the
// family's codec mask.
struct DecodeCreateRequest {
  u32 width = 0, height = 0;
  ResourceFormat format = {};
  u32 rates[4] = {}, codec = 0, zero[3] = {}, configuration[12] = {};
  u16 tail[2] = {};
};

struct DecodeBufferList {
  u32 count = 0;
  DecodeBufferView* const* buffers = nullptr;
};

// One piece of work for the decoder block. A null buffer is absent.
struct DecodeSubmission {
  VideoResource* messageBuffer = nullptr;
  VideoResource* bitstreamBuffer = nullptr;
  u32 bitstreamSize = 0, bitstreamOffset = 0;
  VideoResource* sessionScratch = nullptr;
  VideoResource* feedbackBuffer = nullptr;
  VideoResource* dpbBuffer = nullptr;  // the work surface of inverse transforms

  // Inverse transforms only.
  VideoResource* pictureBuffer = nullptr;
  VideoResource* residualBuffer = nullptr;
  VideoResource* controlBuffer = nullptr;
  VideoResource* deblockingBuffer = nullptr;

  VideoResource* scalingBuffer = nullptr;  // quantisation matrices
  VideoResource* workBuffer = nullptr;
  VideoResource* decodeTarget = nullptr;     // or, when the output is scaled,
  VideoResource* downscaleTarget = nullptr;  // this one
  VideoResource* codecBuffer = nullptr;      // probabilities, film grain
  VideoResource* filterTableBuffer = nullptr;
  VideoResource* histogramBuffer = nullptr;

  // The current picture's own surface, then those it refers to, up to the first null.
  VideoResource* referenceSurfaces[17] = {};

  u32 submitFlag = 0;  // kept with the readback copy of the target
  u32 unused = 0;
  u32 bitstreamCapacity = 0;
  u32 pictureBufferSize = 0, residualBufferSize = 0, controlBufferSize = 0,
      deblockingBufferSize = 0;
  u32 scalingBufferSize = 0, codecBufferSize = 0;
  u32 histogramOffset = 0;
};

}  // namespace roz
