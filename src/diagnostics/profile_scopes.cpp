#include "diagnostics/profile_scopes.h"

#include "core/first_form.h"

namespace roz {

FilterProfileScope::FilterProfileScope(VideoDevice*, u32 filterId) { ROZ_FIRST_FORM(); }

FilterProfileScope::~FilterProfileScope() { ROZ_FIRST_FORM(); }

BltProfileScope::BltProfileScope(VideoDevice*) { ROZ_FIRST_FORM(); }

BltProfileScope::~BltProfileScope() { ROZ_FIRST_FORM(); }

}  // namespace roz
