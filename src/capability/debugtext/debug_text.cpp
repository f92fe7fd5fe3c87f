/*
 * Reads none of its arguments, as the signature leaves them unnamed.
 */
#include "capability/debugtext/debug_text.h"

#include "core/first_form.h"

namespace roz {

Result DrawDebugText(VideoDevice*, VideoResource*, const char*, i32, i32, u32, u32) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
