#include "decode/codecs/decode_status_ring.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace roz {

Result DecodeStatusRing::Create(u32 recordBytes) {
  records_.reset(new (std::nothrow) u8[kCapacity * recordBytes]);
  recordBytes_ = recordBytes;
  end_ = count_ = 0;
  return records_ != nullptr ? kResultOk : kResultOutOfMemory;
}

void DecodeStatusRing::Add(const void* record) {
  if (records_ == nullptr) return;
  std::memcpy(&records_[end_ * recordBytes_], record, recordBytes_);
  end_ = (end_ + 1) % kCapacity;
  count_ = std::min(count_ + 1, kCapacity);
}

void DecodeStatusRing::Take(void* out, u32 bytes) {
  u8* to = static_cast<u8*>(out);
  std::memset(to, 0, bytes);
  if (records_ == nullptr) return;
  for (u32 left = std::min(count_, bytes / recordBytes_); left > 0; --left, --count_) {
    end_ = (end_ + kCapacity - 1) % kCapacity;
    std::memcpy(to, &records_[end_ * recordBytes_], recordBytes_);
    to += recordBytes_;
  }
}

}  // namespace roz
