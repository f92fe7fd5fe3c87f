#pragma once

#include <memory>
#include <vector>

#include "core/resource/work_surface.h"

namespace roz {

// The motion of blocks between two pictures: a word for each, and another one about it.
struct MotionVectorBuffer {
  u32 columns = 0;  // of blocks
  f32 scale = 0;    // of the vectors
  WorkSurface vectors, information;
};

// Such fields for all levels of a picture pyramid, and one more for blocks of half the size.
class VectorPyramid {
 public:
  static constexpr u32 kFine = 0;  // blocks of 8 by 8
  static constexpr u32 GetEntry(u32 level) { return level + 1; }

  Result Create(VideoDevice*, u32 width, u32 height, u32 levels);  // an incomplete one is none
  void Release() { fields_.clear(); }

  MotionVectorBuffer* GetField(u32 entry) const {
    return entry < fields_.size() ? fields_[entry].get() : nullptr;
  }
  void SwapField(VectorPyramid* other, u32 entry) {
    std::swap(fields_[entry], other->fields_[entry]);
  }

 private:
  std::vector<std::unique_ptr<MotionVectorBuffer>> fields_;
};

}  // namespace roz
