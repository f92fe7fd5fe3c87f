#include "core/log/trace_logger.h"

#include "core/first_form.h"

namespace roz {

void LogEvent(u32 fileId, u32 line, u32 category, u32 levelMask) { ROZ_FIRST_FORM(); }

}  // namespace roz
