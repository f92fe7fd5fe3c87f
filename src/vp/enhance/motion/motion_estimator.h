#pragma once

#include "vp/enhance/motion/motion_pictures.h"

namespace roz {

// Searches where the blocks of a picture come from, from the smallest level to the full size, in
// both directions. The search of the full size may come one output frame later.
class MotionEstimator {
 public:
  static constexpr u32 kLevels = 5;

  Result AddFrame(VideoDevice*, VideoResource* picture);
  void Reset();
  void Release();

  // `early`: half of the full size's work too.
  Result SearchPyramidLevels(VideoDevice*, VideoResource* sceneChange, const FloatRect&,
                             bool early);
  Result SearchFinestLevel(VideoDevice*);  // once after each of the former

  MotionPictures& GetPictures() { return pictures_; }

 private:
  enum class Part : u8 { All, Search, Rest };

  Result SearchLevel(VideoDevice*, u32 level, MotionDirection, Part);

  MotionPictures pictures_;
  bool isPending_ = false, isHalfDone_ = false;
  VideoResource* sceneChange_ = nullptr;  // of the caller
  FloatRect region_;
};

}  // namespace roz
