#pragma once

#include "vp/enhance/motion/motion_pictures.h"

namespace roz {

// The same with another search: at each level the GPU first finds the motion of the whole picture,
// out of a histogram of the vectors so far.
class MotionEstimatorV2 {
 public:
  // full: down to the full size, by half pixels; else the last step is only scaled in large
  // pictures.
  void SetSearchMode(bool full);

  Result AddFrame(VideoDevice*, VideoResource* picture);
  void Reset() { pictures_.Reset(); }
  void Release();

  // One direction. *ran: whether there were two pictures to compare.
  Result EstimateMotion(VideoDevice*, VideoResource* sceneChange, MotionDirection, bool* ran);

  MotionPictures& GetPictures() { return pictures_; }

 private:
  static constexpr u32 kMostLevels = 5;

  Result CreateBuffers(VideoDevice*);
  Result SearchLevel(VideoDevice*, VideoResource* sceneChange, u32 level, MotionDirection);
  Result EstimateGlobalMotion(VideoDevice*, VideoResource* vectors, u32 level, u32 range,
                              VideoResource* coefficients);

  MotionPictures pictures_;
  bool isFull_ = true;
  WorkSurface coefficients_[2];  // by direction
  WorkSurface histograms_[kMostLevels];
  WorkSurface weights_, completion_, zeros_;
};

}  // namespace roz
