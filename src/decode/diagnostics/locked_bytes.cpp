#include "decode/diagnostics/locked_bytes.h"

#include <algorithm>

#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

LockedBytes::LockedBytes(VideoDevice* device, VideoResource* buffer) : device_(device) {
  if (buffer == nullptr || buffer->Lock(device, 0) != kResultOk) return;
  locked_ = buffer;
  const SurfaceBase* const plane = GetPicturePlane(buffer);
  if (plane != nullptr && plane->cpuAddress != nullptr) {
    bytes_ = {plane->cpuAddress, plane->GetSize()};
  }
}

LockedBytes::~LockedBytes() {
  if (locked_ != nullptr) locked_->Unlock(device_);
}

std::span<const u8> LockedBytes::GetPart(u32 offset, u32 bytes) const {
  if (offset >= bytes_.size()) return {};
  return bytes_.subspan(offset, std::min<size_t>(bytes, bytes_.size() - offset));
}

}  // namespace roz
