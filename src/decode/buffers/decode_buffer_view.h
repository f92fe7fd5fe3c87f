#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// One compressed buffer of an application's call; its resource stays locked meanwhile.
class DecodeBufferView : public RootObject {
 public:
  u32 offset = 0, size = 0, macroblockCount = 0;
  VideoResource* resource = nullptr;

  ResourceFormat GetFormat() const;
  const u8* GetData() const;  // where the resource starts, not the buffer; null when not readable
  void Release(VideoDevice*);
};

}  // namespace roz
