#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// One compressed buffer of an execute call; its resource stays locked.
class DecodeBufferView : public RootObject {
 public:
  u32 offset = 0, size = 0, firstMacroblock = 0, macroblockCount = 0;
  VideoResource* resource = nullptr;
  ResourceFormat GetFormat() const;
  const u8* GetData() const;
  void Release(VideoDevice*);
};  // GetData: start of the resource, without `offset`

}  // namespace roz
