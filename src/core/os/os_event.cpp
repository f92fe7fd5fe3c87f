#include "core/os/os_event.h"

namespace roz {

OsEvent::OsEvent(bool signalled) : signalled_(signalled) {}

OsEvent::~OsEvent() = default;

void OsEvent::Set() {
  const std::lock_guard lock(mutex_);
  signalled_ = true;
  changed_.NotifyAll();
}

void OsEvent::Reset() {
  const std::lock_guard lock(mutex_);
  signalled_ = false;
}

bool OsEvent::Wait(u32 milliseconds) {
  std::unique_lock lock(mutex_);
  return changed_.WaitFor(milliseconds, lock, [this] { return signalled_ || closed_; });
}

void OsEvent::Close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  changed_.NotifyAll();
}

}  // namespace roz
