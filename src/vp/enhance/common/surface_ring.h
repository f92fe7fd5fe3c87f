#pragma once

#include <vector>

#include "core/resource/work_surface.h"

namespace roz {

// The last few pictures of a stream, in surfaces that are used in turn.
class SurfaceRing {
 public:
  explicit SurfaceRing(u32 capacity) : entries_(capacity) {}

  // Makes room for the newest one, like the given picture.
  Result EnsureSurfaces(VideoDevice*, const VideoResource& like);

  // 0 the newest, -1 the one before; null where there is none.
  VideoResource* GetAt(i32 offset) const;
  u32 GetCount() const { return count_; }

  void Reset();  // forgets the pictures, not the surfaces
  void ReleaseSurfaces();

 private:
  std::vector<WorkSurface> entries_;
  u32 index_ = 0, count_ = 0;  // of the newest one
};

}  // namespace roz
