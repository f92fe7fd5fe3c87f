#include "core/os/os_event.h"

#include <chrono>

namespace roz {

OsEvent::OsEvent(bool signalled) : signalled_(signalled) {}

OsEvent::~OsEvent() = default;

void OsEvent::Set() {
  const std::lock_guard lock(mutex_);
  signalled_ = true;
  changed_.notify_all();
}

void OsEvent::Reset() {
  const std::lock_guard lock(mutex_);
  signalled_ = false;
}

bool OsEvent::Wait(u32 milliseconds) {
  std::unique_lock lock(mutex_);
  const auto mayPass = [this] { return signalled_ || closed_; };
  if (milliseconds != os::kForever) {
    return changed_.wait_for(lock, std::chrono::milliseconds(milliseconds), mayPass);
  }
  changed_.wait(lock, mayPass);
  return true;
}

void OsEvent::Close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  changed_.notify_all();
}

}  // namespace roz
