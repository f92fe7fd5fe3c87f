#pragma once

#include <memory>
#include <vector>

#include "core/resource/work_surface.h"

namespace roz {

// A picture and smaller and smaller copies of it, each half as large as the one before.
class ImagePyramid {
 public:
  // For pictures like this one. An incomplete pyramid is none.
  Result Create(VideoDevice*, const VideoResource& like, u32 levels);
  void Release() { copies_.clear(); }

  Result Build(VideoDevice*, VideoResource* picture);
  VideoResource* GetLevel(u32 level) const;  // 0 is the picture; null out of range

 private:
  VideoResource* picture_ = nullptr;
  std::vector<std::unique_ptr<WorkSurface>> copies_;  // levels from 1 on
};

}  // namespace roz
