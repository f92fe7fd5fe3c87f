#pragma once

#include "core/resource/work_surface.h"

namespace roz {

// Three rows of four floats for a kernel, written only when they change.
class MatrixBuffer {
 public:
  Result Write(VideoDevice*, const f32 rows[12]);

  VideoResource* Get() const { return surface_.Get(); }

 private:
  WorkSurface surface_;
  f32 rows_[12] = {};
  bool isWritten_ = false;
};

}  // namespace roz
