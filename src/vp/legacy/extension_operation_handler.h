#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Operations 18, 21 and 29 of the Direct3D 9 operation service.
class ExtensionOperationHandler : public RootObject {
 public:
  Result Execute(VideoDevice*, u32 operation, u32 count, VideoResource* const* surfaces,
                 const u32* parameters);
  void ReleaseResources(VideoDevice*);
};

}  // namespace roz
