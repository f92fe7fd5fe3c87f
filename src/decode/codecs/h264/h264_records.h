#pragma once

#include <cstddef>

#include "platform/types.h"

namespace roz {

// --- From the application. All values are named and meant as in the H.264 standard.

#pragma pack(push, 1)

// A map of slice groups follows, which the decoder block does without.
struct H264PictureParameters {
  u16 widthInMbsMinus1 = 0, heightInMbsMinus1 = 0;
  u8 currentPicture = 0;  // index, and a flag in the eighth bit
  u8 numRefFrames = 0;
  u16 isField : 1 = 0, mbaffFrame : 1 = 0, residualColourTransform : 1 = 0, spForSwitch : 1 = 0,
                chromaFormatIdc : 2 = 0, isReference : 1 = 0, constrainedIntraPred : 1 = 0,
                weightedPred : 1 = 0, weightedBipredIdc : 2 = 0, mbsConsecutive : 1 = 0,
                frameMbsOnly : 1 = 0, transform8x8Mode : 1 = 0, minLumaBipred8x8 : 1 = 0,
                isIntra : 1 = 0;
  u8 bitDepthLumaMinus8 = 0, bitDepthChromaMinus8 = 0;
  u16 scanOrder : 4 = 0, : 12;  // not 0: scaling lists come in zigzag order
  u32 feedbackNumber = 0;
  u8 refFrameList[16] = {};  // index, long-term flag in the eighth bit; kNoReference
  i32 currFieldOrderCnt[2] = {}, fieldOrderCntList[16][2] = {};
  i8 picInitQsMinus26 = 0, chromaQpIndexOffset = 0, secondChromaQpIndexOffset = 0;
  u8 continuation = 0;
  i8 picInitQpMinus26 = 0;
  u8 numRefIdxL0ActiveMinus1 = 0, numRefIdxL1ActiveMinus1 = 0;
  u8 levelIdc : 6 = 0, profileCode : 2 = 0;  // with private information
  u16 frameNumList[16] = {};
  u32 usedForReferenceFlags = 0;
  u16 nonExistingFrameFlags = 0, frameNum = 0;
  u8 log2MaxFrameNumMinus4 = 0, picOrderCntType = 0, log2MaxPicOrderCntLsbMinus4 = 0;
  u8 deltaPicOrderAlwaysZero = 0, direct8x8Inference = 0, entropyCodingMode = 0;
  u8 picOrderPresent = 0, numSliceGroupsMinus1 = 0, sliceGroupMapType = 0;
  u8 deblockingFilterControlPresent = 0, redundantPicCntPresent = 0;
  u8 privateFlags : 2 = 0, lockFlag : 1 = 0, : 4, hasPrivateInfo : 1 = 0;
  u16 sliceGroupChangeRateMinus1 = 0;

  static constexpr u8 kNoReference = 0xFF;
  static constexpr u32 kBytes = 1040;  // with the map
};
static_assert(offsetof(H264PictureParameters, feedbackNumber) == 12 &&
              offsetof(H264PictureParameters, picInitQsMinus26) == 168 &&
              offsetof(H264PictureParameters, frameNumList) == 176 &&
              offsetof(H264PictureParameters, log2MaxFrameNumMinus4) == 216 &&
              sizeof(H264PictureParameters) == 230);

// Inter-view references, by view.
struct H264ViewReferences {
  u8 count[16] = {};
  u16 views[16][16] = {};
};

// For streams of several views.
struct H264ViewParameters {
  H264PictureParameters picture;
  u8 numViewsMinus1 = 0;
  u16 viewId[16] = {};
  H264ViewReferences references[4];  // anchor pictures, then others; each list 0, then 1
  u16 currentView = 0;
  u8 isAnchor = 0, isInterView = 0;
  u16 viewIdList[16] = {};
};
static_assert(offsetof(H264ViewParameters, currentView) == 2375 &&
              sizeof(H264ViewParameters) == 2411);

struct H264ScalingLists {
  u8 lists4x4[6][16] = {}, lists8x8[2][64] = {};
};
static_assert(sizeof(H264ScalingLists) == 224);

// --- To the application

struct H264StatusRecord {
  u32 feedbackNumber = 0;
  u8 currentPicture = 0, isField = 0, function = 1, bufferType = 0xFF, status = 0, reserved = 0;
  u16 affectedMacroblocks = 0;
};
static_assert(sizeof(H264StatusRecord) == 12);

#pragma pack(pop)

// --- To the decoder block

struct H264ViewBlock {
  static constexpr u32 kMostReferences = 15;
  struct References {
    u16 count = 0, views[kMostReferences] = {};
  };

  u32 viewCount = 0, firstViewId = 0;
  u16 currentView = 0, currentViewCopy = 0;
  References references[4];
};
static_assert(sizeof(H264ViewBlock) == 140);

struct H264Block {
  u32 profile = 0, levelIdc = 0;

  u32 direct8x8Inference : 1 = 0, mbaffFrame : 1 = 0, frameMbsOnly : 1 = 0,
                           deltaPicOrderAlwaysZero : 1 = 0, residualColourTransform : 1 = 0,
                           privateFlags : 2 = 0, hasPrivateInfo : 1 = 0, pad8 : 24 = 0;
  u32 transform8x8Mode : 1 = 0, redundantPicCntPresent : 1 = 0, constrainedIntraPred : 1 = 0,
                         deblockingFilterControlPresent : 1 = 0, weightedBipredIdc : 2 = 0,
                         weightedPred : 1 = 0, picOrderPresent : 1 = 0, entropyCodingMode : 1 = 0,
                         pad9 : 23 = 0;

  u8 chromaFormatIdc = 0, bitDepthLumaMinus8 = 0, bitDepthChromaMinus8 = 0;
  u8 log2MaxFrameNumMinus4 = 0, picOrderCntType = 0, log2MaxPicOrderCntLsbMinus4 = 0;
  u8 numRefFrames = 0, pad23 = 0;
  i8 picInitQpMinus26 = 0, picInitQsMinus26 = 0;
  i8 chromaQpIndexOffset = 0, secondChromaQpIndexOffset = 0;
  u8 numSliceGroupsMinus1 = 0, sliceGroupMapType = 0;
  u8 numRefIdxL0ActiveMinus1 = 0, numRefIdxL1ActiveMinus1 = 0;
  u16 sliceGroupChangeRateMinus1 = 0, pad34 = 0;
  H264ScalingLists scaling;  // in raster order

  u32 frameNum = 0, frameNumList[16] = {};  // long-term ones with bit 31
  i32 currFieldOrderCnt[2] = {}, fieldOrderCntList[16][2] = {};
  u32 currentIndex = 0, referenceCount = 0;
  u8 refFrameList[16] = {};
  u8 pad488[488] = {};

  H264ViewBlock views;
  u16 nonExistingFrameFlags = 0, pad1118 = 0;
  u32 usedForReferenceFlags = 0;
};
static_assert(offsetof(H264Block, scaling) == 36 && offsetof(H264Block, frameNum) == 260 &&
              offsetof(H264Block, currentIndex) == 464 && offsetof(H264Block, views) == 976 &&
              sizeof(H264Block) == 1124);

}  // namespace roz
