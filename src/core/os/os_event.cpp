#include "core/os/os_event.h"

#include "core/first_form.h"

namespace roz {

OsEvent::OsEvent(bool signalled) { ROZ_FIRST_FORM(); }

OsEvent::~OsEvent() { ROZ_FIRST_FORM(); }

void OsEvent::Set() { ROZ_FIRST_FORM(); }

void OsEvent::Reset() { ROZ_FIRST_FORM(); }

bool OsEvent::Wait(u32 milliseconds) {
  ROZ_FIRST_FORM();
  return {};
}

void OsEvent::Close() { ROZ_FIRST_FORM(); }

}  // namespace roz
