#pragma once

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
};

class ScopedLock {
 public:
  explicit ScopedLock(OsMutex&);
  ~ScopedLock();
  ScopedLock(const ScopedLock&) = delete;
};

}  // namespace roz
