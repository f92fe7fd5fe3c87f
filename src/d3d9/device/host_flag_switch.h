#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class HostFlagSwitch : public RootObject {
 public:
  Result Switch(VideoDevice*, bool on, u32 kind);
  bool IsActive() const;
};

}  // namespace roz
