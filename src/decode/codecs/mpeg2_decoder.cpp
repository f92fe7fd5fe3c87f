#include "decode/codecs/mpeg2_decoder.h"

#include <algorithm>

#include "addressing/bit_math.h"
#include "core/resource/video_resource.h"
#include "gpu/family/codec_bits.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kLargestSide = 2048;
constexpr u32 kFrameStructure = 3;

u8 GetCodingType(const DxvaPictureParameters& picture) {
  if (picture.isIntra != 0) return 1;
  return picture.hasBackwardPrediction != 0 ? 3 : 2;
}

}  // namespace

KdxMpeg2Decoder::KdxMpeg2Decoder(const DecodeFamilyTraits& traits, u32 width, u32 height)
    : KdxCodecDecoder(traits, width, height) {
  codecType = KdxCodecType::Mpeg2;
  codec = kCodecMpeg2;
  bitstreamCapacity = 1843200;
  alignBitstream_ = false;
  usesAuxPlane_ = traits.usesTargetLayout;
}

u64 KdxMpeg2Decoder::GetDpbSize() const {
  return u64(RoundUp(RoundUp(width_, 16), alignment)) * DivideUp(height_, 16) * 96;
}

Result KdxMpeg2Decoder::ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) {
  if (kind == ResourceFormat::InverseQuantizationData) return SetMatrices(data, size);
  DxvaPictureParameters picture;
  if (kind != ResourceFormat::PictureParamsData ||
      ReadDxvaRecord(data, size, &picture) != kResultOk) {
    return kResultFailed;
  }
  return SetPicture(picture);
}

Result KdxMpeg2Decoder::SetPicture(const DxvaPictureParameters& picture) {
  // The session has the size of frames, also when the picture is a field.
  const u32 fieldCount = picture.pictureStructure == kFrameStructure ? 1 : 2;
  u32 width = (picture.widthMinus1 + 1u) * (picture.macroblockWidthMinus1 + 1u);
  u32 height = (picture.heightMinus1 + 1u) * (picture.macroblockHeightMinus1 + 1u) * fieldCount;
  if (decodeTarget != nullptr) {
    width = std::min(width, decodeTarget->width);
    height = std::min(height, decodeTarget->height);
  }
  if (width > kLargestSide || height > kLargestSide) return kResultFailed;
  const Result result = SetCodedSize(width, height);
  if (result != kResultOk) return result;
  message_.SetPicture(0, width, height / fieldCount, RoundUp(width, alignment));

  block_.decodedPicture = picture.decodedPicture;
  block_.forwardReference = picture.forwardReference;
  block_.backwardReference = picture.backwardReference;
  block_.chromaFormat = picture.chromaFormat;
  block_.codingType = GetCodingType(picture);
  block_.reserved = picture.reserved;
  for (u32 i = 0; i < 4; ++i) block_.fCodes[i] = u8(GetField(picture.fCodes, 12 - 4 * i, 4));
  const u32 elements = picture.codingElements;
  block_.intraDcPrecision = u8(GetField(elements, 14, 2));
  block_.pictureStructure = u8(GetField(elements, 12, 2));
  block_.topFieldFirst = u8(GetField(elements, 11, 1));
  block_.framePredictionOnly = u8(GetField(elements, 10, 1));
  block_.concealmentVectors = u8(GetField(elements, 9, 1));
  block_.quantizerScaleType = u8(GetField(elements, 8, 1));
  block_.intraVlcFormat = u8(GetField(elements, 7, 1));
  block_.alternateScan = u8(GetField(elements, 6, 1));
  pictureParamsSeen_ = true;
  return kResultOk;
}

Result KdxMpeg2Decoder::SetMatrices(const u8* data, u32 size) {
  if (!quantMatrixSeen_) std::ranges::fill(block_.hasMatrix, false);
  const Result result = ReadQuantizerMatrices(data, size, &block_.matrices, block_.hasMatrix);
  if (result == kResultOk) quantMatrixSeen_ = true;
  return result;
}

Result KdxMpeg2Decoder::PrepareFrame(VideoDevice*) {
  if (!quantMatrixSeen_) std::ranges::fill(block_.hasMatrix, false);
  return message_.SetParameterBlock(&block_, sizeof(block_));
}

}  // namespace roz
