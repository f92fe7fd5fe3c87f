#pragma once

#include "core/float_rect.h"
#include "vp/enhance/motion/image_pyramid.h"
#include "vp/enhance/motion/vector_pyramid.h"

namespace roz {

enum class MotionDirection : u32 { NewestToPrevious = 0, PreviousToNewest = 1 };

// The last two pictures of a film in all sizes, and the motion between them in both directions,
// beside that of the pair before.
class MotionPictures {
 public:
  // The next picture. One of another size begins anew.
  Result AddFrame(VideoDevice*, VideoResource* picture, u32 levels);
  void Reset() { frameCount_ = 0; }
  void Release();

  u32 GetFrameCount() const { return frameCount_; }
  u32 GetLevelCount() const { return levels_; }
  VideoResource* GetPicture(u32 level, bool previous) const {
    return pictures_[newest_ ^ u32(previous)].GetLevel(level);
  }
  VectorPyramid* GetVectors(MotionDirection direction, bool previous = false) {
    return &vectors_[newestVectors_ ^ u32(previous)][u32(direction)];
  }
  void FlipVectors() { newestVectors_ ^= 1; }  // the newest ones become the previous ones

  // For the searches: with few pictures nothing can be known of a change of the scene.
  VideoResource* GetSceneChange(VideoResource* measured) const;

  // Smooths a field.
  Result FilterVectors(VideoDevice*, VectorPyramid*, u32 entry, bool isSecondVersion);

 private:
  Result Create(VideoDevice*, const VideoResource& like, u32 levels);

  u32 width_ = 0, height_ = 0, levels_ = 0;
  bool isProtected_ = false;
  u32 frameCount_ = 0;
  ImagePyramid pictures_[2];
  u32 newest_ = 0;
  VectorPyramid vectors_[2][2], spare_;
  u32 newestVectors_ = 0;
  WorkSurface noSceneChange_;
};

}  // namespace roz
