#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// Others go through VideoDevice.
class ResourceManager : public RootObject {
 public:
  ~ResourceManager() override;
  i64 usage[11] = {};  // total, decoder, external, internal, MemoryCategory 1 to 6, other
  virtual Result CreateResource(VideoDevice*, VideoResource** out, u32 width, u32 height,
                                ResourceFormat, const ResourceCreateDesc&,
                                const BufferPlacement*) = 0;
  virtual void DestroyResource(VideoDevice*, VideoResource*) = 0;
};

}  // namespace roz
