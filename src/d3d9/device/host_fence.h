#pragma once

#include <memory>

#include "core/root_object.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// By which one context waits for another. It counts signals, and any context could take one: so
// each two contexts have their own for each direction, and every wait follows its signal at once.
// Then no wait takes the signal of another, and no two contexts can wait for each other.
class HostFence : public RootObject {
 public:
  static std::unique_ptr<HostFence> Create(HostDevice);
  ~HostFence() override;

  // `waiter` goes on when `other` has done what it was given so far.
  void Order(u32 other, u32 waiter);

 private:
  HostFence(HostDevice device, u32 fence) : device_(device), fence_(fence) {}

  const HostDevice device_;
  const u32 fence_;
};

// The engines whose work on a resource others may have to wait for; a bit for each kind.
struct ResourceUsers {
  u32 writer = 0;   // the last one
  u32 readers = 0;  // since then; they have waited for the writer
};

}  // namespace roz
