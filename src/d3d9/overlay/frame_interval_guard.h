#pragma once

#include <memory>

#include "core/video/timeout_guard.h"

namespace roz {

// Mixes the pictures of an overlay while they come faster than 45 a second.
class FrameIntervalGuard : public TimeoutGuard {
 public:
  FrameIntervalGuard();
  ~FrameIntervalGuard() override;

  void ReleaseResources(VideoDevice*);

 protected:
  Result Initialize(VideoDevice*) override;
  bool Tick() override;

 private:
  std::unique_ptr<TemporalMixPass> mixPass_;
};

}  // namespace roz
