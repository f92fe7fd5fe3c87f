#include "vp/enhance/denoise_strength_estimator.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "capability/manager/cap_manager.h"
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
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 49;  // for traces

// A group of threads takes a few columns more than it writes.
constexpr u32 kThreads = 256, kColumns = 250, kRowsPerGroup = 8;

// The measure of noise as a strength. What is not a number counts as none.
f32 ToStrength(u32 result) {
  constexpr f32 kLowest = 0.7f, kHighest = 2.8f, kLeast = 0.32f;
  const f32 measure = std::bit_cast<f32>(result);
  if (!(measure > kLowest)) return kLeast;
  return std::max((std::min(measure, kHighest) - kLowest) / (kHighest - kLowest), kLeast);
}

bool WantsEstimate(const VideoDevice& device) {
  constexpr u32 kOn = 1, kDenoiseByNoise = 2;
  const CapManager* const manager = device.GetCapManager();
  const CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  const bool isGranted = core != nullptr &&
                         (core->GetHolisticAdaptOptions() & kDenoiseByNoise) != 0 &&
                         (manager->QueryCurrentFeature(FeatureId::HolisticAdaptivity) & kOn) != 0;
  return Tune(device, ROZ_TWEAK("DenoiseByNoise"), isGranted);
}

}  // namespace

DenoiseStrengthEstimator::DenoiseStrengthEstimator()
    : differencePass_(kComparePictures, true),
      rowPass_(kSumDifferenceRows, true),
      sumPass_(kSumDifferences, true) {}

void DenoiseStrengthEstimator::ReleaseResources(VideoDevice* device) {
  for (WorkSurface& result : results_) {
    if (result.Get() != nullptr && result.Get()->locked) result.Get()->Unlock(device);
    result.Release();
  }
  for (WorkSurface* const surface : {&pictures_[0], &pictures_[1], &differences_, &rows_}) {
    surface->Release();
  }
  for (ShaderPass* const pass : {&differencePass_, &rowPass_, &sumPass_}) pass->Release();
  width_ = height_ = 0;
  pictureCount_ = 0;
  newestResult_ = 0;
  isAnalyzed_ = isRead_ = false;
}

// --- Pictures

Result DenoiseStrengthEstimator::Process(VideoDevice* device, SurfaceBase* nextPicture) {
  if (device == nullptr || nextPicture == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  const auto copyTo = [&](const WorkSurface& picture) {
    return device->surfaceBlitter->ConvertSurfaceRect(device, picture.GetPlane(), nextPicture);
  };
  Result result = Prepare(device, *nextPicture);
  // The first picture has none before it, so it is compared with itself.
  if (result == kResultOk && pictureCount_ == 0) result = copyTo(pictures_[1]);
  if (result == kResultOk) result = copyTo(pictures_[pictureCount_ % 2]);
  isAnalyzed_ = isRead_ = false;
  if (result != kResultOk) {
    ROZ_LOG(kLogPictureAnalysis);
    pictureCount_ = 0;
    return result;
  }
  ++pictureCount_;
  return kResultOk;
}

Result DenoiseStrengthEstimator::Prepare(VideoDevice* device, const SurfaceBase& picture) {
  const VideoResource* const owner = picture.GetResource();
  const bool isProtected = owner != nullptr && owner->protectedContent;
  const VideoResource* const last = pictures_[0].Get();
  if (last != nullptr && width_ == picture.width && height_ == picture.height &&
      last->protectedContent == isProtected) {
    return kResultOk;
  }
  ReleaseResources(device);
  width_ = picture.width;
  height_ = picture.height;
  Result result = CreateResources(device, isProtected);
  if (result == kResultOk) result = SetConstants(device);
  if (result != kResultOk) ReleaseResources(device);
  return result;
}

Result DenoiseStrengthEstimator::CreateResources(VideoDevice* device, bool isProtected) {
  Result result = kResultOk;
  for (WorkSurface& surface : results_) {
    if (result == kResultOk) {
      result =
          surface.Ensure(device, 2, 1, ResourceFormat::XRGB8888, {.heapType = kHeapPreferLocal});
    }
    if (result == kResultOk) result = surface.Get()->Lock(device, 0);
    if (result == kResultOk) ClearLockedBuffer(surface.Get());
  }
  const struct {
    WorkSurface& surface;
    u32 width, height;
  } kSurfaces[] = {{pictures_[0], width_, height_},
                   {pictures_[1], width_, height_},
                   {differences_, width_ * height_, 1},
                   {rows_, 8 * height_, 1}};
  for (const auto& row : kSurfaces) {
    if (result == kResultOk) {
      result = row.surface.Ensure(device, row.width, row.height, ResourceFormat::X8,
                                  {.flags = isProtected ? kCreateProtected : kCreateHeapGiven});
    }
  }
  return result;
}

Result DenoiseStrengthEstimator::SetConstants(VideoDevice* device) {
  const u32 groupsAcross = DivideUp(width_, kColumns);
  const u32 groupsDown = DivideUp(height_, kRowsPerGroup);
  const ConstantWords sizes =
      ConstantWords().AddSize(0, width_, height_).AddSize(32, width_, height_);
  Result result = differencePass_.SetThreads(device, groupsAcross * kThreads, groupsDown);
  if (result == kResultOk) result = differencePass_.SetConstants(device, sizes);
  if (result == kResultOk) result = rowPass_.SetThreads(device, kThreads, height_);
  if (result == kResultOk) result = rowPass_.SetConstants(device, sizes);
  if (result == kResultOk) result = sumPass_.SetThreads(device, kThreads, 1, 1);
  if (result == kResultOk) result = sumPass_.SetConstants(device, {{16, height_}});
  return result;
}

// --- Results

Result DenoiseStrengthEstimator::Analyze(VideoDevice* device) {
  if (pictureCount_ == 0) return kResultIncomplete;
  if (isAnalyzed_) return kResultOk;
  const FilterProfileScope scope(device, kFilter);
  SurfaceBase* const current = pictures_[(pictureCount_ - 1) % 2].GetPlane();
  SurfaceBase* const previous = pictures_[pictureCount_ % 2].GetPlane();
  SurfaceBase *const differences = differences_.GetPlane(), *const rows = rows_.GetPlane();
  const u32 next = 1 - newestResult_;
  Result result = differencePass_.Run(device, {current, previous, differences});
  if (result == kResultOk) result = rowPass_.Run(device, {current, previous, differences, rows});
  if (result == kResultOk) result = sumPass_.Run(device, {rows, results_[next].GetPlane()});
  if (result != kResultOk) {
    ROZ_LOG(kLogPictureAnalysis);
    return result;
  }
  newestResult_ = next;
  isAnalyzed_ = true;
  return kResultOk;
}

// The GPU may still be at work on the newest one.
Result DenoiseStrengthEstimator::ReadResult(VideoDevice* device) {
  const Result result = Analyze(device);
  if (result != kResultOk || isRead_) return result;
  std::memcpy(&result_, results_[1 - newestResult_].GetPlane()->cpuAddress, sizeof(result_));
  isRead_ = true;
  return kResultOk;
}

Result DenoiseStrengthEstimator::GetResult(VideoDevice* device, u32* value) {
  const Result result = ReadResult(device);
  if (result == kResultOk) *value = result_;
  return result;
}

Result DenoiseStrengthEstimator::GetResultSurface(VideoDevice* device, SurfaceBase** surface) {
  const Result result = Analyze(device);
  if (result == kResultOk) *surface = results_[newestResult_].GetPlane();
  return result;
}

Result DenoiseStrengthEstimator::GetDenoiseStrength(VideoDevice* device, f32& strength) {
  if (!WantsEstimate(*device)) return kResultOk;
  const Result result = ReadResult(device);
  if (result == kResultIncomplete) return kResultOk;
  if (result != kResultOk) return result;
  constexpr f32 kShare = 2 / 11.0f;
  level_ += (ToStrength(result_) - level_) * kShare;
  strength = level_;
  return kResultOk;
}

}  // namespace roz
