#pragma once

#include "core/resource/resource_manager.h"

namespace roz {

// Lets the Direct3D 11 host create the surfaces that the library needs for itself. A big buffer is
// made of several allocations behind one range of GPU addresses.
class Dx11ResourceManager : public ResourceManager {
 public:
  Result CreateResource(VideoDevice*, VideoResource** out, u32 width, u32 height, ResourceFormat,
                        const ResourceCreateDesc&, const BufferPlacement*) override;
  void DestroyResource(VideoDevice*, VideoResource*) override;
};

}  // namespace roz
