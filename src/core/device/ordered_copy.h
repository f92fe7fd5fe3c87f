#pragma once

#include "core/forward.h"

namespace roz {

// Stands around a copy by the main engine. Other engines' earlier work on the two resources comes
// before it, their later work after it.
class OrderedCopy {
 public:
  OrderedCopy(VideoDevice* device, VideoResource* to, VideoResource* fromOrNull);
  ~OrderedCopy();  // hands the work over
  OrderedCopy(const OrderedCopy&) = delete;

 private:
  VideoDevice* const device_;
  CommandWriter& writer_;
  VideoResource *const to_, *const from_;
};

}  // namespace roz
