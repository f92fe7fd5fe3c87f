#pragma once

#include <mutex>

#include "platform/types.h"

namespace roz {

// Recursive.
class OsMutex {
 public:
  OsMutex();
  ~OsMutex();
  void Lock();
  bool TryLock(u32 milliseconds);
  void Unlock();

 private:
  std::recursive_timed_mutex mutex_;
};

class ScopedLock {
 public:
  explicit ScopedLock(OsMutex& mutex);
  ~ScopedLock();
  ScopedLock(const ScopedLock&) = delete;

 private:
  OsMutex& mutex_;
};

}  // namespace roz
