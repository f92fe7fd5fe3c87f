#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

class FilterProfileScope {
 public:
  FilterProfileScope(VideoDevice*, u32 filterId);
  ~FilterProfileScope();
};

class BltProfileScope {
 public:
  explicit BltProfileScope(VideoDevice*);
  ~BltProfileScope();
};

}  // namespace roz
