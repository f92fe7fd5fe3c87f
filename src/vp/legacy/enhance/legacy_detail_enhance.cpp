#include "vp/legacy/enhance/legacy_detail_enhance.h"

#include "core/first_form.h"

namespace roz {

void LegacyDetailEnhance::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
