#include "encode/xep/legacy/legacy_hevc_task.h"

#include "core/first_form.h"
#include "core/make.h"

namespace roz {

LegacyHevcTaskPool::LegacyHevcTaskPool(const LegacyHevcChannel&, const LegacyHevcEncoder&,
                                       VideoResource*) {
  ROZ_FIRST_FORM();
}

LegacyHevcTask* LegacyHevcTaskPool::AcquireTask() {
  ROZ_FIRST_FORM();
  auto task = idle_.IsEmpty() ? Make<LegacyHevcTask>() : idle_.Take();
  if (task != nullptr) task->id = nextId_++;
  return task.release();
}

void LegacyHevcTaskPool::Put(LegacyHevcTask* task) {
  idle_.Park(std::unique_ptr<LegacyHevcTask>(task));
}

}  // namespace roz
