#pragma once

#include <mutex>

#include "platform/threads.h"

namespace roz {

// Manual reset: lets every waiter pass until it is reset.
class OsEvent {
 public:
  explicit OsEvent(bool signalled);
  ~OsEvent();

  void Set();
  void Reset();
  bool Wait(u32 milliseconds = os::kForever);  // false: the time ran out
  void Close();                                // from now on every wait answers true

 private:
  std::mutex mutex_;
  os::Condition changed_;
  bool signalled_ = false;
  bool closed_ = false;
};

}  // namespace roz
