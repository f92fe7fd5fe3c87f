#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// Marks the work of a filter in traces, for as long as it lives.
class FilterProfileScope {
 public:
  FilterProfileScope(VideoDevice* device, u32 filter);
  ~FilterProfileScope();
  FilterProfileScope(const FilterProfileScope&) = delete;

 private:
  VideoDevice* const device_;
  const u32 filter_;
};

// The same for a whole Blt.
class BltProfileScope {
 public:
  explicit BltProfileScope(VideoDevice* device);
  ~BltProfileScope();
  BltProfileScope(const BltProfileScope&) = delete;

 private:
  VideoDevice* const device_;
};

}  // namespace roz
