#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Raises a flag in the host while somebody composes pictures, and counts who does.
class HostFlagSwitch : public RootObject {
 public:
  ~HostFlagSwitch() override;

  // kind 0: into a target, 1: onto the overlay, whose end takes the flag back
  Result Switch(VideoDevice*, bool on, u32 kind);
  bool IsActive() const { return true; }

 private:
  u32 counts_[2] = {};
};

}  // namespace roz
