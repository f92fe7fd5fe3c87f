#pragma once

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "platform/types.h"

namespace roz {

// Keeps values under small numbers. A number that becomes free is given out again only after all
// that were free before it.
template <typename Value, u32 kFirstCapacity>
class HandleTable {
 public:
  u32 Add(Value value) {
    if (free_.empty()) Grow();
    const u32 index = free_.front();
    free_.erase(free_.begin());
    entries_[index] = std::move(value);
    return index;
  }

  void RemoveAt(u32 index) {
    if (GetAt(index) == nullptr) return;
    entries_[index].reset();
    free_.push_back(index);
  }

  // Null where there is nothing. Good until the next Add.
  Value* GetAt(u32 index) {
    return index < entries_.size() && entries_[index].has_value() ? &*entries_[index] : nullptr;
  }

  u32 GetCapacity() const { return u32(entries_.size()); }
  bool IsEmpty() const { return free_.size() == entries_.size(); }

 private:
  void Grow() {
    const u32 old = GetCapacity();
    entries_.resize(std::max(kFirstCapacity, 2 * old));
    for (u32 index = old; index < GetCapacity(); ++index) free_.push_back(index);
  }

  std::vector<std::optional<Value>> entries_;
  std::vector<u32> free_;
};

}  // namespace roz
