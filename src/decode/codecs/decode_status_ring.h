#pragma once

#include <memory>

#include "core/root_object.h"
#include "platform/types.h"

namespace roz {

// Status records of decoded pictures until the application asks. The oldest go when it does not.
class DecodeStatusRing {
 public:
  Result Create(u32 recordBytes);
  void Release() { records_.reset(); }
  bool IsCreated() const { return records_ != nullptr; }

  void Add(const void* record);
  // Moves records out, newest first, and clears the rest of the memory.
  void Take(void* out, u32 bytes);

 private:
  static constexpr u32 kCapacity = 512;

  std::unique_ptr<u8[]> records_;
  u32 recordBytes_ = 0;
  u32 end_ = 0, count_ = 0;  // the newest stands before end_
};

}  // namespace roz
