/*
 * Estimates block motion between the last two pictures, one direction for each call, from the
 * coarsest picture size down to the finest. AddFrame must come first: it makes the buffers and
 * puts the picture into pictures_, which holds the pictures and the vector fields. EstimateMotion
 * then seeds the coefficients of the direction and walks the levels. A searched level below the
 * coarsest refines those coefficients from the vectors handed down to it, then searches and
 * smooths; each level hands its vectors to the field one entry finer. The last hand-over fills the
 * field of the finest blocks. The first failing kernel ends the walk.
 */
#include "vp/enhance/motion/motion_estimator_v2.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {

// For pictures less than 720 wide a switch changes the level count between 5 and 4, so the next
// AddFrame makes all pyramids anew and the frame count restarts.
void MotionEstimatorV2::SetSearchMode(bool full) { isFull_ = full; }

void MotionEstimatorV2::Release() {
  pictures_.Release();
  for (WorkSurface& surface : coefficients_) surface.Release();
  for (WorkSurface& surface : histograms_) surface.Release();
  weights_.Release();
  completion_.Release();
  zeros_.Release();
}

Result MotionEstimatorV2::CreateBuffers(VideoDevice* device) {
  struct Row {
    WorkSurface* surface;
    u32 width;
  } const rows[] = {
      {&coefficients_[0], 4}, {&coefficients_[1], 4}, {&zeros_, 256}, {&completion_, 4}};
  for (const Row& row : rows) {
    const Result result =
        row.surface->EnsureCleared(device, row.width, 1, ResourceFormat::XRGB8888);
    if (result != kResultOk) {
      ROZ_LOG(kLogSceneChange);
      return result;
    }
  }
  return weights_.Ensure(device, 4, 1, ResourceFormat::XRGB8888, {.heapType = kHeapPreferLocal});
}

Result MotionEstimatorV2::AddFrame(VideoDevice* device, VideoResource* picture) {
  constexpr u32 kLargeWidth = 720;
  const Result result = CreateBuffers(device);
  if (result != kResultOk) return result;
  // Outside full mode a 640 wide picture gets 4 levels and a 1280 wide one 5. EstimateMotion
  // searches 4 either way.
  const bool isSmall = !isFull_ && picture->width < kLargeWidth;
  return pictures_.AddFrame(device, picture, isSmall ? kMostLevels - 1 : kMostLevels);
}

Result MotionEstimatorV2::EstimateMotion(VideoDevice* device, VideoResource* sceneChange,
                                         MotionDirection direction, bool* ran) {
  constexpr u32 kFilter = 61;
  const FilterProfileScope scope(device, kFilter);
  *ran = pictures_.GetFrameCount() >= 2;
  // A single picture is no failure: the caller learns from *ran that no vectors were written.
  if (!*ran) return kResultOk;
  const u32 searched = isFull_ ? kMostLevels : kMostLevels - 1;
  VideoResource* const change = pictures_.GetSceneChange(sceneChange);
  // The coarsest level has no vectors yet to make a histogram of, so its coefficients come from
  // this kernel.
  Result result = RunPictureKernel(device, kGlobalModelCoeffsLastLevel,
                                   {coefficients_[u32(direction)].Get(), change}, {searched});
  for (u32 level = pictures_.GetLevelCount(); level-- > 0 && result == kResultOk;) {
    result = SearchLevel(device, change, level, direction);
  }
  return result;
}

Result MotionEstimatorV2::SearchLevel(VideoDevice* device, VideoResource* sceneChange, u32 level,
                                      MotionDirection direction) {
  constexpr u32 kCoarsestRange = 8;
  const u32 levels = pictures_.GetLevelCount(), entry = VectorPyramid::GetEntry(level);
  const u32 searched = isFull_ ? kMostLevels : kMostLevels - 1;
  const bool fromPrevious = direction == MotionDirection::PreviousToNewest;
  VideoResource *const first = pictures_.GetPicture(level, fromPrevious), *const second =
                                                                              pictures_.GetPicture(
                                                                                  level,
                                                                                  !fromPrevious);
  VectorPyramid* const vectors = pictures_.GetVectors(direction);
  // With 5 levels and 4 searched, levels 4 to 1 pass and level 0 doesn't: it keeps the vectors
  // that level 1 scaled for it.
  const bool isSearched = level + searched >= levels;
  if (isSearched) {
    const MotionVectorBuffer& found = *vectors->GetField(entry);
    VideoResource* const coefficients = coefficients_[u32(direction)].Get();
    const bool isCoarsest = level + 1 == levels;
    Result result = kResultOk;
    if (!isCoarsest) {
      // The range doubles with the picture size: of 5 levels, level 3 gets 8 << 1 = 16 and level 0
      // gets 8 << 4 = 128.
      result = EstimateGlobalMotion(device, found.vectors.Get(), level,
                                    kCoarsestRange << (levels - level - 1), coefficients);
    }
    if (result == kResultOk) {
      result =
          RunPictureKernel(device, kFullSearch16x16AdvWithHistoryVer2,
                           {first, second, found.vectors.Get(), coefficients,
                            pictures_.GetVectors(direction, true)->GetField(entry)->vectors.Get(),
                            found.information.Get(), sceneChange},
                           {u32(direction), u32(isFull_), u32(!isCoarsest)});
    }
    if (result == kResultOk) result = pictures_.FilterVectors(device, vectors, entry, true);
    if (result != kResultOk) return result;
  }
  // Looked up again, since FilterVectors swaps the field with the spare one and `found` would now
  // name the unfiltered vectors.
  const MotionVectorBuffer &from = *vectors->GetField(entry), &to = *vectors->GetField(entry - 1);
  return RunPictureKernel(device, kVectorsScale16to8AdvVer2,
                          {first, second, from.vectors.Get(), from.information.Get(),
                           to.vectors.Get(), to.information.Get()},
                          {isSearched ? 1 : 2});
}

Result MotionEstimatorV2::EstimateGlobalMotion(VideoDevice* device, VideoResource* vectors,
                                               u32 level, u32 range, VideoResource* coefficients) {
  const u32 pitch = 2 * range + 1;
  WorkSurface& histogram = histograms_[level];
  Result result = histogram.Ensure(device, pitch * pitch, 1, ResourceFormat::XRGB8888,
                                   {.heapType = kHeapPreferLocal});
  // Both directions share the histogram of a level, so old counts have to be wiped before new ones
  // are added.
  if (result == kResultOk) {
    result = RunPictureKernel(device, kFillBufferUint, {histogram.Get(), zeros_.Get()});
  }
  if (result == kResultOk) {
    result = RunPictureKernel(device, kBuild2DHistogram, {vectors, histogram.Get(), weights_.Get()},
                              {range, range, pitch});
  }
  return result == kResultOk ? RunPictureKernel(device, kSearchGlobalMotionModelSimple,
                                                {histogram.Get(), weights_.Get(), coefficients,
                                                 zeros_.Get(), completion_.Get()},
                                                {range, range, pitch})
                             : result;
}

}  // namespace roz
