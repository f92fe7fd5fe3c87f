#include "encode/kex/session/kex_config_checks.h"

#include <algorithm>

#include "encode/kex/session/kex_stream_limits.h"
#include "platform/rounding.h"

namespace roz {

namespace {

constexpr u32 kMaxQp = 51;

bool CheckPictureControl(const KexConfigTraits& traits, KexPictureControlConfig* config) {
  const u32 macroblocks = traits.macroblockCount;
  if (config->numMbsPerSlice > macroblocks) {
    if (traits.mode != kKexFull) return false;
    config->numMbsPerSlice = macroblocks;
  }
  const u32 perSlot = config->intraRefreshNumMbsPerSlot;
  if (config->intraRefreshMode != 0 &&
      (traits.mode == kKexSvc || perSlot == 0 || perSlot > macroblocks)) {
    return false;
  }
  constexpr u32 kSecondRefresh = 2;
  if (config->intraRefreshMode == kSecondRefresh &&
      !HasKexFlag(*traits.capabilities, kKexFullFeatures2, 1)) {
    return false;
  }
  if (traits.mode == kKexDisplay) return config->bPicPattern == 0;

  constexpr u32 kSlicesBySize = 2;
  if (traits.mode == kKexFull && config->sliceMode == kSlicesBySize) config->bPicPattern = 0;
  if (config->intraRefreshMode != 0 && config->bPicPattern != 0) return false;
  return (config->picOrderCntType == 0 || config->picOrderCntType == 2) && config->spsId <= 31 &&
         (config->constraintSetFlags & 3) == 0 && config->bPicPattern <= traits.maxBPictures;
}

// Layers refer to each other, so each needs a place among the references.
bool CheckLayers(const KexConfigTraits& traits, const KexLayersConfig& config) {
  const u32* const limits = traits.capabilities->words;
  const u32 temporal = config.numTemporalEnhancementLayers;
  if (config.numQualityEnhancementLayers > std::min(limits[kKexSvcMaxQualityLayer], 1u) ||
      temporal > std::min(limits[kKexSvcMaxTemporalLayer], 3u)) {
    return false;
  }
  if (traits.longTermSlots == 0) return traits.shortTermSlots >= kKexLayerReferences[temporal];
  return traits.shortTermSlots != 0 || temporal <= 1;
}

bool CheckRateControl(const KexConfigTraits& traits, u32 temporalLayer,
                      KexRateControlConfig* config) {
  const bool isFull = traits.mode == kKexFull;
  const u32 methods = traits.mode == kKexSvc ? kKexSvcMethodList : kKexMethodList;
  if (!IsInKexList(*traits.capabilities, methods, config->method)) return false;
  config->vbvBufferLevel = std::min(config->vbvBufferLevel, 64u);
  if (isFull) {
    if (traits.usesBothPipes && config->frameRateNum != 0) {
      const f64 size = config->frameRateDen * 5.0 / config->frameRateNum * config->targetBitRate;
      config->vbvBufferSize = u32(std::min(size, 4294967295.0));
    }
    config->bPicsDeltaQp = std::clamp(config->bPicsDeltaQp, -i32(kMaxQp), i32(kMaxQp));
    config->referenceBPicsDeltaQp =
        std::clamp(config->referenceBPicsDeltaQp, -i32(kMaxQp), i32(kMaxQp));
  }

  switch (config->method) {
    case 0:
      for (u32* const qp : {&config->qpI, &config->qpP, &config->qpB}) *qp = std::min(*qp, kMaxQp);
      if (traits.mode != kKexDisplay) return true;
      break;
    case 1:
      config->method = 3;
      [[fallthrough]];
    case 3:
    case 5:
      config->peakBitRate = config->targetBitRate;
      break;
    case 2:
      config->method = 4;
      [[fallthrough]];
    case 4:
    case 6:
      config->peakBitRate = std::max(config->peakBitRate, config->targetBitRate);
      if (traits.usesBothPipes) config->minQp = 20;
      break;
  }
  if (traits.needsRateMargin && config->method == 6) {
    const u64 mostTarget = u64(config->peakBitRate) * 10 / 11;
    config->targetBitRate = u32(std::min<u64>(config->targetBitRate, mostTarget));
  }

  if (config->targetBitRate > traits.capabilities->words[kKexMaxBitRate] ||
      (config->reInitDisable == 1 && !traits.isConfigured) || config->frameRateDen == 0 ||
      config->frameRateNum < config->frameRateDen) {
    return false;
  }
  if (config->gopSize == 0 && traits.mode != kKexDisplay) {
    config->gopSize = isFull ? 1024 : 128 * GetKexLayerScale(temporalLayer);
  }
  return true;
}

void CorrectMotionEstimation(const KexConfigTraits& traits, KexMotionEstimationConfig* config) {
  const u32 columns = traits.stream.width / 16;
  if (columns == 3 || columns == 6 || traits.stream.height / 16 == 4) config->lsmVert = 1;
  if (traits.usesBothPipes) config->disableSubMode &= ~0x80u;
}

}  // namespace

bool CheckKexConfig(const KexConfigTraits& traits, KexSessionConfig* config) {
  const auto has = [&](u32 group) { return (config->groups & group) != 0; };
  if (has(kKexPictureControl) && !CheckPictureControl(traits, &config->pictureControl)) {
    return false;
  }
  if (has(kKexLayers) && traits.mode == kKexSvc && !CheckLayers(traits, config->layers)) {
    return false;
  }
  for (u32 layer = 0; layer < kKexLayerCount; ++layer) {
    if (has(kKexRateControl << layer) &&
        !CheckRateControl(traits, layer / kKexQualityLayers, &config->rateControl[layer])) {
      return false;
    }
  }
  if (traits.mode != kKexDisplay) {
    if (has(kKexMotionEstimation)) CorrectMotionEstimation(traits, &config->motionEstimation);
    if (has(kKexRateDistortion) && traits.usesBothPipes) config->rateDistortion.force16x16Skip = 0;
    if (has(kKexVui)) config->vui.cpbCntMinus1 = 0;
  }
  return !has(kKexVui) || config->vui.numUnitsInTick != 0;
}

KexRefreshLayout GetKexRefreshLayout(const KexStreamParams& stream,
                                     const KexPictureControlConfig& config) {
  if (config.intraRefreshMode == 0) return {};
  const u32 width = DivideUp(stream.width, 16), height = DivideUp(stream.height, 16);
  const u32 columns = std::max(DivideUp(config.intraRefreshNumMbsPerSlot, height), 1u);
  return {.steps = DivideUp(width, columns), .columns = columns};
}

}  // namespace roz
