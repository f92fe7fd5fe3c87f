#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// One encoder interface of an application.
class EncodeInterfaceFactory : public RootObject {
 public:
  // 1 when the command is known; what came of it stands in the block.
  virtual u32 Execute(VideoDevice* device, void* block, u32 resourceCount,
                      VideoResource* const* resources) = 0;
  virtual void Release(VideoDevice* device) = 0;  // before it is deleted
};

}  // namespace roz
