#include "decode/codecs/vc1_decoder.h"

#include <algorithm>

#include "addressing/bit_math.h"
#include "gpu/family/codec_bits.h"
#include "platform/rounding.h"

namespace roz {
namespace {

// Bits of DxvaPictureParameters::concealmentMethod, with which private hosts say more.
constexpr u8 kHasPrivateInfo = 0x80, kLocksTarget = 0x4, kPrivateProfile = 0x3;
constexpr u32 kNoProfile = 3;

constexpr u32 kHasPrivateInfoFlag = 0x100;  // in Vc1ParameterBlock::sequenceFlags

Vc1ParameterBlock MakeBlock(const DxvaPictureParameters& picture, bool isAdvanced) {
  const bool hasPrivateInfo = (picture.concealmentMethod & kHasPrivateInfo) != 0;
  const u32 privateProfile = picture.concealmentMethod & kPrivateProfile;
  Vc1ParameterBlock block;
  block.profile = isAdvanced ? 2 : 1;
  if (hasPrivateInfo && privateProfile != kNoProfile) block.profile = privateProfile;

  if (isAdvanced) {
    block.sequenceFlags = picture.deblockConfined & ~1u;
    block.pictureFlags = picture.spatialResidual8 | (picture.deblockConfined & 1u) << 8;
  } else {
    block.pictureFlags = (picture.spatialResidual8 & 0x3Fu) | (picture.overflowBlocks & 0x3Fu)
                                                                  << 16;
  }
  if (hasPrivateInfo) block.sequenceFlags |= kHasPrivateInfoFlag;
  block.pictureFlags |= GetField(picture.overflowBlocks, 6, 2) << 9 |
                        GetField(picture.deblocked, 6, 1) << 11 | u32(picture.obmc) << 24;

  block.pictureStructure = picture.pictureStructure;
  block.chromaFormat = picture.chromaFormat;
  block.decodedPicture = picture.decodedPicture;
  block.deblockedPicture = picture.deblockedPicture;
  block.forwardReference = picture.forwardReference;
  block.backwardReference = picture.backwardReference;
  block.word32 = picture.reserved & 0x20;
  return block;
}

}  // namespace

KdxVc1Decoder::KdxVc1Decoder(const DecodeFamilyTraits& traits, u32 width, u32 height)
    : KdxCodecDecoder(traits, width, height) {
  codecType = KdxCodecType::Vc1;
  codec = kCodecVc1;
  bitstreamCapacity = 1843200;
  usesAuxPlane_ = traits.usesTargetLayout;
}

u64 KdxVc1Decoder::GetDpbSize() const {
  const u32 columns = DivideUp(width_, 16), rows = RoundUp(DivideUp(height_, 16), 2);
  const u32 longerSide = std::max(columns, rows) * 16;
  return u64(columns) * 192 + u64(RoundUp(longerSide, 64)) * 7 + u64(rows) * columns * 128 +
         u64(RoundUp(columns * 16, alignment)) * rows * 96;
}

Result KdxVc1Decoder::CreateResources(VideoDevice* device) {
  const Result result = KdxCodecDecoder::CreateResources(device);
  return result == kResultOk ? statusRing_.Create(sizeof(DxvaPictureStatus)) : result;
}

Result KdxVc1Decoder::ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) {
  DxvaPictureParameters picture;
  if (kind != ResourceFormat::PictureParamsData ||
      ReadDxvaRecord(data, size, &picture) != kResultOk) {
    return kResultFailed;
  }
  const u32 width = picture.widthMinus1 + 1u, height = picture.heightMinus1 + 1u;
  sizeUnit_ = GetVc1SizeUnit(picture);
  const Result result = ReserveCodedSize(width * sizeUnit_, height * sizeUnit_);
  if (result != kResultOk) return result;

  isAdvanced_ = IsAdvancedVc1(picture);
  if ((picture.concealmentMethod & kHasPrivateInfo) != 0) {
    submitFlag_ = (picture.concealmentMethod & kLocksTarget) != 0 ? 1 : 0;
  }
  block_ = MakeBlock(picture, isAdvanced_);
  message_.SetPicture(u32(picture.scanFixed) << 8 | picture.scanMethod, width, height,
                      RoundUp(width_, alignment));
  message_.hasLevelFlag = (block_.sequenceFlags & kHasPrivateInfoFlag) != 0;
  pictureParamsSeen_ = true;
  return message_.SetParameterBlock(&block_, sizeof(block_));
}

Result KdxVc1Decoder::ProcessBitstream(VideoDevice* device, const u8* data, u32 size,
                                       const u8* slices, u32 slicesSize) {
  return CopySlices(device, data, size, slices, slicesSize, SliceRecord::Long,
                    isAdvanced_ ? StartCodeRule::Vc1Advanced : StartCodeRule::None);
}

void KdxVc1Decoder::OnOutputAssigned(KdxOutputEntry* entry) {
  entry->feedbackNumber = message_.feedbackNumber;
  entry->currentPicture = block_.decodedPicture;
  entry->deblockedIndex = block_.deblockedPicture;
  entry->pictureStructure = block_.pictureStructure;
}

Result KdxVc1Decoder::RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) {
  if (feedback.number != entry.feedbackNumber) return kResultFailed;
  const DxvaPictureStatus status = {.feedbackNumber = u16(feedback.number),
                                    .decodedPicture = u16(entry.currentPicture),
                                    .deblockedPicture = u16(entry.deblockedIndex),
                                    .pictureStructure = u8(entry.pictureStructure),
                                    .status = feedback.status,
                                    .affectedMacroblocks = feedback.affectedBlocks};
  statusRing_.Add(&status);
  return kResultOk;
}

}  // namespace roz
