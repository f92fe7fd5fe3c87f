#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Either may be null.
class SystemEventListener : public RootObject {
 public:
  SystemEventListener();
  ~SystemEventListener() override;

  std::unique_ptr<RozQueues> queues;
  std::unique_ptr<PowerServices> power;
  Result Initialize(const DriverSettings&);
  void Shutdown();
};

}  // namespace roz
