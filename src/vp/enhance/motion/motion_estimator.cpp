#include "vp/enhance/motion/motion_estimator.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/surface_blitter.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {

Result MotionEstimator::AddFrame(VideoDevice* device, VideoResource* picture) {
  const Result result = pictures_.AddFrame(device, picture, kLevels);
  if (pictures_.GetFrameCount() <= 1) isPending_ = false;
  return result;
}

void MotionEstimator::Reset() {
  pictures_.Reset();
  isPending_ = false;
}

void MotionEstimator::Release() {
  pictures_.Release();
  isPending_ = false;
  sceneChange_ = nullptr;
}

Result MotionEstimator::SearchLevel(VideoDevice* device, u32 level, MotionDirection direction,
                                    Part part) {
  const MotionDirection opposite = direction == MotionDirection::NewestToPrevious
                                       ? MotionDirection::PreviousToNewest
                                       : MotionDirection::NewestToPrevious;
  const u32 entry = VectorPyramid::GetEntry(level);
  const bool fromPrevious = direction == MotionDirection::PreviousToNewest;
  VideoResource *const first = pictures_.GetPicture(level, fromPrevious), *const second =
                                                                              pictures_.GetPicture(
                                                                                  level,
                                                                                  !fromPrevious);
  const FloatRect* const region = level == 0 ? &region_ : nullptr;
  VectorPyramid* const vectors = pictures_.GetVectors(direction);

  Result result = kResultOk;
  if (part != Part::Rest) {
    const MotionVectorBuffer& found = *vectors->GetField(entry);
    const u32 coarser = level + 1 < kLevels ? entry + 1 : entry;
    const auto getVectors = [&](MotionDirection wanted, bool previous) {
      return pictures_.GetVectors(wanted, previous)->GetField(entry)->vectors.Get();
    };
    result = RunPictureKernel(device, kFullSearch16x16AdvWithHistory,
                              {first, second, found.vectors.Get(), getVectors(opposite, false),
                               vectors->GetField(coarser)->vectors.Get(),
                               getVectors(direction, true), getVectors(opposite, true),
                               found.information.Get(), pictures_.GetSceneChange(sceneChange_)},
                              {u32(direction)}, region);
  }
  if (part != Part::Search) {
    if (result == kResultOk) result = pictures_.FilterVectors(device, vectors, entry, false);
    if (result == kResultOk) {  // where the next finer level begins
      const MotionVectorBuffer &from = *vectors->GetField(entry),
                               &to = *vectors->GetField(entry - 1);
      result = RunPictureKernel(device, kVectorsScale16to8Adv,
                                {first, second, from.vectors.Get(), from.information.Get(),
                                 to.vectors.Get(), to.information.Get()},
                                {}, region);
    }
  }
  if (result != kResultOk) ROZ_LOG(kLogMotion);
  return result;
}

Result MotionEstimator::SearchPyramidLevels(VideoDevice* device, VideoResource* sceneChange,
                                            const FloatRect& region, bool early) {
  sceneChange_ = sceneChange;
  region_ = region;
  isPending_ = false;
  if (pictures_.GetFrameCount() < 2) {
    isPending_ = true;
    isHalfDone_ = false;
    return kResultOk;
  }
  constexpr MotionDirection kDirections[] = {MotionDirection::NewestToPrevious,
                                             MotionDirection::PreviousToNewest};
  for (const MotionDirection direction : kDirections) {
    MotionVectorBuffer* const coarsest =
        pictures_.GetVectors(direction)->GetField(VectorPyramid::GetEntry(kLevels - 1));
    const Result result = device->surfaceBlitter->ColorFill(device, coarsest->vectors.Get(), 0);
    if (result != kResultOk) return result;
  }
  for (u32 level = kLevels - 1; level > 0; --level) {
    for (const MotionDirection direction : kDirections) {
      const Result result = SearchLevel(device, level, direction, Part::All);
      if (result != kResultOk) return result;
    }
  }
  if (early) {
    const Result result = SearchLevel(device, 0, MotionDirection::NewestToPrevious, Part::Search);
    if (result != kResultOk) return result;
  }
  isHalfDone_ = early;
  isPending_ = true;
  return kResultOk;
}

Result MotionEstimator::SearchFinestLevel(VideoDevice* device) {
  if (!isPending_) return kResultFailed;
  isPending_ = false;
  if (pictures_.GetFrameCount() < 2) return kResultOk;
  const Result result = SearchLevel(device, 0, MotionDirection::NewestToPrevious,
                                    isHalfDone_ ? Part::Rest : Part::All);
  return result == kResultOk ? SearchLevel(device, 0, MotionDirection::PreviousToNewest, Part::All)
                             : result;
}

}  // namespace roz
