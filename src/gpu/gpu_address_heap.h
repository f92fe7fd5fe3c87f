#pragma once

#include <vector>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu.h"

namespace roz {

// GPU memory for data that stays as long as its owner, such as shader code. Allocations are carved
// one behind the other out of the newest block and released all at once. Whoever writes one locks
// the block that Allocate returned.
class GpuAddressHeap : public RootObject {
 public:
  static constexpr u32 kBlockBytes = 0x40000, kAlignment = 256;

  explicit GpuAddressHeap(const Gpu& gpu) : heapType_(gpu.programHeap) {}
  ~GpuAddressHeap() override;

  Result AddBlock(VideoDevice*);
  void ReleaseAll(VideoDevice*);

  // The block with room for so many bytes at GetAllocationOffset, or null. The room is taken with
  // Commit.
  VideoResource* Allocate(VideoDevice*, u32 bytes);
  u32 GetAllocationOffset() const { return nextOffset_; }
  void Commit() { nextOffset_ = pendingEnd_; }

 private:
  const u32 heapType_;
  std::vector<VideoResource*> blocks_;  // the last one is current
  u32 nextOffset_ = 0, pendingEnd_ = 0;
};

}  // namespace roz
