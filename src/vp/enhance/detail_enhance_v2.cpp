#include "vp/enhance/detail_enhance_v2.h"

#include <algorithm>
#include <cmath>
#include <cstdio>

#include "capability/debugtext/debug_text.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/format_text.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "vp/enhance/passes/picture_kernels.h"
#include "vp/picture_size.h"

namespace roz {
namespace {

constexpr u32 kSide = 11;
constexpr u32 kSimpleMode = 2, kAdvancedMode = 4;  // bits of the feature

}  // namespace

void BuildLoGKernel11x11(std::span<f32, 121> out, f32 sigma) {
  const f64 square = f64(sigma) * sigma;
  f32 sum = 0;
  for (u32 i = 0; i < out.size(); ++i) {
    const f64 x = f64(i % kSide) - kSide / 2, y = f64(i / kSide) - kSide / 2;
    const f64 distance = x * x + y * y;
    const f32 bell = f32(std::exp(distance / (-2 * square)));
    out[i] = f32(bell / (square * square) * (distance - 2 * square));
    sum += out[i];
  }
  f32 absolute = 0;
  for (f32& value : out) {
    value -= sum / f32(out.size());
    absolute += std::fabs(value);
  }
  for (f32& value : out) value /= absolute;
}

void DetailEnhanceV2::ReleaseResources(VideoDevice*) {
  for (WorkSurface* const surface : {&map_, &maximum_, &minimum_, &coefficients_}) {
    surface->Release();
  }
  sigma_ = 0;
}

Result DetailEnhanceV2::Prepare(VideoDevice* device, const VideoResource& from) {
  for (WorkSurface* const surface : {&map_, &maximum_, &minimum_}) {
    const Result result = surface->EnsureFor(device, from, from.width, from.height,
                                             ResourceFormat::X8, {.heapType = kHeapPreferLocal});
    if (result != kResultOk) return result;
  }
  const f32 sigma = Tune(*device, ROZ_TWEAK("DetailSigma"), 0.35f);
  if (sigma == sigma_) return kResultOk;
  const Result result = coefficients_.Ensure(device, 4 * kSide * kSide, 1, ResourceFormat::XRGB8888,
                                             {.heapType = kHeapPreferLocal, .accessKind = 2});
  if (result != kResultOk) return result;
  f32 table[kSide * kSide];
  BuildLoGKernel11x11(table, sigma);
  const Result written =
      WriteBuffer(device, coefficients_.Get(), kLockRewrite, table, sizeof table);
  sigma_ = written == kResultOk ? sigma : 0;
  return written;
}

DetailEnhanceV2::Strength DetailEnhanceV2::ComputeParameters(const VideoDevice& device,
                                                             const FloatRect& toRect,
                                                             const FloatRect& fromRect) {
  const auto tune = [&](const char* name, f32 value) { return Tune(device, name, value); };
  const PlatformInfoProvider* const provider = device.platformInfoProvider.get();
  const f32 level = provider != nullptr ? provider->GetTweakFactor() : 0.8f;
  const f32 t = (level - 1) / 0.9f;  // 0 at the highest level
  const auto mix = [&](f32 low, f32 high) { return high + t * (high - low); };

  const f32 gainLow = tune(ROZ_TWEAK("DetailGainLow"), 3);
  const f32 overshootLow = tune(ROZ_TWEAK("DetailOvershootLow"), 0.1f);
  const f32 overshootHigh = tune(ROZ_TWEAK("DetailOvershootHigh"), 0.95f);
  Strength strength;
  strength.gain = mix(level < 0.09f ? gainLow / 2 : gainLow, tune(ROZ_TWEAK("DetailGainHigh"), 6));
  strength.zeroCrossing = mix(tune(ROZ_TWEAK("DetailZeroCrossingLow"), 10.0f / 255),
                              tune(ROZ_TWEAK("DetailZeroCrossingHigh"), 25.0f / 255));
  strength.edgeStrength = mix(tune(ROZ_TWEAK("DetailEdgeStrengthLow"), 40.0f / 255),
                              tune(ROZ_TWEAK("DetailEdgeStrengthHigh"), 1.0f / 3));
  strength.overshootGain = level > 0.1f ? mix(overshootLow, overshootHigh) : overshootHigh * 0.5f;

  // Filters that soften want more of it.
  const auto raise = [&](FeatureId feature, u32 bits, const char* name, f32 factor) {
    if ((QueryFeature(device, feature) & bits) != 0) strength.gain *= tune(name, factor);
  };
  raise(FeatureId::Denoise, 3, ROZ_TWEAK("DetailGainWithDenoise"), 1.1f);
  raise(FeatureId::MosquitoNR, 1, ROZ_TWEAK("DetailGainWithMosquito"), 1.05f);
  raise(FeatureId::DeBlocking, 1, ROZ_TWEAK("DetailGainWithDeBlocking"), 1.05f);
  raise(FeatureId::FalseContour, 1, ROZ_TWEAK("DetailGainWithFalseContour"), 1.05f);
  if (QueryFeature(device, FeatureId::DynamicContrast) != 0) {
    strength.overshootGain *= tune(ROZ_TWEAK("DetailOvershootWithContrast"), 0.75f);
  }

  const f32 toWidth = toRect.right - toRect.left, toHeight = toRect.bottom - toRect.top;
  const f32 fromWidth = fromRect.right - fromRect.left, fromHeight = fromRect.bottom - fromRect.top;
  const f32 scale = std::max(toHeight / fromHeight, toWidth / fromWidth);
  const f32 enlarged = (std::max(scale, 1.0f) - 1) / std::min(scale, 6.0f);
  strength.gain *= 1 - 0.6f * enlarged;
  strength.overshootGain *= 1 - 0.55f * enlarged;
  if (IsSmallPicture(TruncateTo<u32>(fromWidth), TruncateTo<u32>(fromHeight))) {
    strength.gain *= tune(ROZ_TWEAK("DetailGainSmall"), 0.65f);
    const u32 area = TruncateTo<u32>(toWidth) * TruncateTo<u32>(toHeight);
    if (area > 2'088'960 && area <= 4096 * 4096) {
      strength.edgeStrength *= tune(ROZ_TWEAK("DetailEdgeSmall"), 0.55f);
    }
  }

  strength.zeroCrossing = tune(ROZ_TWEAK("DetailZeroCrossing"), strength.zeroCrossing);
  strength.edgeStrength = tune(ROZ_TWEAK("DetailEdgeStrength"), strength.edgeStrength);
  strength.overshootGain = tune(ROZ_TWEAK("DetailOvershoot"), strength.overshootGain);
  strength.gain = tune(ROZ_TWEAK("DetailGain"), strength.gain);
  return strength;
}

Result DetailEnhanceV2::Process(VideoDevice* device, VideoResource* to, VideoResource* from,
                                const FloatRect& toRect, const FloatRect& fromRect) {
  constexpr u32 kFilter = 56;
  const FilterProfileScope scope(device, kFilter);
  Result result = Prepare(device, *from);
  const u32 modes = QueryFeature(*device, FeatureId::DetailEnhancement);
  const bool isAdvanced = Tune(*device, ROZ_TWEAK("DetailAdvanced"), (modes & kAdvancedMode) != 0);
  if (!isAdvanced && (modes & kSimpleMode) == 0) ROZ_LOG(kLogDetail);
  const bool isSmall = isAdvanced && Tune(*device, ROZ_TWEAK("DetailSmallKernel"), false);
  const Strength strength = ComputeParameters(*device, toRect, fromRect);
  VideoResource *const map = map_.Get(), *const maximum = maximum_.Get(),
                       *const minimum = minimum_.Get();
  if (result == kResultOk) {
    result =
        isAdvanced
            ? RunPictureKernel(
                  device, isSmall ? kDE_CalculateLoGandRange11x11SD : kDE_CalculateLoGandRange11x11,
                  {from, coefficients_.Get(), map, maximum, minimum})
            : RunPictureKernel(device, kDE_CalculateLoGandRange, {from, map, maximum, minimum});
  }
  if (result == kResultOk) {
    result = RunPictureKernel(
        device, kDE_Enhancement, {from, map, maximum, minimum, to},
        {strength.zeroCrossing, strength.edgeStrength, strength.overshootGain, strength.gain});
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogDetail);
    return result;
  }
  DrawTexts(device, to, *from, strength,
            !isAdvanced ? "Detail Enhancement Ver2 Simple"
            : isSmall   ? "Detail Enhancement Ver2 Advanced SD"
                        : "Detail Enhancement Ver2 Advanced");
  return kResultOk;
}

void DetailEnhanceV2::DrawTexts(VideoDevice* device, VideoResource* to, const VideoResource& from,
                                const Strength& strength, const char* mode) const {
  const SurfacePlanes* const frame = to->GetPlaneSet(kFrame);
  if (frame != nullptr && Tune(*device, ROZ_TWEAK("DetailOverlay"), false)) {
    i32 y = i32(from.height) - 100;
    const auto draw = [&](const char* name, f32 value) {
      char text[32];
      FormatText(text, sizeof text, "%s %f", name, f64(value));
      DrawDebugTextYuv(device, frame->GetPlane(0), text, 10, y, 0, 0xFF);
      y += 25;
    };
    draw("ZeroCrossing: ", strength.zeroCrossing);
    draw("EdgeStrength: ", strength.edgeStrength);
    draw("OvershootGain: ", strength.overshootGain);
    draw("Gain: ", strength.gain);
  }
  DrawDebugText(device, to, mode, 10, 10, 0xFA8072, 0xB0E0E6);
}

}  // namespace roz
