#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

enum JobQueueId : u32 {
  kQueueHostEvents = 0,
  kQueueEnginePower = 1,
  kQueueDirect3D11 = 2,
  kQueueTraceDumps = 3,
  kQueueCapEvents = 4,
  kQueueCount = 5
};

class RozQueues : public RootObject {
 public:
  Result Initialize();
  void Shutdown();
  bool Post(std::unique_ptr<QueueJob>& job, JobQueueId);
  void PostAndWait(std::unique_ptr<QueueJob>& job, JobQueueId);  // taken only when posted
  void WaitDrained(JobQueueId);
  void Pause(JobQueueId);
  void Resume(JobQueueId);
  void StartAndSignal(JobQueueId);
  void RemoveJobs(JobQueueId, const void* key, bool all);
  void RunMatchingNow(JobQueueId, const void* key);
  void MoveMatching(JobQueueId from, JobQueueId to, const void* key);
};

}  // namespace roz
