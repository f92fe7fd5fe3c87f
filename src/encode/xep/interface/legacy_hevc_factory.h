#pragma once

#include "encode/xep/interface/property_commands.h"

namespace roz {

// The older HEVC encoder.
class LegacyHevcFactory : public PropertyEncodeFactory {
 public:
  LegacyHevcFactory();
};

// Sets the properties that stand for a preset of the interface: 0, 5 or 10.
EncodeStatus ApplyLegacyHevcPreset(XepSession& session, u32 preset);

}  // namespace roz
