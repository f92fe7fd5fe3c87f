#pragma once

#include "core/os/os_mutex.h"

namespace roz {

// A value that threads read while another one replaces it: they see the old or the new one, whole.
template <typename Value>
class Published {
 public:
  Value Get() const {
    const ScopedLock lock(mutex_);
    return value_;
  }
  void Set(const Value& value) {
    Change([&](Value& changed) { changed = value; });
  }
  template <typename Function>
  void Change(const Function& change) {
    const ScopedLock lock(mutex_);
    change(value_);
  }

 private:
  mutable OsMutex mutex_;
  Value value_ = {};
};

}  // namespace roz
