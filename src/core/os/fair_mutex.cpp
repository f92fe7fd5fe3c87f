#include "core/os/fair_mutex.h"

namespace roz {

void FairMutex::Lock() {
  std::unique_lock lock(mutex_);
  const u32 number = next_++;
  changed_.WaitUntil(lock, [=, this] { return current_ == number; });
  owner_ = pthread_self();
}

bool FairMutex::TryLock() {
  const std::lock_guard lock(mutex_);
  if (current_ != next_) return false;
  ++next_;
  owner_ = pthread_self();
  return true;
}

void FairMutex::Unlock() {
  const std::lock_guard lock(mutex_);
  owner_ = 0;
  if (++current_ != next_) changed_.NotifyAll();
}

}  // namespace roz
