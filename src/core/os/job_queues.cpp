#include "core/os/job_queues.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result RozQueues::Initialize() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void RozQueues::Shutdown() { ROZ_FIRST_FORM(); }

bool RozQueues::Post(std::unique_ptr<QueueJob>& job, JobQueueId) {
  ROZ_FIRST_FORM();
  return {};
}

void RozQueues::PostAndWait(std::unique_ptr<QueueJob>& job, JobQueueId) { ROZ_FIRST_FORM(); }

void RozQueues::WaitDrained(JobQueueId) { ROZ_FIRST_FORM(); }

void RozQueues::Pause(JobQueueId) { ROZ_FIRST_FORM(); }

void RozQueues::Resume(JobQueueId) { ROZ_FIRST_FORM(); }

void RozQueues::StartAndSignal(JobQueueId) { ROZ_FIRST_FORM(); }

void RozQueues::RemoveJobs(JobQueueId, const void* key, bool all) { ROZ_FIRST_FORM(); }

void RozQueues::RunMatchingNow(JobQueueId, const void* key) { ROZ_FIRST_FORM(); }

void RozQueues::MoveMatching(JobQueueId from, JobQueueId to, const void* key) { ROZ_FIRST_FORM(); }

}  // namespace roz
