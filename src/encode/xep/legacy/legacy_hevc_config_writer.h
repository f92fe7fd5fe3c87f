#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class LegacyHevcTask;

// Tells the firmware how many bits it may spend: all of it with the first picture, then what has
// changed. The quantisers of a picture's layer come with every picture.
class LegacyHevcConfigWriter {
 public:
  explicit LegacyHevcConfigWriter(const HevcHeaderParameters& parameters);
  Result Process(VideoDevice* device, LegacyHevcTask& task);

 private:
  static constexpr u32 kLayerCount = 4;

  void WriteRate(LegacyHevcTask& task, u32 layer) const;
  void WriteQps(LegacyHevcTask& task, u32 layer) const;

  const RateControlBlock control_;
  LayerRateBlock rates_[kLayerCount];
  LayerQpBlock qps_[kLayerCount];
  bool isConfigured_ = false;
};

}  // namespace roz
