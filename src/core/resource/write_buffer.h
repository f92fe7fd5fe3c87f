#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Locks a buffer, writes to its beginning and unlocks it again. kResultFailed where it has no room
// for the data; otherwise what the lock or the unlock gives.
Result WriteBuffer(VideoDevice*, VideoResource*, u32 lockFlags, const void* data, u32 bytes);

template <typename T>
Result WriteBuffer(VideoDevice* device, VideoResource* buffer, u32 lockFlags,
                   std::span<const T> data) {
  return WriteBuffer(device, buffer, lockFlags, data.data(), u32(data.size_bytes()));
}

// Zeros in all of a buffer that is locked already.
void ClearLockedBuffer(VideoResource*);

}  // namespace roz
