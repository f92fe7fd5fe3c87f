#pragma once

#include <pthread.h>

#include <atomic>
#include <mutex>

#include "platform/threads.h"

namespace roz {

// Lets threads in in the order in which they came. Whoever gives it back and asks again comes after
// all that wait. Not recursive.
class FairMutex {
 public:
  void Lock();
  bool TryLock();  // false: somebody has it
  void Unlock();
  bool IsMine() const { return owner_ == pthread_self(); }

 private:
  std::mutex mutex_;
  os::Condition changed_;
  u32 next_ = 0;                      // number of whoever comes next
  u32 current_ = 0;                   // of whoever has it; the next one's if nobody does
  std::atomic<pthread_t> owner_ = 0;  // the thread that has it
};

}  // namespace roz
