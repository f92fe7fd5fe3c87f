#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Runs a pass on the pictures of a stream while they are due for it, which the derived class
// decides.
class TimeoutGuard : public RootObject {
 public:
  ~TimeoutGuard() override;

  Result Run(VideoDevice*, VideoResource* picture);
  void Reset();

 protected:
  virtual Result Initialize(VideoDevice*) = 0;  // makes the pass
  virtual bool Tick() = 0;                      // whether the picture is due

  TemporalMixPass* pass_ = nullptr;  // released by the owner of the guard
  u32 counter_ = 0, averageIntervalMs_ = 0;
  bool isActive_ = false;
  u32 lastTickMs_ = 0;
};

}  // namespace roz
