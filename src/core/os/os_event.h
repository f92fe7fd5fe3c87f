#pragma once

#include "platform/os.h"

namespace roz {

// Manual reset.
class OsEvent {
 public:
  explicit OsEvent(bool signalled);
  ~OsEvent();
  void Set();
  void Reset();
  bool Wait(u32 milliseconds = os::kForever);
  void Close();
};  // closed: every wait answers true

}  // namespace roz
