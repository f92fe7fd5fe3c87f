#pragma once

#include "core/device/video_device.h"

namespace roz {

// While it exists, samplers take single texels whatever a draw asks for: its program filters by
// itself.
class PointSampling {
 public:
  explicit PointSampling(VideoDevice* device)
      : options_(device->bltProfilingOptions), before_(options_.profiling) {
    constexpr u32 kNoFilter = 2;
    options_.profiling |= kNoFilter;
  }
  ~PointSampling() { options_.profiling = before_; }
  PointSampling(const PointSampling&) = delete;

 private:
  BltProfilingOptions& options_;
  const u32 before_;
};

}  // namespace roz
