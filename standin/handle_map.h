#pragma once

#include <map>
#include <mutex>

#include "platform/types.h"

namespace roz {

// What a host keeps under its handles. The library calls hosts from several threads; an entry
// belongs to whoever uses its handle.
template <typename Value>
class HandleMap {
 public:
  Value& operator[](u32 handle) {
    const std::lock_guard lock(mutex_);
    return entries_[handle];
  }

  Value* Find(u32 handle) {  // or null
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find(handle);
    return found != entries_.end() ? &found->second : nullptr;
  }

  // The first handle whose entry passes the test, or 0.
  template <typename Test>
  u32 FindHandle(const Test& test) const {
    const std::lock_guard lock(mutex_);
    for (const auto& [handle, value] : entries_) {
      if (test(value)) return handle;
    }
    return 0;
  }

  void Erase(u32 handle) {
    const std::lock_guard lock(mutex_);
    entries_.erase(handle);
  }

  u32 Count() const {
    const std::lock_guard lock(mutex_);
    return u32(entries_.size());
  }

 private:
  mutable std::mutex mutex_;
  std::map<u32, Value> entries_;
};

}  // namespace roz
