#pragma once

#include <cstddef>

#include "platform/types.h"

namespace roz {

// Values are named and meant as in the HEVC standard. Flags that the application and the decoder
// block keep in the same order stand in groups.

#pragma pack(push, 1)

// --- From the application

struct HevcPictureParameters {
  u16 widthInMinCbs = 0, heightInMinCbs = 0;
  u16 chromaFormatIdc : 2 = 0, separateColourPlane : 1 = 0, bitDepthLumaMinus8 : 3 = 0,
                        bitDepthChromaMinus8 : 3 = 0, log2MaxPicOrderCntLsbMinus4 : 4 = 0, : 3;
  u8 currentPicture = 0;  // index, and a flag in the eighth bit
  u8 maxDecPicBufferingMinus1 = 0;
  u8 log2MinLumaCodingBlockMinus3 = 0, log2DiffMaxMinLumaCodingBlock = 0;
  u8 log2MinTransformBlockMinus2 = 0, log2DiffMaxMinTransformBlock = 0;
  u8 maxTransformHierarchyDepthInter = 0, maxTransformHierarchyDepthIntra = 0;
  u8 numShortTermRefPicSets = 0, numLongTermRefPicsSps = 0;
  u8 numRefIdxL0DefaultActiveMinus1 = 0, numRefIdxL1DefaultActiveMinus1 = 0;
  i8 initQpMinus26 = 0;
  u8 numDeltaPocsOfRefRpsIdx = 0;
  u16 numBitsForShortTermRpsInSlice = 0, reserved22 = 0;

  u32 scalingListEnabled : 1 = 0;
  u32 codingTools : 3 = 0;  // asymmetric partitions, sample adaptive offset, PCM
  u32 pcmBitDepthLumaMinus1 : 4 = 0, pcmBitDepthChromaMinus1 : 4 = 0;
  u32 log2MinPcmCodingBlockMinus3 : 2 = 0, log2DiffMaxMinPcmCodingBlock : 2 = 0;
  u32 predictionTools : 4 = 0;  // unfiltered PCM, long-term references, temporal motion vectors,
                                // strong intra smoothing
  u32 sliceFlags : 2 = 0;       // dependent segments, output flag
  u32 numExtraSliceHeaderBits : 3 = 0;
  u32 entropyFlags : 2 = 0;  // sign data hiding, CABAC initialisation
  u32 : 5;
  u16 pictureFlags = 0, reserved30 = 0;

  i8 cbQpOffset = 0, crQpOffset = 0;
  u8 numTileColumnsMinus1 = 0, numTileRowsMinus1 = 0;
  u16 columnWidthMinus1[19] = {}, rowHeightMinus1[21] = {};
  u8 diffCuQpDeltaDepth = 0;
  i8 betaOffsetDiv2 = 0, tcOffsetDiv2 = 0;
  u8 log2ParallelMergeLevelMinus2 = 0;
  i32 currPicOrderCnt = 0;
  u8 refPicList[15] = {}, reserved139 = 0;  // as currentPicture
  i32 picOrderCntList[15] = {};
  u8 refPicSets[3][8] = {};  // short-term before and after, long-term
  u32 reserved224 = 0;
  u32 feedbackNumber = 0;
};
static_assert(offsetof(HevcPictureParameters, pictureFlags) == 28 &&
              offsetof(HevcPictureParameters, currPicOrderCnt) == 120 &&
              offsetof(HevcPictureParameters, refPicSets) == 200 &&
              sizeof(HevcPictureParameters) == 232);

struct HevcScalingLists {
  u8 lists4x4[6][16] = {}, lists8x8[6][64] = {}, lists16x16[6][64] = {}, lists32x32[2][64] = {};
  u8 dcCoefficients[8] = {};
};
static_assert(sizeof(HevcScalingLists) == 1000);

// --- To the application

struct HevcStatusRecord {
  u16 feedbackNumber = 0;
  u8 currentPicture = 0, bufferType = 0xFF, status = 0, reserved = 0;
  u16 affectedBlocks = 0;
};
static_assert(sizeof(HevcStatusRecord) == 8);

#pragma pack(pop)

// --- To the decoder block

struct HevcBlock {
  u32 scalingListEnabled : 1 = 0, codingTools : 3 = 0, predictionTools : 4 = 0,
                           separateColourPlane : 1 = 0, familyFlag : 1 = 0, pad10 : 22 = 0;
  u32 sliceFlags : 2 = 0, entropyFlags : 2 = 0, pictureFlags : 16 = 0, pad20 : 12 = 0;
  u8 chromaFormatIdc = 0, bitDepthLumaMinus8 = 0, bitDepthChromaMinus8 = 0;
  u8 log2MaxPicOrderCntLsbMinus4 = 0, maxDecPicBufferingMinus1 = 0;
  u8 log2MinLumaCodingBlockMinus3 = 0, log2DiffMaxMinLumaCodingBlock = 0;
  u8 log2MinTransformBlockMinus2 = 0, log2DiffMaxMinTransformBlock = 0;
  u8 maxTransformHierarchyDepthInter = 0, maxTransformHierarchyDepthIntra = 0;
  u8 pcmBitDepthLumaMinus1 = 0, pcmBitDepthChromaMinus1 = 0;
  u8 log2MinPcmCodingBlockMinus3 = 0, log2DiffMaxMinPcmCodingBlock = 0;
  u8 numExtraSliceHeaderBits = 0;
  u8 numShortTermRefPicSets = 0, numLongTermRefPicsSps = 0;
  u8 numRefIdxL0DefaultActiveMinus1 = 0, numRefIdxL1DefaultActiveMinus1 = 0;
  i8 cbQpOffset = 0, crQpOffset = 0, betaOffsetDiv2 = 0, tcOffsetDiv2 = 0;
  u8 diffCuQpDeltaDepth = 0, numTileColumnsMinus1 = 0, numTileRowsMinus1 = 0;
  u8 log2ParallelMergeLevelMinus2 = 0;
  u16 columnWidthMinus1[19] = {}, rowHeightMinus1[21] = {};
  i8 initQpMinus26 = 0;
  u8 numDeltaPocsOfRefRpsIdx = 0, currentIndex = 0, pad119 = 0;
  i32 currPicOrderCnt = 0;
  u8 refPicList[15] = {}, pad139 = 0;
  i32 picOrderCntList[15] = {};
  u32 pad200 = 0;
  u8 refPicSets[3][8] = {};
  u8 dcCoefficients[8] = {};
  u8 byte236 = 0xFF, pad237 = 0;
  u8 outputConversion[4] = {};
  u8 pad242[34] = {};
};
static_assert(offsetof(HevcBlock, pcmBitDepthLumaMinus1) == 19 &&
              offsetof(HevcBlock, columnWidthMinus1) == 36 &&
              offsetof(HevcBlock, currPicOrderCnt) == 120 &&
              offsetof(HevcBlock, refPicSets) == 204 &&
              offsetof(HevcBlock, outputConversion) == 238 && sizeof(HevcBlock) == 276);

}  // namespace roz
