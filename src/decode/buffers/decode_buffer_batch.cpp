#include "decode/buffers/decode_buffer_batch.h"

#include <algorithm>
#include <new>

#include "core/resource/video_resource.h"

namespace roz {

bool DecodeBufferBatch::Begin(u32 count) {
  constexpr u32 kFirstRoom = 16, kLargestRoom = 1u << 16;
  const u32 wanted = std::max(count, kFirstRoom);
  if (wanted > kLargestRoom) return false;
  if (wanted > room_) {
    std::unique_ptr<DecodeBufferView[]> buffers(new (std::nothrow) DecodeBufferView[wanted]);
    std::unique_ptr<DecodeBufferView*[]> list(new (std::nothrow) DecodeBufferView*[wanted]);
    if (buffers == nullptr || list == nullptr) return false;
    buffers_ = std::move(buffers);
    list_ = std::move(list);
    room_ = wanted;
  }
  count_ = count;
  std::fill_n(list_.get(), count, nullptr);
  return true;
}

// The application has just written them: nothing may be discarded.
Result DecodeBufferBatch::Lock(VideoDevice* device, u32 index, const DecodeBufferView& buffer) {
  if (buffer.resource == nullptr) return kResultFailed;
  const Result result = buffer.resource->Lock(device, 0);
  if (result != kResultOk) return result;
  buffers_[index] = buffer;
  list_[index] = &buffers_[index];
  return kResultOk;
}

void DecodeBufferBatch::End(VideoDevice* device) {
  for (u32 i = 0; i < count_; ++i) {
    if (list_[i] != nullptr) list_[i]->Release(device);
  }
  count_ = 0;
}

}  // namespace roz
