#include "shader/engine/device_lock.h"

#include "core/first_form.h"

namespace roz {

DeviceLock::DeviceLock(VideoDevice*) { ROZ_FIRST_FORM(); }

DeviceLock::~DeviceLock() { ROZ_FIRST_FORM(); }

}  // namespace roz
