#pragma once

#include <iterator>

#include "platform/types.h"

namespace roz {

// The whole configuration of a KEX session, in groups of words. Each group becomes one package for
// the firmware; a mask names the groups that hold values, or that the firmware doesn't know yet.
// Applications exchange the record word by word. Names are those of H.264 where it has any.

enum KexConfigGroup : u32 {
  kKexPictureControl = 0x1,
  kKexLayers = 0x2,
  kKexRateControl = 0x4,  // of layer 0; shifted by quality layer + 2 * temporal layer
  kKexMotionEstimation = 0x400,
  kKexRateDistortion = 0x800,
  kKexPerformanceLogging = 0x1000,
  kKexVui = 0x2000,
  kKexBufferingPeriod = 0x4000,
  kKexPictureTiming = 0x8000,
  kKexRectangles = 0x10000,
  kKexGroup17 = 0x20000,
  kKexGroup18 = 0x40000,
  kKexGroup19 = 0x80000,
  kKexAllGroups = 0xFFFFF
};

inline constexpr u32 kKexTemporalLayers = 4, kKexQualityLayers = 2;
inline constexpr u32 kKexLayerCount = kKexTemporalLayers * kKexQualityLayers;

// References from one picture of the lowest temporal layer up to the next, by the number of layers.
inline constexpr u32 kKexLayerReferences[] = {1, 1, 2, 4};
static_assert(std::size(kKexLayerReferences) == kKexTemporalLayers);

constexpr u32 GetKexLayerIndex(u32 temporalLayer, u32 qualityLayer) {
  return qualityLayer + kKexQualityLayers * temporalLayer;
}

struct KexPictureControlConfig {
  u32 useConstrainedIntraPred = 0, cabacEnable = 0, cabacIdc = 0;
  u32 loopFilterDisable = 0;
  i32 lfBetaOffset = 0, lfAlphaC0Offset = 0;
  u32 idrPeriod = 0, intraPeriod = 0, headerPeriod = 0;  // in pictures
  u32 cropLeftOffset = 0, cropRightOffset = 0, cropTopOffset = 0, cropBottomOffset = 0;
  u32 numMbsPerSlice = 0, intraRefreshNumMbsPerSlot = 0;
  u32 intraRefreshMode = 0;  // 0 none, 1 or 2
  u32 forceImbPeriod = 0;
  u32 spare17[2] = {};
  u32 skippedPicPeriod = 0;
  u32 picOrderCntType = 0, spsId = 0, ppsId = 0, constraintSetFlags = 0;
  u32 bPicPattern = 0;  // B pictures between references
  u32 spare25[4] = {};
  u32 bPicturesUnreferenced = 0;
  u32 weightPredModeBPicture = 0, sliceMode = 0, maxSliceSize = 0;
};
static_assert(sizeof(KexPictureControlConfig) == 33 * 4);

struct KexLayersConfig {
  u32 numQualityEnhancementLayers = 0, numTemporalEnhancementLayers = 0;
  u32 spsExtId = 0, ppsId = 0, constraintSetFlags = 0, spare5 = 0;
  u32 cabacEnable = 0, cabacIdc = 0;
  u32 mgsVectorMode = 0, mgsVector[4] = {};
  u32 keyPicturePeriod = 0;
  u32 svcElpSkipFlag = 0;
  u32 layerFlag = 0;
};
static_assert(sizeof(KexLayersConfig) == 16 * 4);

struct KexRateControlConfig {
  u32 method = 0;                          // 0 off, 3 constant bit rate
  u32 targetBitRate = 0, peakBitRate = 0;  // per second
  u32 frameRateNum = 0;
  u32 gopSize = 0;
  u32 qpI = 0, qpP = 0, qpB = 0;
  u32 vbvBufferSize = 0;  // bits
  u32 frameRateDen = 0;
  u32 vbvBufferLevel = 0;  // at the start, in 64ths
  u32 maxAuSize = 0, spare12 = 0;
  u32 targetBitsPerFrame = 0, peakBitsPerFrame = 0, peakBitsPerFrameFraction = 0;  // derived
  u32 minQp = 0, maxQp = 0;
  u32 skipFrameEnable = 0, fillerDataEnable = 0, enforceHrd = 0;
  i32 bPicsDeltaQp = 0, referenceBPicsDeltaQp = 0;
  u32 reInitDisable = 0;
  u32 spare24[2] = {};
};
static_assert(sizeof(KexRateControlConfig) == 26 * 4);

struct KexMotionEstimationConfig {
  u32 imeDecimationSearch = 0, halfPixel = 0, quarterPixel = 0;
  u32 disableFavorPmvPoint = 0, forceZeroPointCenter = 0, lsmVert = 0;
  u32 searchRangeX = 0, searchRangeY = 0, search1RangeX = 0, search1RangeY = 0;
  u32 disable16x16Frame1 = 0, disableSatd = 0, enableOrx = 0, disableSubMode = 0;
  u32 imeSkipX = 0, imeSkipY = 0, enImeOverwDisSubm = 0, imeOverwDisSubmNo = 0;
  u32 ime2SearchRangeX = 0, ime2SearchRangeY = 0;
  u32 parallelModeSpeedupEnable = 0, fme0DisableSubMode = 0, fme1DisableSubMode = 0;
  u32 imeSwSpeedupEnable = 0;
};
static_assert(sizeof(KexMotionEstimationConfig) == 24 * 4);

struct KexRateDistortionConfig {
  u32 word0 = 0;
  u32 disableTbePredPFrame = 0;
  u32 useFmeInterpolY = 0, useFmeInterpolUv = 0, useFmeIntrapolY = 0, useFmeIntrapolUv = 0;
  u32 useFmeInterpolY1 = 0, useFmeInterpolUv1 = 0, useFmeIntrapolY1 = 0, useFmeIntrapolUv1 = 0;
  u32 cost16x16Adj = 0, costSkipAdj = 0, force16x16Skip = 0;
};
static_assert(sizeof(KexRateDistortionConfig) == 13 * 4);

struct KexVuiConfig {
  u32 aspectRatioInfoPresent = 0, aspectRatioIdc = 0, sarWidth = 0, sarHeight = 0;
  u32 overscanInfoPresent = 0, overscanAppropriate = 0;
  u32 videoSignalTypePresent = 0, videoFormat = 0, videoFullRange = 0;
  u32 colourDescriptionPresent = 0, colourPrimaries = 0, transferCharacteristics = 0;
  u32 matrixCoefficients = 0;
  u32 chromaLocInfoPresent = 0, chromaSampleLocTypeTopField = 0, chromaSampleLocTypeBottomField = 0;
  u32 timingInfoPresent = 0, numUnitsInTick = 0, timeScale = 0, fixedFrameRate = 0;
  u32 nalHrdParametersPresent = 0, cpbCntMinus1 = 0, bitRateScale = 0, cpbSizeScale = 0;
  u32 bitRateValueMinus1[32] = {}, cpbSizeValueMinus1[32] = {}, cbrFlag[32] = {};
  u32 initialCpbRemovalDelayLengthMinus1 = 0, cpbRemovalDelayLengthMinus1 = 0;
  u32 dpbOutputDelayLengthMinus1 = 0, timeOffsetLength = 0;
  u32 lowDelayHrd = 0, picStructPresent = 0;
  u32 bitstreamRestriction = 0, motionVectorsOverPicBoundaries = 0;
  u32 maxBytesPerPicDenom = 0, maxBitsPerMbDenom = 0;
  u32 log2MaxMvLengthHorizontal = 0, log2MaxMvLengthVertical = 0;
  u32 maxNumReorderFrames = 0, maxDecFrameBuffering = 0;

  bool operator==(const KexVuiConfig&) const = default;
};
static_assert(sizeof(KexVuiConfig) == 134 * 4);

struct KexBufferingPeriodConfig {
  u32 word0 = 0;
  u32 periodLength = 0;  // in pictures
  u32 word2 = 0;
  u32 initialCpbRemovalDelay[32] = {}, initialCpbRemovalDelayOffset[32] = {};  // 90 kHz
};
static_assert(sizeof(KexBufferingPeriodConfig) == 67 * 4);

struct KexPictureTimingConfig {
  u32 word0 = 0;
  u32 frameDuration = 0;  // 90 kHz
  u32 words2[2] = {};
  u32 clockTimestampFlag[3] = {};
  u32 clockFlags[3] = {};  // flags and frame count, 22 bits
  u32 clockTime[3] = {};   // seconds, minutes, hours, 17 bits
  u32 timeOffset[3] = {};
};
static_assert(sizeof(KexPictureTimingConfig) == 16 * 4);

struct KexRectanglesConfig {
  u32 words0[4] = {};
  u32 countMinus1 = 0;
  u32 left[3] = {}, right[3] = {}, top[3] = {}, bottom[3] = {};  // in macroblocks
  u32 period = 0;
};
static_assert(sizeof(KexRectanglesConfig) == 18 * 4);

struct KexSessionConfig {
  u32 groups = 0;  // KexConfigGroup bits
  KexPictureControlConfig pictureControl;
  KexLayersConfig layers;
  KexRateControlConfig rateControl[kKexLayerCount];  // by GetKexLayerIndex
  KexMotionEstimationConfig motionEstimation;
  KexRateDistortionConfig rateDistortion;
  u32 enablePerfLogging = 0;
  KexVuiConfig vui;
  KexBufferingPeriodConfig bufferingPeriod;
  KexPictureTimingConfig pictureTiming;
  KexRectanglesConfig rectangles;
  u32 group17[2] = {}, group18 = 0, group19 = 0;
};
static_assert(sizeof(KexSessionConfig) == 535 * 4);

// What the reference list needs to know of it.
struct KexReferenceConfig {
  u32 picOrderCntMode = 0;  // 0 counts pictures as they are shown, 1 is twice the frame number
  u32 bPicPattern = 0;
  bool bPicturesUnreferenced = false;
  u32 idrPeriod = 0, intraPeriod = 0, headerPeriod = 0;
  u32 keyPicturePeriod = 0, temporalLayerCount = 0;
  u32 gopSize[kKexTemporalLayers] = {};
  bool rateControlOn = false;
  u32 refreshSteps = 0, refreshColumns = 0;
  u32 sessionValue = 0;
  bool layerFlag = false, loopFilterOn = false;
};

}  // namespace roz
