#include "vp/enhance/common/surface_ring.h"

#include <algorithm>

#include "core/resource/video_resource.h"

namespace roz {

Result SurfaceRing::EnsureSurfaces(VideoDevice* device, const VideoResource& like) {
  const u32 capacity = u32(entries_.size());
  index_ = count_ != 0 ? (index_ + 1) % capacity : 0;
  count_ = std::min(count_ + 1, capacity);
  return entries_[index_].EnsureFor(device, like);
}

VideoResource* SurfaceRing::GetAt(i32 offset) const {
  if (offset > 0 || offset <= -i32(count_)) return nullptr;
  const u32 capacity = u32(entries_.size());
  return entries_[(index_ + capacity - u32(-offset)) % capacity].Get();
}

void SurfaceRing::Reset() { index_ = count_ = 0; }

void SurfaceRing::ReleaseSurfaces() {
  for (WorkSurface& entry : entries_) entry.Release();
  Reset();
}

}  // namespace roz
