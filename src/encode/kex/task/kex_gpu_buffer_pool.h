#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/kex/task/kex_gpu_buffer.h"

namespace roz {

// The input pictures of one session, with the surfaces that they are copied to.
class KexGpuBufferPool {
 public:
  static Result Create(VideoDevice* device, u32 width, u32 height, bool fieldMode,
                       std::unique_ptr<KexGpuBufferPool>* out);
  void Destroy(VideoDevice* device);  // before it is deleted

  Result Acquire(VideoDevice* device, KexGpuBuffer** out);
  void Release(KexGpuBuffer* buffer);

 private:
  static constexpr u32 kCapacity = 256;

  KexGpuBufferPool(u32 width, u32 height, bool fieldMode);

  const u32 width_, height_;
  const bool fieldMode_;
  KexSubmitBatch copies_, maps_;
  std::unique_ptr<KexGpuBuffer> buffers_[kCapacity];
  KexGpuBuffer* free_[kCapacity] = {};
  u32 count_ = 0, freeCount_ = 0;
};

}  // namespace roz
