#include "encode/kex/session/kex_config_defaults.h"

#include <algorithm>

#include "encode/kex/session/kex_stream_limits.h"
#include "encode/xep/header/h264_level_limits.h"

namespace roz {

namespace {

constexpr u32 kBaselineProfile = 66;
constexpr u32 kTicksPerSecond = 90000;
constexpr u32 kLevelUnits = 64;  // of a buffer's fullness

// Flags of a clock timestamp.
constexpr u32 kFullTimestamp = 0x100;
constexpr u32 kDropFrameFlags = 0x4 | 0x20 | 0x200 | 0x400;  // for 1,001 units in a tick

u32 ToU32(f64 value) { return value > 0 ? u32(std::min(value, 4294967295.0)) : 0; }

u32 GetTicksPerFrame(u32 frameRateNum, u32 frameRateDen) {
  return frameRateNum != 0 ? u32(u64(frameRateDen) * kTicksPerSecond / frameRateNum) : 0;
}

// As H.264 writes rates and sizes.
u32 GetKiloMinus1(u32 value) { return std::max(value / 1024, 1u) - 1; }

u32 GetCpbCount(const KexVuiConfig& vui) {
  return std::min<u32>(vui.cpbCntMinus1, std::size(vui.cbrFlag) - 1) + 1;
}

constexpr u32 kConstantBitRate = 3;

// At which data arrives at most.
u32 GetArrivalRate(const KexRateControlConfig& rate) {
  return rate.method == kConstantBitRate ? rate.targetBitRate
                                         : std::max(rate.targetBitRate, rate.peakBitRate);
}

void SetCpbSizes(KexSessionConfig* config) {
  const KexRateControlConfig& rate = config->rateControl[0];
  for (u32 i = 0; i < GetCpbCount(config->vui); ++i) {
    config->vui.bitRateValueMinus1[i] = GetKiloMinus1(GetArrivalRate(rate));
    config->vui.cpbSizeValueMinus1[i] = GetKiloMinus1(rate.vbvBufferSize);
    config->vui.cbrFlag[i] = rate.method == kConstantBitRate;
  }
}

u32 GetDefaultBufferSize(const KexStreamParams& stream) {
  if (stream.preset == 1) return 5'000'000;
  const u32 ofLevel = stream.preset == 10 ? GetH264LevelLimits(stream.level).maxCodedBuffer : 0;
  return ofLevel != 0 ? ofLevel : 10'000'000;
}

KexMotionEstimationConfig GetDefaultMotionEstimation(const KexConfigTraits& traits) {
  KexMotionEstimationConfig config = {.imeDecimationSearch = 1,
                                      .halfPixel = 1,
                                      .quarterPixel = 1,
                                      .searchRangeX = 16,
                                      .searchRangeY = 16,
                                      .disableSubMode = 126,
                                      .ime2SearchRangeX = 4,
                                      .ime2SearchRangeY = 4};
  if (traits.mode == kKexDisplay) return config;

  config.lsmVert = 2;
  if (traits.stream.preset == 5) {
    config.disableSubMode = 120;
    config.enImeOverwDisSubm = config.imeOverwDisSubmNo = 1;
  } else if (traits.stream.preset == 10) {
    config.forceZeroPointCenter = config.enableOrx = 1;
    config.searchRangeX = config.searchRangeY = 36;
    config.disableSubMode = 0;
  }
  if (traits.mode == kKexFull) {
    config.search1RangeX = config.searchRangeX;
    config.search1RangeY = config.searchRangeY;
  }
  return config;
}

void FillPictureControl(const KexConfigTraits& traits, KexPictureControlConfig* config) {
  config->useConstrainedIntraPred = config->loopFilterDisable = 0;
  config->intraPeriod = config->headerPeriod = 0;
  config->cropLeftOffset = config->cropRightOffset = 0;
  config->cropTopOffset = config->cropBottomOffset = 0;
  config->numMbsPerSlice = config->intraRefreshNumMbsPerSlot = traits.macroblockCount;
  config->sliceMode = 1;

  if (traits.mode == kKexDisplay) {
    config->cabacEnable = config->idrPeriod = config->forceImbPeriod = 0;
    config->lfBetaOffset = config->lfAlphaC0Offset = 0;
    config->cropBottomOffset = (16 - traits.stream.height % 16) % 16 / 2;
    return;
  }
  config->cabacEnable = traits.stream.profile > kBaselineProfile;
  config->idrPeriod = 60;
  config->intraRefreshMode = 0;
  config->picOrderCntType = config->spsId = config->ppsId = 0;
  config->constraintSetFlags = traits.stream.profile == kBaselineProfile ? 64 : 0;
  config->weightPredModeBPicture = 0;
}

KexRateControlConfig GetDefaultRateControl(const KexConfigTraits& traits, u32 temporalLayer) {
  const KexStreamParams& stream = traits.stream;
  KexRateControlConfig config = {.method = 4,
                                 .targetBitRate = 10'000'000,
                                 .peakBitRate = 10'000'000,
                                 .frameRateNum = stream.frameRateNum,
                                 .gopSize = 1024,
                                 .qpI = 22,
                                 .qpP = 22,
                                 .qpB = 22,
                                 .vbvBufferSize = GetDefaultBufferSize(stream),
                                 .frameRateDen = stream.frameRateDen,
                                 .vbvBufferLevel = 48,
                                 .maxQp = 51,
                                 .bPicsDeltaQp = 4,
                                 .referenceBPicsDeltaQp = 2};
  if (traits.mode == kKexSvc) {
    const u32 scale = GetKexLayerScale(temporalLayer);
    config.method = 0;
    config.targetBitRate = config.peakBitRate = 1'250'000 * scale;
    config.frameRateNum *= scale;
    config.gopSize = 128 * scale;
  } else if (traits.mode == kKexDisplay || traits.usesBothPipes) {
    config.vbvBufferSize =
        ToU32(5.0 * stream.frameRateDen / stream.frameRateNum * config.targetBitRate);
    config.minQp = 20;
  }
  if (traits.mode == kKexDisplay) {
    config.enforceHrd = traits.enforcesHrd;
    config.bPicsDeltaQp = config.referenceBPicsDeltaQp = 0;
  }
  return config;
}

void FillRateControl(const KexConfigTraits& traits, KexSessionConfig* config) {
  const bool isSvc = traits.mode == kKexSvc;
  const u32* const limits = traits.capabilities->words;
  const u32 lastTemporal = isSvc ? std::min(limits[kKexSvcMaxTemporalLayer], 3u) : 0;
  const u32 lastQuality = isSvc ? std::min(limits[kKexSvcMaxQualityLayer], 1u) : 0;
  for (u32 temporal = 0; temporal <= lastTemporal; ++temporal) {
    for (u32 quality = 0; quality <= lastQuality; ++quality) {
      const u32 layer = GetKexLayerIndex(temporal, quality);
      config->rateControl[layer] = GetDefaultRateControl(traits, temporal);
      config->groups |= kKexRateControl << layer;
    }
  }
}

void FillVui(const KexConfigTraits& traits, KexSessionConfig* config) {
  const KexStreamParams& stream = traits.stream;
  KexVuiConfig& vui = config->vui;
  if (traits.mode == kKexDisplay) {
    vui.aspectRatioInfoPresent = vui.timingInfoPresent = 1;
    const bool hasSquarePixels = (stream.width == 1280 && stream.height == 720) ||
                                 (stream.width == 1920 && stream.height == 1080);
    if (hasSquarePixels) vui.aspectRatioIdc = 1;
  } else {
    vui = {.videoFormat = 5,
           .colourPrimaries = 2,
           .transferCharacteristics = 2,
           .matrixCoefficients = 2,
           .bitRateScale = 4,
           .cpbSizeScale = 6,
           .initialCpbRemovalDelayLengthMinus1 = 23,
           .cpbRemovalDelayLengthMinus1 = 23,
           .dpbOutputDelayLengthMinus1 = 23,
           .timeOffsetLength = 24,
           .motionVectorsOverPicBoundaries = 1,
           .maxBytesPerPicDenom = 2,
           .maxBitsPerMbDenom = 1,
           .log2MaxMvLengthHorizontal = 16,
           .log2MaxMvLengthVertical = 16};
    SetCpbSizes(config);
  }
  vui.numUnitsInTick = stream.frameRateDen;
  vui.timeScale = 2 * stream.frameRateNum;
  vui.fixedFrameRate = 1;
}

void FillTiming(const KexStreamParams& stream, KexSessionConfig* config) {
  const u32 gopSize = config->rateControl[0].gopSize, idrPeriod = config->pictureControl.idrPeriod;
  config->bufferingPeriod.word0 = config->bufferingPeriod.word2 = 0;
  config->bufferingPeriod.periodLength =
      gopSize != 0 && idrPeriod != 0 ? std::min(gopSize, idrPeriod) : std::max(gopSize, idrPeriod);
  SetCpbRemovalDelays(config);

  KexPictureTimingConfig& timing = config->pictureTiming;
  timing.word0 = timing.words2[0] = timing.words2[1] = 0;
  timing.frameDuration = GetTicksPerFrame(stream.frameRateNum, stream.frameRateDen);
  timing.clockTimestampFlag[0] = 1;
  constexpr u32 kUnusedFlags = 0xFFF80000;
  timing.clockFlags[0] = (timing.clockFlags[0] & kUnusedFlags) | kFullTimestamp |
                         (stream.frameRateDen == 1001 ? kDropFrameFlags : 0);
  timing.clockTime[0] &= ~0x1FFFFu;
  timing.timeOffset[0] = 0;

  KexRectanglesConfig& rectangles = config->rectangles;
  std::ranges::fill(rectangles.words0, 0);
  rectangles.countMinus1 = 1;
  for (u32 i = 0; i < 2; ++i) {
    rectangles.left[i] = rectangles.top[i] = 0;
    rectangles.right[i] = stream.width / 16;
    rectangles.bottom[i] = stream.height / 16;
  }
  rectangles.period = 0;
  config->group17[0] = 0;
}

}  // namespace

void FillKexDefaults(const KexConfigTraits& traits, KexSessionConfig* config) {
  FillPictureControl(traits, &config->pictureControl);
  FillRateControl(traits, config);
  config->motionEstimation = GetDefaultMotionEstimation(traits);
  config->rateDistortion = {};
  config->enablePerfLogging = 0;
  FillVui(traits, config);
  config->groups |= kKexPictureControl | kKexMotionEstimation | kKexRateDistortion |
                    kKexPerformanceLogging | kKexVui;
  if (traits.mode == kKexDisplay) return;

  FillTiming(traits.stream, config);
  config->group19 = 0;
  config->groups |=
      kKexBufferingPeriod | kKexPictureTiming | kKexRectangles | kKexGroup17 | kKexGroup19;
  if (traits.mode != kKexSvc) return;
  config->layers = {};
  config->groups |= kKexLayers;
}

void SetCpbRemovalDelays(KexSessionConfig* config) {
  const KexRateControlConfig& rate = config->rateControl[0];
  const u32 kiloBits = GetArrivalRate(rate) / 1000;
  const f64 ticksPerUnit = kiloBits != 0 ? rate.vbvBufferSize / 1000 * f64(kTicksPerSecond) /
                                               (f64(kLevelUnits) * kiloBits)
                                         : 0;
  const u32 level = std::min(rate.vbvBufferLevel, kLevelUnits);
  for (u32 i = 0; i < GetCpbCount(config->vui); ++i) {
    config->bufferingPeriod.initialCpbRemovalDelay[i] = ToU32(level * ticksPerUnit);
    config->bufferingPeriod.initialCpbRemovalDelayOffset[i] =
        ToU32((kLevelUnits - level) * ticksPerUnit);
  }
}

void DeriveHrdFromRateControl(KexMode mode, const KexSessionConfig& current,
                              KexSessionConfig* config) {
  const KexRateControlConfig& rate = config->rateControl[0];
  if (rate.method == 0 || rate.reInitDisable == 1) return;
  config->vui.numUnitsInTick = rate.frameRateDen;
  config->vui.timeScale = 2 * rate.frameRateNum;
  SetCpbSizes(config);
  config->groups |= kKexVui;
  if (mode != kKexFull) return;

  config->bufferingPeriod.periodLength =
      std::min(config->bufferingPeriod.periodLength, rate.gopSize);
  SetCpbRemovalDelays(config);
  config->groups |= kKexBufferingPeriod;
  if (rate.frameRateNum == current.rateControl[0].frameRateNum &&
      rate.frameRateDen == current.rateControl[0].frameRateDen) {
    return;
  }
  KexPictureTimingConfig& timing = config->pictureTiming;
  timing.frameDuration = GetTicksPerFrame(rate.frameRateNum, rate.frameRateDen);
  if (timing.clockTimestampFlag[0] != 0) {
    constexpr u32 kCleared = 0x4 | 0xF8 | 0x200 | 0x400;
    timing.clockFlags[0] =
        (timing.clockFlags[0] & ~kCleared) | (rate.frameRateDen == 1001 ? kDropFrameFlags : 0);
  }
  config->groups |= kKexPictureTiming;
}

}  // namespace roz
