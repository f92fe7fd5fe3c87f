#include "d3d9/resource/resource_entries.h"

#include "core/first_form.h"

namespace roz {

VideoResource* CreateResourceWrapper(VideoDevice*, const D3DDDIARG_CREATERESOURCE*, u32 subResource,
                                     HostAllocationBlock*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

void DestroyResourceWrapper(VideoDevice*, VideoResource*) { ROZ_FIRST_FORM(); }

HResult LockResourceWrapper(VideoDevice*, VideoResource*, D3DDDIARG_LOCK*) {
  ROZ_FIRST_FORM();
  return HResult(0x80004005);
}

HResult UnlockResourceWrapper(VideoDevice*, VideoResource*, const void* arguments) {
  ROZ_FIRST_FORM();
  return 0;
}

void SetResourceAllocationSize(VideoDevice*, VideoResource*, u32 bytes) { ROZ_FIRST_FORM(); }

}  // namespace roz
