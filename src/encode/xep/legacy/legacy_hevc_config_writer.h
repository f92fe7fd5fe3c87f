#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class LegacyHevcTask;

// Tells the firmware how many bits it may spend.
class LegacyHevcConfigWriter {
 public:
  explicit LegacyHevcConfigWriter(const HevcHeaderParameters& parameters);
  Result Process(VideoDevice* device, LegacyHevcTask& task);
};

}  // namespace roz
