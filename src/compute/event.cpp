#include "compute/event.h"

#include <new>

#include "compute/context.h"
#include "core/first_form.h"

namespace roz {

KnvEvent::KnvEvent(KnvContext* owner, KnvCommandQueue* queueOrNull, u32 type)
    : KnvObject(owner), context(owner), queue(queueOrNull), commandType(type) {}

KnvEvent* KnvCreateUserEvent(KnvContext* context, i32* error) {
  if (error != nullptr) *error = kKnvSuccess;
  if (context == nullptr) return KnvFail(error, kKnvInvalidContext);
  KnvEvent* const event = new (std::nothrow) KnvEvent(context, nullptr, 0);
  return event != nullptr ? event : KnvFail(error, kKnvOutOfResources);
}

i32 KnvSetEventStatus(KnvEvent* event, u32 status) {
  ROZ_FIRST_FORM();
  if (status >= kKnvStatusCount) return kKnvInvalidValue;
  event->status = status;
  return kKnvSuccess;
}

void KnvUpdateEventStatus(KnvEvent*) { ROZ_FIRST_FORM(); }

void KnvWaitForEvent(KnvEvent*) { ROZ_FIRST_FORM(); }

}  // namespace roz
