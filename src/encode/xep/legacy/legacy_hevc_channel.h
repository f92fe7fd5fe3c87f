#pragma once

#include "encode/engine/engine_binding.h"
#include "encode/engine/engine_submission.h"

namespace roz {

// Brings the packets of one session of the older HEVC encoder to its engine.
class LegacyHevcChannel {
 public:
  Result Init(VideoDevice* device, u32 instance);  // 0 or 1
  void Uninit() { engine_.Close(); }

  u32 GetContextId() const { return engine_.contextId; }
  Result Submit(VideoDevice* device, const EngineTask& task);

 private:
  EngineBinding engine_;
  EngineSubmission submission_{EngineSubmission::kMaxWords, {0x58, 0x71}};
};

}  // namespace roz
