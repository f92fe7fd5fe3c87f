#include "encode/kex/session/kex_stream_limits.h"

#include "core/adapter/engine_power_control.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "diagnostics/shared_page_registry.h"
#include "encode/xep/header/h264_level_limits.h"

namespace roz {

namespace {

constexpr u32 kMaxReferences = 16;

// As std::clamp, with the bounds in any order.
u32 ClampToRange(u64 value, u32 a, u32 b) {
  return u32(std::clamp<u64>(value, std::min(a, b), std::max(a, b)));
}

bool IsWithin(u32 value, u32 least, u32 most) { return least <= value && value <= most; }

// Narrows the sizes to what is asked for and what the level's largest picture allows.
bool NegotiateSize(const KexLimitRequest& request, u32 maxFrameSize, KexStreamLimits* limits) {
  if ((request.width && !IsWithin(*request.width, limits->minWidth, limits->maxWidth)) ||
      (request.height && !IsWithin(*request.height, limits->minHeight, limits->maxHeight))) {
    return false;
  }
  if (request.width) limits->minWidth = limits->maxWidth = *request.width;
  if (request.height) limits->minHeight = limits->maxHeight = *request.height;
  if (request.width && request.height) {
    return GetMacroblocks(*request.width, *request.height) <= maxFrameSize;
  }

  const u64 maxPixels = u64(maxFrameSize) * 256;
  const u32 minWidth = std::max(limits->minWidth, 1u), minHeight = std::max(limits->minHeight, 1u);
  if (!request.width) {
    limits->maxWidth = ClampToRange(maxPixels / minHeight, limits->minWidth, limits->maxWidth);
  }
  if (!request.height) {
    limits->maxHeight = ClampToRange(maxPixels / minWidth, limits->minHeight, limits->maxHeight);
  }
  return true;
}

bool NegotiateReferences(const KexLimitRequest& request, u32 capacity, KexStreamLimits* limits) {
  const bool wantsBPictures = request.bPictures.value_or(false);
  limits->minReferences = 1;
  if (wantsBPictures) {
    if (!limits->bPictures || limits->maxReferences < 2 || capacity < 2) return false;
    limits->minReferences = 2;
  }
  if (request.bPictures) limits->bPictures = wantsBPictures;

  if (request.references) {
    const u32 references = *request.references;
    if (!IsWithin(references, limits->minReferences, limits->maxReferences) ||
        references > capacity) {
      return false;
    }
    if (references < 2) limits->bPictures = false;
    limits->minReferences = limits->maxReferences = references;
  } else {
    limits->maxReferences = capacity;
  }

  const u32 mostReserved = limits->maxReferences - 1;
  if (!request.reservedReferences) {
    limits->maxReservedReferences = wantsBPictures ? 0 : mostReserved;
    return true;
  }
  const u32 reserved = *request.reservedReferences;
  if (reserved > mostReserved || (reserved != 0 && wantsBPictures)) return false;
  if (reserved != 0) limits->bPictures = false;
  limits->minReservedReferences = limits->maxReservedReferences = reserved;
  limits->minReferences = std::max(limits->minReferences, reserved + 1);
  return true;
}

bool NegotiateLayers(const KexLimitRequest& request, KexStreamLimits* limits) {
  if (request.mode == kKexSvc) {
    if (request.bPictures.value_or(false)) return false;
    const bool hasReserved = request.reservedReferences.value_or(0) != 0;
    limits->maxLayers = std::min(limits->maxLayers, hasReserved ? 4 : limits->maxReferences + 1);
  }
  if (!request.layers) return true;
  if (*request.layers > limits->maxLayers) return false;
  limits->minLayers = limits->maxLayers = *request.layers;
  return true;
}

}  // namespace

Result GetKexCapabilities(VideoDevice* device, KexCapabilityBlock* out, u32 modes) {
  if (device == nullptr || out == nullptr || device->kexEncodeOptions == nullptr ||
      device->kexLimits == nullptr || (device->kexEncodeOptions->modeMask & modes) != modes) {
    return kResultFailed;
  }
  *out = device->kexLimits->GetBlock(modes);
  if (modes == kKexFull) {
    out->words[kKexFullMaxReferences] = kMaxReferences;
    out->words[kKexFullMinReferences] = 1;
  } else if (modes == kKexSvc) {
    out->words[kKexSvcMaxReferences] = kMaxReferences;
    out->words[kKexSvcMinReferences] = 1;
  }
  return kResultOk;
}

bool CheckLevelLimits(u32 level, u32 macroblocks, u32 minReferences, u32 reservedReferences,
                      u32* maxReferences) {
  const H264LevelLimits& limits = GetH264LevelLimits(level);
  if (macroblocks == 0 || macroblocks > limits.maxFrameSize) return false;
  const u32 capacity = std::min(limits.maxBufferSize / macroblocks, kMaxReferences);
  if (*maxReferences == 0) {
    *maxReferences = u32(std::min<u64>(u64(minReferences) + reservedReferences, capacity));
    return reservedReferences <= *maxReferences;
  }
  return reservedReferences < *maxReferences && *maxReferences <= capacity;
}

Result NegotiateStreamLimits(VideoDevice* device, const KexLimitRequest& request,
                             KexStreamLimits* out) {
  KexCapabilityBlock block;
  const bool isSvc = request.mode == kKexSvc;
  if (out == nullptr || (request.mode != kKexFull && !isSvc) ||
      GetKexCapabilities(device, &block, request.mode) != kResultOk) {
    return kResultFailed;
  }
  KexStreamLimits limits = {.minWidth = block.words[kKexMinWidth],
                            .maxWidth = block.words[kKexMaxWidth],
                            .minHeight = block.words[kKexMinHeight],
                            .maxHeight = block.words[kKexMaxHeight],
                            .maxReferences = kMaxReferences,
                            .minLayers = 1,
                            .maxLayers = isSvc ? block.words[kKexSvcMaxTemporalLayer] + 1 : 1,
                            .bPictures = HasKexFlag(block, kKexFlags, 0)};

  const std::span<const u32> levels = GetKexList(block, kKexLevelList);
  if (levels.empty()) return kResultFailed;
  if (request.level && std::ranges::count(levels, *request.level) == 0) return kResultFailed;
  limits.minLevel = request.level.value_or(std::ranges::min(levels));
  limits.maxLevel = request.level.value_or(std::ranges::max(levels));

  const H264LevelLimits& level = GetH264LevelLimits(limits.maxLevel);
  if (level.maxFrameSize == 0 || !NegotiateSize(request, level.maxFrameSize, &limits)) {
    return kResultFailed;
  }
  const u32 largest =
      std::min(level.maxFrameSize, GetMacroblocks(limits.maxWidth, limits.maxHeight));
  const u32 capacity = largest != 0 ? std::min(level.maxBufferSize / largest, kMaxReferences) : 0;
  if (capacity == 0 || !NegotiateReferences(request, capacity, &limits)) return kResultFailed;

  if (!request.level) {
    const u32 smallest = std::max(GetMacroblocks(limits.minWidth, limits.minHeight), 1u);
    limits.minLevel = FindH264Level(smallest, limits.minReferences);
  }
  if (!NegotiateLayers(request, &limits)) return kResultFailed;
  *out = limits;
  return kResultOk;
}

// --- Speed

namespace {

// What several units gain, by the engine's instances and what is switched off.
struct Gain {
  u32 instances;
  bool twoPipeDisabled, offloadingDisabled;
  f64 fast, balanced, best;
};
constexpr Gain kGains[] = {{2, false, false, 3.38, 2.18, 1.95}, {2, false, true, 1.12, 1.1, 0.98},
                           {2, true, true, 0.59, 0.54, 0.46},   {1, false, false, 1.04, 0.75, 0.65},
                           {1, false, true, 0.05, 0.2, 0.13},   {1, true, false, 0.18, 0, 0}};

Gain GetGain(const KexEncodeOptions& options) {
  for (const Gain& gain : kGains) {
    if (gain.instances == options.numInstances &&
        gain.twoPipeDisabled == options.twoPipeModeDisabled &&
        gain.offloadingDisabled == options.mbOffloadingDisabled) {
      return gain;
    }
  }
  return {};
}

f64 Increase(f64 rate, f64 gain) { return rate + u32(rate * gain); }

constexpr u32 kFast = 1, kBalanced = 5, kBest = 10;
constexpr u32 kDefaultClock = 70000, kLowClock = 37500;

}  // namespace

Result EstimateMacroblockRate(VideoDevice* device, KexMode mode, u32 preset, bool asBalanced,
                              u32* rate) {
  if (device == nullptr || rate == nullptr || device->kexEncodeOptions == nullptr ||
      (mode != kKexFull && mode != kKexSvc)) {
    return kResultFailed;
  }
  const KexEncodeOptions& options = *device->kexEncodeOptions;
  u32 clock = kDefaultClock;
  if (!options.disablePowerControl) {
    EnginePowerControl* const power = device->shell->enginePower.get();
    if (power == nullptr || power->sharedPages == nullptr) return kResultFailed;
    const Result result = power->sharedPages->Refresh(device);
    if (result != kResultOk) return result;
    clock = power->sharedPages->GetEncoderClock(device);
  }
  KexCapabilityBlock block;
  if (GetKexCapabilities(device, &block, mode) != kResultOk) return kResultFailed;

  if (asBalanced) preset = kBalanced;
  if (preset != kBalanced && preset != kBest) preset = kFast;
  if (clock <= kLowClock) {
    *rate = preset == kFast ? 124200 : preset == kBalanced ? 108000 : 48000;
    return kResultOk;
  }

  const u32* const pairs =
      block.words + (mode == kKexFull ? kKexFullThroughput : kKexSvcThroughput);
  const u32* const pair = pairs + (preset == kFast ? 0 : preset == kBalanced ? 2 : 4);
  if (pair[0] == 0) return kResultFailed;
  const Gain gain = GetGain(options);
  f64 perSecond = pair[1];
  if (preset == kBalanced) {
    perSecond = Increase(perSecond, gain.balanced);
  } else if (mode == kKexSvc && preset == kBest) {
    perSecond = Increase(perSecond, gain.best);
  } else {
    perSecond = Increase(perSecond, gain.fast);
    if (mode == kKexSvc || preset == kBest) perSecond = Increase(perSecond, gain.best);
  }
  *rate = u32(f64(clock) / pair[0] * perSecond);
  return kResultOk;
}

}  // namespace roz
