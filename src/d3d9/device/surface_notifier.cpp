#include "d3d9/device/surface_notifier.h"

#include "core/first_form.h"

namespace roz {

Result SurfaceNotifier::NotifySurface(VideoDevice*, VideoResource*, u32 value) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 TranslateCode(u32 code) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
