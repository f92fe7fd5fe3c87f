#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A buffer of the decoder, mapped for reading once the GPU is done with it.
class LockedBytes {
 public:
  LockedBytes(VideoDevice* device, VideoResource* buffer);
  ~LockedBytes();
  LockedBytes(const LockedBytes&) = delete;
  LockedBytes& operator=(const LockedBytes&) = delete;

  // As much of it as the buffer has; empty when it can't be read.
  std::span<const u8> GetPart(u32 offset, u32 bytes) const;

 private:
  VideoDevice* const device_;
  VideoResource* locked_ = nullptr;
  std::span<const u8> bytes_;
};

}  // namespace roz
