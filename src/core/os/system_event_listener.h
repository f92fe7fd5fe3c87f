#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class PowerServices;

// What a device shell learns and does behind the host's back. The settings may switch either part
// off; it is null then.
class SystemEventListener : public RootObject {
 public:
  SystemEventListener();
  ~SystemEventListener() override;

  std::unique_ptr<RozQueues> queues;
  std::unique_ptr<PowerServices> power;

  Result Initialize(const DriverSettings& settings);
  void Shutdown();
};

}  // namespace roz
