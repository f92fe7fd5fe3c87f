#include "core/first_form.h"
#include "platform/types.h"

namespace roz {

extern "C" [[gnu::visibility("default")]] HResult RozDxxCreateDevice(const void* arguments,
                                                                     void* result) {
  ROZ_FIRST_FORM();
  constexpr HResult kFail = HResult(0x80004005);
  return kFail;
}

}  // namespace roz
