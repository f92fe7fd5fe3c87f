#pragma once

#include <algorithm>
#include <cstring>
#include <type_traits>

#include "platform/types.h"

namespace roz {

// A block of the host's whose first word is its size. One of another size than ours is read through
// a copy: what it lacks is zero, what it has beyond is ignored.
template <typename Block>
class VersionedInput {
 public:
  explicit VersionedInput(const Block* given) : block_(given) {
    if (given->size == sizeof(Block)) return;
    std::memcpy(&copy_, given, std::min<u32>(given->size, sizeof(Block)));
    copy_.size = sizeof(Block);
    block_ = &copy_;
  }
  VersionedInput(const VersionedInput&) = delete;

  const Block* operator->() const { return block_; }
  const Block& operator*() const { return *block_; }

 private:
  static_assert(std::is_trivially_copyable_v<Block>);

  Block copy_ = {};
  const Block* block_;
};

// The same for a block that the library fills: the caller gets as much as its block holds, and
// keeps its size word.
template <typename Block>
class VersionedOutput {
 public:
  explicit VersionedOutput(Block* given) : given_(given), givenBytes_(given->size) {
    copy_.size = sizeof(Block);
  }
  VersionedOutput(const VersionedOutput&) = delete;
  ~VersionedOutput() {
    if (givenBytes_ == sizeof(Block)) return;
    const u32 bytes = std::min<u32>(givenBytes_, sizeof(Block));
    if (bytes <= sizeof(u32)) return;
    std::memcpy(reinterpret_cast<u8*>(given_) + sizeof(u32),
                reinterpret_cast<const u8*>(&copy_) + sizeof(u32), bytes - sizeof(u32));
  }

  Block* operator->() { return &**this; }
  Block& operator*() { return givenBytes_ == sizeof(Block) ? *given_ : copy_; }

 private:
  static_assert(std::is_trivially_copyable_v<Block>);

  Block copy_ = {};
  Block* const given_;
  const u32 givenBytes_;
};

}  // namespace roz
