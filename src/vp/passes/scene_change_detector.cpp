/*
 * Measures how much a picture differs from the one before it. Detect runs two compute passes: the
 * first counts luma levels in a grid of 3 by 3 regions, the second compares these histograms with
 * the previous ones and updates the value history. GetOutput later reads the first value of that
 * history on the CPU and gives 0 until two pictures of the same size have passed. Resources are
 * created on the first Detect and dropped if the setup fails.
 */
#include "vp/passes/scene_change_detector.h"

#include <cstring>

#include "capability/debugtext/debug_text.h"
#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/format_text.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 53;  // for traces
// The grid is three regions wide and three high, so kRegionsAcross divides the height as well.
// With 256 bins for each region a histogram surface has 2304 elements.
constexpr u32 kRegionsAcross = 3, kRegions = 9, kBins = 256;
constexpr u32 kThreadRows = 128;

}  // namespace

SceneChangeDetector::SceneChangeDetector()
    : histogramPass_(kCountRegionLevels),
      wideHistogramPass_(kCountWideRegionLevels),
      comparisonPass_(kCompareRegions) {}

void SceneChangeDetector::ReleaseResources(VideoDevice*) {
  for (ShaderPass* const pass : {&histogramPass_, &wideHistogramPass_, &comparisonPass_}) {
    pass->Release();
  }
  for (WorkSurface* const surface :
       {&histograms_, &previousHistograms_, &valueHistory_, &values_[0], &values_[1]}) {
    surface->Release();
  }
  isCreated_ = false;
  width_ = height_ = 0;
  newestValue_ = 0;
  // GetOutput locks the value history whenever the count is 2 or more, so the count has to go back
  // to 0 together with the surfaces.
  pictureCount_ = 0;
}

Result SceneChangeDetector::CreateResources(VideoDevice* device) {
  if (isCreated_) return kResultOk;
  // previousHistograms_ is the one surface that isn't cleared, so its first content is undefined.
  // GetOutput reports no measured value before the second picture.
  const struct {
    WorkSurface& surface;
    u32 width;
    u32 heapType;
    bool isCleared;
  } kSurfaces[] = {{histograms_, kRegions * kBins, 6, true},
                   {previousHistograms_, kRegions * kBins, 6, false},
                   {valueHistory_, 3, 8, true},
                   {values_[0], 3, 8, true},
                   {values_[1], 3, 8, true}};
  Result result = comparisonPass_.SetThreads(device, kRegions * kBins, kRegionsAcross);
  if (result == kResultOk) result = comparisonPass_.SetConstants(device, {});
  for (const auto& row : kSurfaces) {
    const auto ensure = row.isCleared ? &WorkSurface::EnsureCleared : &WorkSurface::Ensure;
    if (result == kResultOk) {
      result = (row.surface.*ensure)(device, row.width, 1, ResourceFormat::XRGB8888,
                                     {.heapType = row.heapType});
    }
  }
  // Set only if every step worked; after a partial failure the next call goes through all the
  // steps again.
  isCreated_ = result == kResultOk;
  return result;
}

Result SceneChangeDetector::SetSize(VideoDevice* device, ShaderPass* histogramPass, u32 width,
                                    u32 height) {
  // For 1920x1080 this gives 480 elements, and regions 160 elements wide and 360 rows high.
  // Remainders are dropped: 481 elements also give 160.
  const u32 elements = width / 4;  // of four samples
  const u32 regionWidth = elements / kRegionsAcross, regionHeight = height / kRegionsAcross;
  const Result result = histogramPass->SetThreads(device, regionWidth, kThreadRows, 3);
  if (result != kResultOk) return result;
  // Histograms of another size can't be compared with the new ones, so the count of pictures
  // starts over and GetOutput returns to 0.
  if (width != width_ || height != height_) pictureCount_ = 0;
  width_ = width;
  height_ = height;
  return histogramPass->SetConstants(device, ConstantWords()
                                                 .AddSize(16, elements, height)
                                                 .Add(48, regionWidth)
                                                 .Add(64, regionHeight)
                                                 .Add(80, kRegionsAcross));
}

Result SceneChangeDetector::Detect(VideoDevice* device, VideoResource* picture,
                                   const FloatRect* rect, bool alternative) {
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  if (device == nullptr || luma == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);

  const u32 width = rect != nullptr ? TruncateTo<u32>(rect->right - rect->left) : picture->width;
  const u32 height = rect != nullptr ? TruncateTo<u32>(rect->bottom - rect->top) : picture->height;
  // Smaller pictures would have empty regions: a width of 11 gives 2 elements and 2 / 3 = 0, while
  // 12 gives 3 and one element for each region. This comes before any resource is touched, so
  // earlier results survive.
  if (width < 4 * kRegionsAcross || height < kRegionsAcross) {
    ROZ_LOG(kLogSceneChange);
    return kResultFailed;
  }
  ShaderPass& histogramPass =
      luma->format == SurfaceFormat::R16 ? wideHistogramPass_ : histogramPass_;
  Result result = CreateResources(device);
  if (result == kResultOk) result = SetSize(device, &histogramPass, width, height);
  if (result != kResultOk) {
    ROZ_LOG(kLogSceneChange);
    // Half-made surfaces and passes aren't kept; the next Detect builds them anew and counts from
    // zero.
    ReleaseResources(device);
    return result;
  }

  result = histogramPass.Run(device, {luma, histograms_.GetPlane()});
  if (result == kResultOk) {
    // The two value surfaces swap roles with each picture: the index now names the one for this
    // picture, and the other still belongs to the picture before. The swap must come before the
    // pass, which is given both.
    newestValue_ = 1 - newestValue_;
    result = comparisonPass_.Run(
        device,
        {histograms_.GetPlane(), previousHistograms_.GetPlane(), values_[newestValue_].GetPlane(),
         values_[1 - newestValue_].GetPlane(), valueHistory_.GetPlane()},
        alternative);
  }
  if (result == kResultOk) {
    // Counts only pictures that went through both passes.
    ++pictureCount_;
  } else {
    ROZ_LOG(kLogSceneChange);
  }
  return result;
}

Result SceneChangeDetector::GetOutput(VideoDevice* device, VideoResource* labelled, f32* value) {
  if (value == nullptr) return kResultFailed;
  // Too few pictures is a success with value 0, not an error. It also means that the history
  // surface exists whenever the code below is reached.
  if (pictureCount_ < 2) {
    *value = 0;
    return kResultOk;
  }
  VideoResource* const history = valueHistory_.Get();
  // If the lock fails, *value stays unwritten, so callers must look at the result before they use
  // it.
  Result result = history->Lock(device, kLockReadOnly);
  if (result != kResultOk) {
    ROZ_LOG(kLogSceneChange);
    return result;
  }
  // The CPU address is read between Lock and Unlock; only the first float of the history is taken.
  std::memcpy(value, valueHistory_.GetPlane()->cpuAddress, sizeof(*value));
  result = history->Unlock(device);

  SurfaceBase* const label = GetFramePlane(labelled, 0);
  // The label is optional: it needs a picture to draw on and the setting, which is off by default.
  // It doesn't affect the result, which is that of Unlock.
  if (label != nullptr && Tune(*device, ROZ_TWEAK("SceneChangeLabel"), false)) {
    char text[64];
    FormatText(text, sizeof(text), "SceneChangeDetectorOut = %f", *value);
    DrawDebugTextYuv(device, label, text, 6, 44, 0xFF, 0);
  }
  return result;
}

}  // namespace roz
