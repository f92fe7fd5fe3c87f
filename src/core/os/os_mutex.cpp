#include "core/os/os_mutex.h"

#include "core/first_form.h"

namespace roz {

OsMutex::OsMutex() { ROZ_FIRST_FORM(); }

OsMutex::~OsMutex() { ROZ_FIRST_FORM(); }

void OsMutex::Lock() { ROZ_FIRST_FORM(); }

bool OsMutex::TryLock(u32 milliseconds) {
  ROZ_FIRST_FORM();
  return {};
}

void OsMutex::Unlock() { ROZ_FIRST_FORM(); }

ScopedLock::ScopedLock(OsMutex&) { ROZ_FIRST_FORM(); }

ScopedLock::~ScopedLock() { ROZ_FIRST_FORM(); }

}  // namespace roz
