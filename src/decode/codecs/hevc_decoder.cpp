#include "decode/codecs/hevc_decoder.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace roz {
namespace {

constexpr u32 kTenBitAlignment = 32;
constexpr u8 kIndexMask = 0x7F;

// What the decoder block's tables hold.
bool IsValid(const HevcPictureParameters& in) {
  constexpr u32 kMostPictures = 16, kLargestCtbLog2 = 6;
  const u32 ctbLog2 = in.log2MinLumaCodingBlockMinus3 + 3 + in.log2DiffMaxMinLumaCodingBlock;
  return in.maxDecPicBufferingMinus1 < kMostPictures && ctbLog2 <= kLargestCtbLog2 &&
         in.numTileColumnsMinus1 <= std::size(in.columnWidthMinus1) &&
         in.numTileRowsMinus1 <= std::size(in.rowHeightMinus1);
}

}  // namespace

// --- Sizes

u32 KdxHevcDecoder::CountPictures(u32 ownCount) const {
  constexpr u32 kMost = 17, kMostLarge = 8, kLarge = 8192000;
  if (sequence_.pictureCount != 0) return ownCount;
  return u64(width_) * height_ < kLarge ? kMost : kMostLarge;
}

u64 KdxHevcDecoder::GetDpbSize() const {
  const u64 pitch = RoundUp(RoundUp(width_, 16), alignment);
  const u64 pictureBytes = RoundUp(pitch * RoundUp(height_, 16) * 3 / 2, 256);
  return pictureBytes * CountPictures(std::max(sequence_.pictureCount, 2u));
}

u64 KdxHevcDecoder::GetWorkBufferSize() const {
  if (!traits_.hasFilterTable) return GetContextSize();
  constexpr u32 kRowBytes = 6144;
  return RoundUp(GetContextSize(), 256) + (height_ + 15ull) / 16 * kRowBytes;
}

u64 KdxHevcDecoder::GetContextSize() const {
  constexpr u32 kFixedBytes = 53248;
  const u64 columnBytes = (width_ + 255ull) / 16 * 16, rows = (height_ + 255ull) / 16;
  return columnBytes * rows * CountPictures(sequence_.pictureCount + 1) + kFixedBytes;
}

// --- The session

KdxCreateInfo KdxHevcDecoder::GetCreateInfo() const {
  return {codecType, createOptions_ << 8, width_, height_};
}

Result KdxHevcDecoder::CreateResources(VideoDevice* device) {
  Result result = KdxTableCodecDecoder::CreateResources(device);
  if (result == kResultOk) result = CreateTables(device, sizeof(HevcScalingLists));
  return result == kResultOk ? statusRing_.Create(sizeof(HevcStatusRecord)) : result;
}

// --- One picture

bool KdxHevcDecoder::HasCompleteFrame() const {
  return pictureParamsSeen_ && isScalingReady_ && bitstreamSeen_;
}

Result KdxHevcDecoder::ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) {
  if (kind == ResourceFormat::PictureParamsData) return ProcessPicture(data, size);
  if (kind != ResourceFormat::InverseQuantizationData || data == nullptr ||
      size < sizeof(scaling_)) {
    return kResultFailed;
  }
  std::memcpy(&scaling_, data, sizeof(scaling_));
  std::ranges::copy(scaling_.dcCoefficients, block_.dcCoefficients);
  isScalingReady_ = true;
  return kResultOk;
}

Result KdxHevcDecoder::ProcessPicture(const u8* data, u32 size) {
  HevcPictureParameters in;
  if (data == nullptr || size != sizeof(in)) return kResultFailed;
  std::memcpy(&in, data, sizeof(in));
  if (!IsValid(in)) return kResultFailed;
  const u32 minCbLog2 = in.log2MinLumaCodingBlockMinus3 + 3;
  const u32 width = in.widthInMinCbs << minCbLog2, height = in.heightInMinCbs << minCbLog2;
  if (SetCodedSize(width, height) != kResultOk) return kResultFailed;

  const Sequence sequence = {.pictureCount = in.maxDecPicBufferingMinus1 + 1u,
                             .ctbLog2 = minCbLog2 + in.log2DiffMaxMinLumaCodingBlock,
                             .isTenBit = (in.bitDepthLumaMinus8 | in.bitDepthChromaMinus8) != 0};
  if (sequence != sequence_) sizeChanged_ = true;
  sequence_ = sequence;
  if (sequence.isTenBit) alignment = std::max(alignment, kTenBitAlignment);
  if (!in.scalingListEnabled) isScalingReady_ = true;
  currentPicture_ = in.currentPicture;

  FillBlock(in);
  message_.SetPicture(in.feedbackNumber, width, height, u32(RoundUp(width, alignment)));
  if (UsesAuxOutput()) {
    message_.frame.flags |= kFrameHasReferences;
    references_ = {.tenBit = sequence.isTenBit,
                   .currentId = block_.currentIndex,
                   .referenceCount = u32(std::size(block_.refPicList))};
    std::ranges::copy(block_.refPicList, references_.referenceIds);
  }
  pictureParamsSeen_ = true;
  return kResultOk;
}

void KdxHevcDecoder::FillBlock(const HevcPictureParameters& in) {
  HevcBlock& out = block_;
  out.scalingListEnabled = in.scalingListEnabled;
  out.codingTools = in.codingTools;
  out.predictionTools = in.predictionTools;
  out.separateColourPlane = in.separateColourPlane;
  out.familyFlag = traits_.hasHevcParameterFlag;
  out.sliceFlags = in.sliceFlags;
  out.entropyFlags = in.entropyFlags;
  out.pictureFlags = in.pictureFlags;
  out.chromaFormatIdc = in.chromaFormatIdc;
  out.bitDepthLumaMinus8 = in.bitDepthLumaMinus8;
  out.bitDepthChromaMinus8 = in.bitDepthChromaMinus8;
  out.log2MaxPicOrderCntLsbMinus4 = in.log2MaxPicOrderCntLsbMinus4;
  out.maxDecPicBufferingMinus1 = in.maxDecPicBufferingMinus1;
  out.log2MinLumaCodingBlockMinus3 = in.log2MinLumaCodingBlockMinus3;
  out.log2DiffMaxMinLumaCodingBlock = in.log2DiffMaxMinLumaCodingBlock;
  out.log2MinTransformBlockMinus2 = in.log2MinTransformBlockMinus2;
  out.log2DiffMaxMinTransformBlock = in.log2DiffMaxMinTransformBlock;
  out.maxTransformHierarchyDepthInter = in.maxTransformHierarchyDepthInter;
  out.maxTransformHierarchyDepthIntra = in.maxTransformHierarchyDepthIntra;
  out.pcmBitDepthLumaMinus1 = in.pcmBitDepthLumaMinus1;
  out.pcmBitDepthChromaMinus1 = in.pcmBitDepthChromaMinus1;
  out.log2MinPcmCodingBlockMinus3 = in.log2MinPcmCodingBlockMinus3;
  out.log2DiffMaxMinPcmCodingBlock = in.log2DiffMaxMinPcmCodingBlock;
  out.numExtraSliceHeaderBits = in.numExtraSliceHeaderBits;
  out.numShortTermRefPicSets = in.numShortTermRefPicSets;
  out.numLongTermRefPicsSps = in.numLongTermRefPicsSps;
  out.numRefIdxL0DefaultActiveMinus1 = in.numRefIdxL0DefaultActiveMinus1;
  out.numRefIdxL1DefaultActiveMinus1 = in.numRefIdxL1DefaultActiveMinus1;
  out.cbQpOffset = in.cbQpOffset;
  out.crQpOffset = in.crQpOffset;
  out.betaOffsetDiv2 = in.betaOffsetDiv2;
  out.tcOffsetDiv2 = in.tcOffsetDiv2;
  out.diffCuQpDeltaDepth = in.diffCuQpDeltaDepth;
  out.numTileColumnsMinus1 = in.numTileColumnsMinus1;
  out.numTileRowsMinus1 = in.numTileRowsMinus1;
  out.log2ParallelMergeLevelMinus2 = in.log2ParallelMergeLevelMinus2;
  std::memcpy(out.columnWidthMinus1, in.columnWidthMinus1, sizeof(out.columnWidthMinus1));
  std::memcpy(out.rowHeightMinus1, in.rowHeightMinus1, sizeof(out.rowHeightMinus1));
  out.initQpMinus26 = in.initQpMinus26;
  out.numDeltaPocsOfRefRpsIdx = in.numDeltaPocsOfRefRpsIdx;
  out.currentIndex = in.currentPicture & kIndexMask;
  out.currPicOrderCnt = in.currPicOrderCnt;
  std::ranges::transform(in.refPicList, out.refPicList,
                         [](u8 picture) { return u8(picture & kIndexMask); });
  std::memcpy(out.picOrderCntList, in.picOrderCntList, sizeof(out.picOrderCntList));
  std::memcpy(out.refPicSets, in.refPicSets, sizeof(out.refPicSets));
}

// The decoder block finds the slices itself.
Result KdxHevcDecoder::ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8*,
                                        u32) {
  return AppendBitstream(device, data, size);
}

Result KdxHevcDecoder::PrepareFrame(VideoDevice* device) {
  const Result result = message_.SetParameterBlock(&block_, sizeof(block_));
  return result == kResultOk ? WriteTables(device, &scaling_, sizeof(scaling_)) : result;
}

void KdxHevcDecoder::OnOutputAssigned(KdxOutputEntry* entry) {
  entry->feedbackNumber = message_.feedbackNumber;
  entry->currentPicture = currentPicture_;
}

// The application's records have only the low half of the number, and so have some forms of
// feedback.
Result KdxHevcDecoder::RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) {
  if (u16(feedback.number) != u16(entry.feedbackNumber)) return kResultFailed;
  const HevcStatusRecord record = {.feedbackNumber = u16(entry.feedbackNumber),
                                   .currentPicture = u8(entry.currentPicture),
                                   .status = feedback.status,
                                   .affectedBlocks = feedback.affectedBlocks};
  statusRing_.Add(&record);
  return kResultOk;
}

// --- Main 10

u64 KdxHevcMain10Decoder::GetDpbSize() const {
  const u64 samples = RoundUp(width_, alignment) * RoundUp(height_, alignment);
  return RoundUp(samples * CountPictures(std::max(sequence_.pictureCount, 2u)) * 9 / 4, 256);
}

u64 KdxHevcMain10Decoder::GetContextSize() const {
  constexpr u32 kFixedBytes = 24576;
  const u32 ctbLog2 = std::max(sequence_.ctbLog2, 4u), blocks = 1u << (ctbLog2 - 4);
  const auto countCtbs = [=](u32 size) {
    return RoundUp(RoundUp(size, 16), 1u << ctbLog2) >> ctbLog2;
  };
  const u64 rowBytes = RoundUp(countCtbs(width_) * blocks * blocks * 16, 256);
  const u64 columnBytes = RoundUp(RoundUp(height_, 16) * 8, 2048) / 2048 * 4096 + 1024;
  return countCtbs(height_) * rowBytes * CountPictures(sequence_.pictureCount) +
         columnBytes * (sequence_.isTenBit ? 2 : 1) + kFixedBytes;
}

Result KdxHevcMain10Decoder::PrepareFrame(VideoDevice* device) {
  FillOutputConversion(sequence_.isTenBit, block_.outputConversion);
  if (downscaleMode) {
    FillOutputConversion(sequence_.isTenBit, message_.secondOutput.outputConversion);
  }
  return KdxHevcDecoder::PrepareFrame(device);
}

}  // namespace roz
