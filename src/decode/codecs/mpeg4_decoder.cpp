#include "decode/codecs/mpeg4_decoder.h"

#include <algorithm>

#include "addressing/bit_math.h"
#include "gpu/family/codec_bits.h"
#include "platform/rounding.h"

namespace roz {
namespace {

// Bits of Mpeg4ParameterBlock::flags.
enum Mpeg4Flags : u32 {
  kHasIntraMatrix = 0x8,
  kHasOtherMatrix = 0x10,
  kAlwaysSet = 0x2042  // tools that the profile doesn't have are off
};

#pragma pack(push, 1)
struct PrivatePictureParameters {
  u32 decodedPicture, forwardReference, backwardReference, feedbackNumber, word16;
  u8 profileAndLevel, layerVersion, layerShape;
  u16 width, height, timeIncrementResolution;
  u32 flags;
  u8 quantizerType;
  QuantizerMatrices matrices;
  u8 spriteEnable;
  u16 spriteRectangle[4];
  u8 warpingPointCount, warpingAccuracy, spriteBrightnessChange, lowLatencySprite;
  u32 word175;
  u8 byte179, pad180[76];
};
#pragma pack(pop)
static_assert(sizeof(PrivatePictureParameters) == 256);
static_assert(offsetof(PrivatePictureParameters, spriteEnable) == 162);
static_assert(offsetof(PrivatePictureParameters, byte179) == 179);

struct PrivatePictureStatus {
  u16 feedbackNumber = 0, decodedPicture = 0;
  u8 byte4 = 0;
  u8 bufferType = 0xFF;  // all
  u8 status = 0, reserved = 0;
  u16 affectedMacroblocks = 0;
};
static_assert(sizeof(PrivatePictureStatus) == 10);

u32 GetFlags(const DxvaMpeg4PictureParameters& picture) {
  return kAlwaysSet | (picture.shortVideoHeader & 1u) | u32(picture.interlaced) << 2 |
         u32(picture.quarterSample) << 5 | u32(picture.noResyncMarkers) << 7 |
         u32(picture.dataPartitioned) << 8 | u32(picture.reversibleVlc) << 9 |
         u32(picture.reducedResolution) << 11;
}

Mpeg4ParameterBlock MakeBlock(const DxvaMpeg4PictureParameters& picture) {
  Mpeg4ParameterBlock block;
  block.decodedPicture = picture.decodedPicture;
  block.forwardReference = picture.forwardReference;
  block.backwardReference = picture.backwardReference;
  block.profileAndLevel = picture.profileAndLevel;
  block.layerVersion = picture.layerVersion;
  block.width = u16(RoundUp(picture.width, 16));
  block.height = u16(RoundUp(picture.height, 16));
  block.timeIncrementResolution = picture.timeIncrementResolution;
  block.flags = GetFlags(picture);
  block.quantizerType = picture.quantizerType;
  block.spriteEnable = picture.spriteEnable;
  block.warpingPointCount = picture.warpingPointCount;
  block.warpingAccuracy = picture.warpingAccuracy;

  constexpr u32 kNoDistance = 255;
  for (u32 i = 0; i < 2; ++i) {
    block.trb[i] = picture.trb[i];
    block.trd[i] = picture.trd[i];
    if (block.trb[i] != kNoDistance || block.trd[i] != kNoDistance) block.hasDistances = 1;
  }
  block.codingType = picture.codingType;
  block.quantizer = picture.quantizer;
  block.coded = picture.coded;
  block.roundingType = picture.roundingType;
  block.intraDcVlcThreshold = picture.intraDcVlcThreshold;
  block.topFieldFirst = picture.topFieldFirst;
  block.alternateVerticalScan = picture.alternateVerticalScan;
  block.forwardFCode = picture.forwardFCode;
  block.backwardFCode = picture.backwardFCode;
  return block;
}

Mpeg4ParameterBlock MakeBlock(const PrivatePictureParameters& picture) {
  Mpeg4ParameterBlock block;
  block.decodedPicture = picture.decodedPicture;
  block.forwardReference = picture.forwardReference;
  block.backwardReference = picture.backwardReference;
  block.profileAndLevel = picture.profileAndLevel;
  block.layerVersion = picture.layerVersion;
  block.layerShape = picture.layerShape;
  block.width = u16(RoundUp(picture.width, 16));
  block.height = u16(RoundUp(picture.height, 16));
  block.timeIncrementResolution = picture.timeIncrementResolution;
  block.flags = picture.flags & 0xFFFF;
  block.quantizerType = picture.quantizerType;
  block.matrices = picture.matrices;
  block.spriteEnable = picture.spriteEnable;
  for (u32 i = 0; i < 4; ++i) block.spriteRectangle[i] = picture.spriteRectangle[i];
  block.warpingPointCount = picture.warpingPointCount;
  block.warpingAccuracy = picture.warpingAccuracy;
  block.spriteBrightnessChange = picture.spriteBrightnessChange;
  block.lowLatencySprite = picture.lowLatencySprite;
  block.word180 = picture.word175 & 7;
  block.byte184 = picture.byte179;
  return block;
}

}  // namespace

KdxMpeg4Decoder::KdxMpeg4Decoder(const DecodeFamilyTraits& traits, u32 width, u32 height)
    : KdxCodecDecoder(traits, width, height) {
  codecType = KdxCodecType::Mpeg4;
  codec = kCodecMpeg4;
  bitstreamCapacity = 1843200;
  usesAuxPlane_ = traits.usesTargetLayout;
}

Result KdxMpeg4Decoder::CreateResources(VideoDevice* device) {
  const Result result = KdxCodecDecoder::CreateResources(device);
  return result == kResultOk ? statusRing_.Create(GetStatusBytes()) : result;
}

Result KdxMpeg4Decoder::ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) {
  if (kind == ResourceFormat::InverseQuantizationData) return SetMatrices(data, size);
  DxvaMpeg4PictureParameters picture;
  if (kind != ResourceFormat::PictureParamsData ||
      ReadDxvaRecord(data, size, &picture) != kResultOk) {
    return kResultFailed;
  }
  return SetPicture(picture.feedbackNumber, picture.width, picture.height, MakeBlock(picture));
}

// Also takes back the matrices: they follow the picture parameters.
Result KdxMpeg4Decoder::SetPicture(u32 feedbackNumber, u32 width, u32 height,
                                   const Mpeg4ParameterBlock& block) {
  const Result result = ReserveCodedSize(width, height);
  if (result != kResultOk) return result;
  message_.SetPicture(feedbackNumber, width, height, RoundUp(width, alignment));
  block_ = block;
  pictureParamsSeen_ = true;
  return kResultOk;
}

Result KdxMpeg4Decoder::SetMatrices(const u8* data, u32 size) {
  bool isNew[2] = {};
  const Result result = ReadQuantizerMatrices(data, size, &block_.matrices, isNew);
  if (isNew[0]) block_.flags |= kHasIntraMatrix;
  if (isNew[1]) block_.flags |= kHasOtherMatrix;
  return result;
}

// The block finds the slices by itself.
Result KdxMpeg4Decoder::ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8*,
                                         u32) {
  return AppendBitstream(device, data, size);
}

Result KdxMpeg4Decoder::PrepareFrame(VideoDevice*) {
  return message_.SetParameterBlock(&block_, sizeof(block_));
}

void KdxMpeg4Decoder::OnOutputAssigned(KdxOutputEntry* entry) {
  entry->feedbackNumber = message_.feedbackNumber;
  entry->currentPicture = block_.decodedPicture;
}

Result KdxMpeg4Decoder::RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) {
  if (feedback.number != entry.feedbackNumber) return kResultFailed;
  AddStatus(feedback, entry);
  return kResultOk;
}

// Its hosts tell pictures apart by the number alone.
void KdxMpeg4Decoder::AddStatus(const DecodeFeedback& feedback, const KdxOutputEntry&) {
  const DxvaPictureStatus status = {.feedbackNumber = u16(feedback.number),
                                    .status = feedback.status,
                                    .affectedMacroblocks = feedback.affectedBlocks};
  statusRing_.Add(&status);
}

// --- Private picture parameters

KdxMpeg4AltDecoder::KdxMpeg4AltDecoder(const DecodeFamilyTraits& traits, u32 width, u32 height)
    : KdxMpeg4Decoder(traits, width, height) {
  codec = kCodecMpeg4Private;
}

Result KdxMpeg4AltDecoder::ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) {
  PrivatePictureParameters picture;
  if (kind != ResourceFormat::PictureParamsData ||
      ReadDxvaRecord(data, size, &picture) != kResultOk) {
    return kResultFailed;
  }
  return SetPicture(picture.feedbackNumber, picture.width, picture.height, MakeBlock(picture));
}

u32 KdxMpeg4AltDecoder::GetStatusBytes() const { return sizeof(PrivatePictureStatus); }

void KdxMpeg4AltDecoder::AddStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) {
  const PrivatePictureStatus status = {.feedbackNumber = u16(feedback.number),
                                       .decodedPicture = u16(entry.currentPicture),
                                       .status = feedback.status,
                                       .affectedMacroblocks = feedback.affectedBlocks};
  statusRing_.Add(&status);
}

}  // namespace roz
