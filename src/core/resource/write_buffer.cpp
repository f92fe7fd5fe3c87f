#include "core/resource/write_buffer.h"

#include <cstring>

#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

Result WriteBuffer(VideoDevice* device, VideoResource* buffer, u32 lockFlags, const void* data,
                   u32 bytes) {
  if (buffer == nullptr) return kResultFailed;
  const Result result = buffer->Lock(device, lockFlags);
  if (result != kResultOk) return result;
  SurfacePlanes* const frame = buffer->GetPlaneSet(kFrame);
  const SurfaceBase* const memory = frame != nullptr ? frame->GetPlane(0) : nullptr;
  const bool hasRoom =
      memory != nullptr && memory->cpuAddress != nullptr && memory->GetSize() >= bytes;
  if (hasRoom) std::memcpy(memory->cpuAddress, data, bytes);
  const Result unlocked = buffer->Unlock(device);
  return hasRoom ? unlocked : kResultFailed;
}

void ClearLockedBuffer(VideoResource* buffer) {
  const SurfaceBase& memory = *buffer->GetPlaneSet(kFrame)->GetPlane(0);
  std::memset(memory.cpuAddress, 0, memory.GetSize());
}

}  // namespace roz
