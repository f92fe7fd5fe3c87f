#include "core/os/os_mutex.h"

#include <chrono>

#include "platform/os.h"

namespace roz {

OsMutex::OsMutex() = default;

OsMutex::~OsMutex() = default;

void OsMutex::Lock() { mutex_.lock(); }

bool OsMutex::TryLock(u32 milliseconds) {
  if (milliseconds == os::kForever) {
    mutex_.lock();
    return true;
  }
  // Helgrind follows the first call, not the second.
  return mutex_.try_lock() ||
         (milliseconds != 0 && mutex_.try_lock_for(std::chrono::milliseconds(milliseconds)));
}

void OsMutex::Unlock() { mutex_.unlock(); }

ScopedLock::ScopedLock(OsMutex& mutex) : mutex_(mutex) { mutex_.Lock(); }

ScopedLock::~ScopedLock() { mutex_.Unlock(); }

}  // namespace roz
