#pragma once

#include <pthread.h>

#include <atomic>
#include <mutex>

#include "platform/os.h"

// Threads and conditions for processes that may be refused the former and that may fork: the new
// process has all objects of the old one, but no thread except the one that forked.
namespace roz::os {

// For a thread that still has to return through the library's code when hosts may unload it.
void StayLoaded();

class Thread {
 public:
  bool Start(void* (*body)(void*), void* context);  // false: the system refuses it
  void Join();                                      // returns at once where the thread is not
  void Leave();                                     // nobody will wait for it

  bool IsHere() const;  // started and not joined, by this process
  bool IsCurrent() const { return IsHere() && pthread_equal(thread_, pthread_self()) != 0; }

 private:
  pthread_t thread_ = {};
  u32 process_ = 0;  // that it belongs to
};

// std::condition_variable counts who waits, and its end would wait for threads that the process
// doesn't have. This one only counts the notices.
class Condition {
 public:
  void NotifyAll();

  // Until somebody notifies or the time has run out; it may also return earlier.
  void Wait(std::unique_lock<std::mutex>& lock, u32 milliseconds = kForever);

  template <typename Predicate>
  void WaitUntil(std::unique_lock<std::mutex>& lock, Predicate isMet) {
    while (!isMet()) Wait(lock);
  }

  // False: the time ran out.
  template <typename Predicate>
  bool WaitFor(u32 milliseconds, std::unique_lock<std::mutex>& lock, Predicate isMet) {
    const u64 end = GetSystemMs() + milliseconds;
    while (!isMet()) {
      const u64 now = GetSystemMs();
      if (milliseconds == kForever) {
        Wait(lock);
      } else if (now < end) {
        Wait(lock, u32(end - now));
      } else {
        return false;
      }
    }
    return true;
  }

 private:
  static u64 GetSystemMs();  // also where tests move the library's clock

  std::atomic<u32> noticeCount_ = 0;
};

}  // namespace roz::os
