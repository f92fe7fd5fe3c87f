#pragma once

#include <memory>

#include "core/root_object.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// One synchronisation object of the host. It counts its signals, so that a wait only ever follows
// one.
class HostFence : public RootObject {
 public:
  static std::unique_ptr<HostFence> Create(HostDevice);
  ~HostFence() override;

  void Signal(u32 hostContext);
  bool Wait(u32 hostContext);  // false: nothing to wait for

 private:
  HostFence(HostDevice device, u32 fence) : device_(device), fence_(fence) {}

  const HostDevice device_;
  const u32 fence_;
  u32 outstanding_ = 0;  // signals that no wait has taken yet
};

// The fences of one resource: the first is signalled after writing it, the second after reading.
struct FencePair {
  std::unique_ptr<HostFence> first, second;
};

}  // namespace roz
