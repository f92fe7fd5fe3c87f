#include "gpu/gpu_address_heap.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/byte_buffer.h"
#include "platform/rounding.h"

namespace roz {

GpuAddressHeap::~GpuAddressHeap() {
  if (!blocks_.empty()) ROZ_LOG(kLogShaderState);
}

Result GpuAddressHeap::AddBlock(VideoDevice* device) {
  VideoResource* block = nullptr;
  const Result result = CreateByteBuffer(device, &block, kBlockBytes, heapType_);
  if (result != kResultOk) return result;
  blocks_.push_back(block);
  nextOffset_ = pendingEnd_ = 0;
  return kResultOk;
}

VideoResource* GpuAddressHeap::Allocate(VideoDevice* device, u32 bytes) {
  if (bytes > kBlockBytes || blocks_.empty()) return nullptr;
  const bool fits = RoundUp(bytes, kAlignment) <= kBlockBytes - nextOffset_;
  // When no block can be made the old one stays current.
  if (!fits && AddBlock(device) != kResultOk) return nullptr;
  pendingEnd_ = nextOffset_ + RoundUp(bytes, kAlignment);
  return blocks_.back();
}

void GpuAddressHeap::ReleaseAll(VideoDevice* device) {
  for (VideoResource* block : blocks_) device->DestroyResource(block);
  blocks_.clear();
  nextOffset_ = pendingEnd_ = 0;
}

}  // namespace roz
