#include "decode/codec_decoder_factory.h"

#include <algorithm>
#include <iterator>

#include "core/make.h"
#include "decode/codecs/av1/av1_decoder.h"
#include "decode/codecs/h264/h264_decoder.h"
#include "decode/codecs/h264/h264_legacy_decoder.h"
#include "decode/codecs/hevc_decoder.h"
#include "decode/codecs/idct_decoder.h"
#include "decode/codecs/mjpeg_decoder.h"
#include "decode/codecs/mpeg2_decoder.h"
#include "decode/codecs/mpeg4_decoder.h"
#include "decode/codecs/vc1_decoder.h"
#include "decode/codecs/vp9/vp9_decoder.h"
#include "gpu/family/codec_bits.h"

namespace roz {
namespace {

using Codec = std::unique_ptr<KdxCodecDecoderBase>;

template <class Decoder>
Codec Create(const DecodeFamilyTraits& traits, u32 width, u32 height) {
  return Make<Decoder>(traits, width, height);
}

template <KdxCodecType kType>
Codec CreateIdct(const DecodeFamilyTraits& traits, u32 width, u32 height) {
  return Make<KdxIdctDecoder>(traits, width, height, kType);
}

template <class Decoder, KdxCodecType kType, u32 kBitstreamBytes>
Codec CreateSized(const DecodeFamilyTraits& traits, u32 width, u32 height) {
  std::unique_ptr<Decoder> decoder = Make<Decoder>(traits, width, height);
  if (decoder == nullptr) return nullptr;
  decoder->codecType = kType;
  decoder->bitstreamCapacity = kBitstreamBytes;
  return decoder;
}

Codec CreateH264(const DecodeFamilyTraits& traits, u32 width, u32 height) {
  const auto create = traits.hasNewH264
                          ? CreateSized<KdxH264Decoder, KdxCodecType::H264, 1843200>
                          : CreateSized<KdxH264LegacyDecoder, KdxCodecType::H264Legacy, 3686400>;
  return create(traits, width, height);
}

constexpr u32 kNoLimit = ~0u;

struct CodecRow {
  u32 codec;
  Codec (*create)(const DecodeFamilyTraits& traits, u32 width, u32 height);
  u32 maxWidth = kNoLimit, maxHeight = kNoLimit;
  bool isTenBit = false;
};

constexpr CodecRow kCodecs[] = {
    {kCodecMpeg2Idct, CreateIdct<KdxCodecType::Mpeg2Idct>, 1920, 1152},
    {kCodecVc1Idct, CreateIdct<KdxCodecType::Vc1Idct>, 1920, 1152},
    {kCodecMpeg2, Create<KdxMpeg2Decoder>, 2048, 2048},
    {kCodecVc1, Create<KdxVc1Decoder>, 2048, 2048},
    {kCodecMpeg4Private, Create<KdxMpeg4AltDecoder>, 2304, 2304},
    {kCodecMpeg4, Create<KdxMpeg4Decoder>},
    {kCodecMjpeg, Create<KdxMjpegDecoder>},
    {kCodecH264, CreateH264},
    {kCodecH264Mvc, CreateH264},
    {kCodecH264Stereo, CreateH264},
    {kCodecHevc, CreateSized<KdxHevcDecoder, KdxCodecType::Hevc, 7077888>},
    {.codec = kCodecHevcMain10,
     .create = CreateSized<KdxHevcMain10Decoder, KdxCodecType::Hevc, 7077888>,
     .isTenBit = true},
    {kCodecVp9, CreateSized<KdxVp9Decoder, KdxCodecType::Vp9, 7077888>},
    {.codec = kCodecVp9TenBit,
     .create = CreateSized<KdxVp9TenBitDecoder, KdxCodecType::Vp9, 7077888>,
     .isTenBit = true},
    {.codec = kCodecAv1,
     .create = CreateSized<KdxAv1Decoder, KdxCodecType::Av1, 28311552>,
     .isTenBit = true},
};

}  // namespace

Codec CreateCodecDecoderObject(const DecodeFamilyTraits& traits, u32 codec, u32 width, u32 height) {
  const auto row = std::ranges::find(kCodecs, codec, &CodecRow::codec);
  if (row == std::end(kCodecs) || width > row->maxWidth || height > row->maxHeight) return nullptr;
  Codec decoder = row->create(traits, width, height);
  if (decoder == nullptr) return nullptr;
  decoder->codec = codec;
  if (row->isTenBit) decoder->alignment = traits.tenBitPitchAlignment;
  return decoder;
}

}  // namespace roz
