#pragma once

#include "encode/engine/engine_binding.h"
#include "encode/engine/engine_submission.h"

namespace roz {

// Brings the tasks of one session of the newer encoders to its engine.
class EncodeCommandSubmitter {
 public:
  explicit EncodeCommandSubmitter(u32 instance) : instance_(instance) {}

  Result Begin(VideoDevice* device);
  void End() { engine.Close(); }

  Result Submit(VideoDevice* device, const EngineTask& task);

  // Has the engine signal when all that was submitted is done; the value is for the wait.
  Result SignalCompletion(u32* value);
  Result WaitForCompletion(u32 value);

  void SetFlagEntry(bool on);  // engine state of the next submissions

  EngineBinding engine;

 private:
  const u32 instance_;  // 0 to 2
  EngineSubmission submission_;
};

}  // namespace roz
