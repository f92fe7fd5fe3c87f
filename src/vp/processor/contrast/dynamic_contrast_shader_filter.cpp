#include "vp/processor/contrast/dynamic_contrast_shader_filter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/picture_draws.h"

namespace roz {
namespace {

constexpr u32 kFilter = 26;  // for traces
constexpr u32 kBins = 32;

// Calls `add` with each element; the rows of the surface may be longer than `width`.
template <typename T, typename Add>
Result ReadElements(VideoDevice* device, const WorkSurface& surface, u32 width, u32 height,
                    const Add& add) {
  const Result result = surface.Get()->Lock(device, 0);
  if (result != kResultOk) return result;
  const SurfaceBase& plane = *surface.GetPlane();
  const u32 pitch = plane.GetPitchInFormat(SurfaceFormat::R8);
  for (u32 y = 0; y < std::min(height, plane.height); ++y) {
    const T* const row = reinterpret_cast<const T*>(plane.cpuAddress + y * pitch);
    std::for_each_n(row, std::min(width, plane.width), add);
  }
  surface.Get()->Unlock(device);
  return kResultOk;
}

}  // namespace

DynamicContrastShaderFilter::DynamicContrastShaderFilter() : DynamicContrastBase(kBins) {}

void DynamicContrastShaderFilter::ReleaseResources(VideoDevice* device) {
  const auto release = [](Level& level) {
    for (WorkSurface& surface : level.extremes) surface.Release();
    for (WorkSurface& surface : level.sums) surface.Release();
  };
  for (Level& level : pyramid_) release(level);
  for (Level& level : history_) release(level);
  curve_.Release();
  if (isCreated_ && device->contrastCurveState != nullptr) *device->contrastCurveState = state;
  isCreated_ = false;
}

Result DynamicContrastShaderFilter::CreateResources(VideoDevice* device) {
  constexpr u32 kBlock = 256;
  constexpr ResourceCreateDesc kReadBack = {.heapType = kHeapPreferAgp, .accessKind = 3},
                               kWritten = {.heapType = kHeapPreferLocal, .accessKind = 2};
  if (device->contrastCurveState != nullptr) state = *device->contrastCurveState;
  const u32 across = DivideUp(TruncateTo<u32>(rect_.right - rect_.left), kBlock);
  const u32 down = DivideUp(TruncateTo<u32>(rect_.bottom - rect_.top), kBlock);

  Result result = across != 0 && down != 0 ? kResultOk : kResultFailed;
  const auto make = [&](WorkSurface& surface, u32 width, u32 height, ResourceFormat format,
                        const ResourceCreateDesc& desc, u32 value) {
    if (result == kResultOk) result = surface.Ensure(device, width, height, format, desc);
    if (result == kResultOk) {
      result = device->surfaceBlitter->ColorFill(device, surface.Get(), value);
    }
  };
  const auto makeLevel = [&](Level& level, u32 blocks, const ResourceCreateDesc& desc, u32 least) {
    for (u32 i = 0; i < 2; ++i) {
      make(level.sums[i], blocks * across, blocks * down, ResourceFormat::XRGB8888, desc, 0);
      make(level.extremes[i], blocks * across, blocks * down, ResourceFormat::X8, desc,
           i == 0 ? least : 0);
    }
  };
  for (u32 i = 0; i < std::size(pyramid_); ++i) makeLevel(pyramid_[i], 64 >> (2 * i), {}, ~0u);
  for (Level& level : history_) makeLevel(level, 1, kReadBack, 0);
  make(curve_, 256, 1, ResourceFormat::XRGB8888, kWritten, 0);
  isCreated_ = result == kResultOk;
  if (!isCreated_) ReleaseResources(device);
  return result;
}

Result DynamicContrastShaderFilter::Run(VideoDevice* device, VideoResource* to,
                                        VideoResource* measured, VideoResource* from,
                                        const FloatRect& fromRect, const FloatRect& measuredRect,
                                        FloatPoint point, bool enable, bool, f32) {
  SurfaceBase* const luma = GetFramePlane(measured, 0);
  if (device == nullptr || luma == nullptr || GetFramePlane(to, 1) == nullptr ||
      GetFramePlane(from, 1) == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  const bool hasSameSize = measuredRect.right - measuredRect.left == rect_.right - rect_.left &&
                           measuredRect.bottom - measuredRect.top == rect_.bottom - rect_.top;
  if (isCreated_ && !hasSameSize) ReleaseResources(device);
  rect_ = measuredRect;

  Result result = isCreated_ ? Result(kResultOk) : CreateResources(device);
  if (!enable) {
    chromaGain_ = kUnityGain;
  } else if (result == kResultOk) {
    result = MeasureLuma(device, luma);
    if (result == kResultOk) UpdateCurve(*device);
  }
  if (result == kResultOk) result = UploadCurve(device);
  if (result == kResultOk) result = ApplyCurve(device, to, from, fromRect, point);
  ++frameCount;
  if (result != kResultOk) ROZ_LOG(kLogVideoProcess);
  return result;
}

// --- Statistics

Result DynamicContrastShaderFilter::MeasureLuma(VideoDevice* device, SurfaceBase* luma) {
  const bool isFullRange = Tune(*device, ROZ_TWEAK("LevelContrastFullRange"), 1.0f) == 1;
  parameters_.outputLow = isFullRange ? 0 : 64;
  parameters_.outputHigh = isFullRange ? 1020 : 940;

  const u32 width = luma->width, height = luma->height;
  const Level* const levels[] = {&pyramid_[0], &pyramid_[1], &pyramid_[2], &history_[turn_]};
  const auto getPlanes = [&](const WorkSurface(Level::*surfaces)[2], u32 level) {
    const WorkSurface(&pair)[2] = levels[level]->*surfaces;
    return std::array{pair[0].GetPlane(), pair[1].GetPlane()};
  };
  auto to = getPlanes(&Level::extremes, 0);
  Result result = MeasureLumaRange(device, to[0], to[1], luma, width, height);
  for (u32 i = 1; i < std::size(levels) && result == kResultOk; ++i) {
    const auto from = std::exchange(to, getPlanes(&Level::extremes, i));
    const u32 size = 1u << (2 * i);  // of an element, in pixels
    result = MergeLumaRanges(device, to[0], to[1], from[0], from[1], DivideUp(width, size),
                             DivideUp(height, size));
  }
  to = getPlanes(&Level::sums, 0);
  if (result == kResultOk) result = SumLuma(device, to, luma, width, height);
  for (u32 i = 1; i < std::size(levels) && result == kResultOk; ++i) {
    const auto from = std::exchange(to, getPlanes(&Level::sums, i));
    const u32 size = 1u << (2 * i);
    result = MergeLumaSums(device, to, from, DivideUp(width, size), DivideUp(height, size));
  }
  turn_ = 1 - turn_;
  if (result != kResultOk || frameCount == 0) return result;
  return ReadStatistics(device, history_[turn_], width, height);
}

// What fails leaves the last numbers.
Result DynamicContrastShaderFilter::ReadStatistics(VideoDevice* device, const Level& level,
                                                   u32 width, u32 height) {
  constexpr u32 kBlock = 256;
  constexpr f64 kWhite = 255;
  const u32 across = DivideUp(width, kBlock), down = DivideUp(height, kBlock);
  const u32 pixels = width * height;
  ContrastCurveState::Statistics& s = state.statistics;

  u32 least = 255, greatest = 0;
  Result result = ReadElements<u8>(device, level.extremes[0], across, down,
                                   [&](u32 value) { least = std::min(least, value); });
  if (result != kResultOk) return result;
  s.min = least;
  result = ReadElements<u8>(device, level.extremes[1], across, down,
                            [&](u32 value) { greatest = std::max(greatest, value); });
  if (result != kResultOk) return result;
  s.max = greatest;

  f64 sum = 0, squares = 0;
  result = ReadElements<f32>(device, level.sums[0], across, down, [&](f32 part) { sum += part; });
  if (result != kResultOk) return result;
  s.scaledSum = sum * kWhite;
  s.mean = pixels != 0 ? s.scaledSum / pixels : 0;
  result =
      ReadElements<f32>(device, level.sums[1], across, down, [&](f32 part) { squares += part; });
  if (result != kResultOk) return result;
  s.scaledSquares = squares * kWhite * kWhite;
  const f64 variance = pixels > 1 ? (s.scaledSquares - s.mean * s.mean * pixels) / (pixels - 1) : 0;
  s.deviation = variance > 0 ? std::sqrt(variance) : 0;
  return kResultOk;
}

// --- The curve

void DynamicContrastShaderFilter::UpdateCurve(const VideoDevice& device) {
  const auto tune = [&](const char* name, f32 value) {
    return TruncateTo<i32>(Tune(device, name, value));
  };
  levels_.kneeLowPercent = tune(ROZ_TWEAK("LevelContrastLowKnee"), 55);
  levels_.kneeHighPercent = tune(ROZ_TWEAK("LevelContrastHighKnee"), 75);
  parameters_.fixedGain = u32(std::max(0, tune(ROZ_TWEAK("LevelContrastChroma"), kUnityGain)));

  const ContrastCurveState::Statistics& s = state.statistics;
  const f32 area = (rect_.right - rect_.left) * (rect_.bottom - rect_.top);
  const LevelStatistics statistics = {.lowest = 4 * s.min,
                                      .highest = 4 * s.max,
                                      .mean = TruncateTo<u32>(4 * s.mean),
                                      .deviation = TruncateTo<u32>(4 * s.deviation),
                                      .area = TruncateTo<u32>(area)};
  chromaGain_ = f32(ComputeLevelCurve(parameters_, levels_, statistics, &state));
}

Result DynamicContrastShaderFilter::UploadCurve(VideoDevice* device) {
  f32 levels[256];
  for (u32 i = 0; i < std::size(levels); ++i) levels[i] = GetShownLevel(state.curve, i);
  return WriteBuffer<f32>(device, curve_.Get(), 0, levels);
}

Result DynamicContrastShaderFilter::ApplyCurve(VideoDevice* device, VideoResource* to,
                                               VideoResource* from, const FloatRect& rect,
                                               FloatPoint point) {
  SurfaceBase *const luma = GetFramePlane(to, 0), *const chroma = GetFramePlane(to, 1);
  const Result result = ApplyLumaCurve(device, luma, GetFramePlane(from, 0), curve_.GetPlane(),
                                       nullptr, rect, luma->ScaleSizeToSurface(point), frameCount);
  if (result != kResultOk) return result;
  SurfaceBase* const fromChroma = GetFramePlane(from, 1);
  return ApplyChromaGain(device, chroma, fromChroma, chromaGain_,
                         fromChroma->ScaleRectToSurface(rect), chroma->ScaleSizeToSurface(point));
}

}  // namespace roz
