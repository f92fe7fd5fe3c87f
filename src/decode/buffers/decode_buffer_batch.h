#pragma once

#include <memory>

#include "core/forward.h"
#include "decode/buffers/decode_buffer_view.h"
#include "decode/decode_records.h"

namespace roz {

// The compressed buffers of one call. Those that can't be locked are null in the list. It keeps its
// memory for the next call.
class DecodeBufferBatch {
 public:
  bool Begin(u32 count);  // false: too many
  Result Lock(VideoDevice* device, u32 index, const DecodeBufferView& buffer);
  DecodeBufferList GetList() const { return {count_, list_.get()}; }
  void End(VideoDevice* device);  // unlocks all

 private:
  u32 room_ = 0, count_ = 0;
  std::unique_ptr<DecodeBufferView[]> buffers_;
  std::unique_ptr<DecodeBufferView*[]> list_;
};

}  // namespace roz
