#pragma once

#include <memory>

#include "decode/codecs/codec_decoder_base.h"

namespace roz {

// The decoder object for one CodecBit, ready to be initialised. Null when the decoder block has no
// such codec, or not for pictures of this size, and when memory is short.
std::unique_ptr<KdxCodecDecoderBase> CreateCodecDecoderObject(const DecodeFamilyTraits& traits,
                                                              u32 codec, u32 width, u32 height);

}  // namespace roz
