#include "encode/kex/task/kex_gpu_buffer_pool.h"

#include <algorithm>
#include <new>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "platform/rounding.h"

namespace roz {

namespace {

constexpr u32 kMapPitch = 1024;

// A byte for each macroblock and a little more.
u32 GetMapRows(u32 width, u32 height) {
  const u32 macroblocks = DivideUp(width, 16) * DivideUp(height, 16);
  return std::max(17u, RoundUp(macroblocks + 64, kMapPitch) / kMapPitch);
}

}  // namespace

KexGpuBufferPool::KexGpuBufferPool(u32 width, u32 height, bool fieldMode)
    : width_(width),
      height_(height),
      fieldMode_(fieldMode),
      copies_(RoundUp(width, 16), RoundUp(fieldMode ? height / 2 : height, 16), kHeapAny),
      maps_(kMapPitch, GetMapRows(width, height), kHeapPreferLocal) {}

Result KexGpuBufferPool::Create(VideoDevice* device, u32 width, u32 height, bool fieldMode,
                                std::unique_ptr<KexGpuBufferPool>* out) {
  if (device == nullptr || device->kexEncodeOptions == nullptr || out == nullptr) {
    return kResultFailed;
  }
  out->reset(new (std::nothrow) KexGpuBufferPool(width, height, fieldMode));
  return *out != nullptr ? kResultOk : kResultOutOfMemory;
}

void KexGpuBufferPool::Destroy(VideoDevice* device) {
  for (u32 i = 0; i < count_; ++i) {
    buffers_[i]->Recycle();
    buffers_[i].reset();
  }
  count_ = freeCount_ = 0;
  copies_.Release(device);
  maps_.Release(device);
}

Result KexGpuBufferPool::Acquire(VideoDevice* device, KexGpuBuffer** out) {
  if (device == nullptr || out == nullptr) return kResultFailed;
  if (freeCount_ != 0) {
    *out = free_[--freeCount_];
    return kResultOk;
  }
  if (count_ == kCapacity) return kResultOutOfMemory;

  auto buffer = Make<KexGpuBuffer>(*this, copies_, maps_);
  if (buffer == nullptr || buffer->Initialize(device, width_, height_, fieldMode_) != kResultOk) {
    return kResultFailed;
  }
  *out = buffer.get();
  buffers_[count_++] = std::move(buffer);
  return kResultOk;
}

void KexGpuBufferPool::Release(KexGpuBuffer* buffer) {
  if (buffer == nullptr) return;
  if (std::find(free_, free_ + freeCount_, buffer) != free_ + freeCount_) {
    ROZ_LOG(kLogKexEncode);
    return;
  }
  buffer->Recycle();
  free_[freeCount_++] = buffer;
}

}  // namespace roz
