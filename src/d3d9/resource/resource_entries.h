#pragma once

#include "platform/host/d3d9_ddi.h"

// The host's entries for resources: each of its video surfaces gets an object of the library's.
namespace roz {

VideoResource* CreateResourceWrapper(VideoDevice*, const D3DDDIARG_CREATERESOURCE*, u32 subResource,
                                     HostAllocationBlock*);
void DestroyResourceWrapper(VideoDevice*, VideoResource*);
HResult LockResourceWrapper(VideoDevice*, VideoResource*, D3DDDIARG_LOCK*);
HResult UnlockResourceWrapper(VideoDevice*, VideoResource*, const void* arguments);
void SetResourceAllocationSize(VideoDevice*, VideoResource*, u32 bytes);

}  // namespace roz
