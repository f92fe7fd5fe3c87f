#pragma once

#include <functional>

#include "core/os/queue_job.h"
#include "platform/os.h"

namespace roz {

struct ThreadStartRecord {
  std::function<void()> work;
  void* key = nullptr;
};

// A job when it has a record, else a thread.
class OsThread : public QueueJob {
 public:
  explicit OsThread(ThreadStartRecord = {});
  ~OsThread() override;
  bool Start(std::function<void()> body);
  bool IsRunning() const;
  void RequestStop();
  bool IsStopRequested() const;  // the body asks
  bool WaitForExit(
      u32 milliseconds = os::kForever);  // requests the stop first; true when it has ended
  bool RunInline() override;
  bool RunAndWait() override;
  void Dispose() override;
  void* GetStartArgument() const override;
};

}  // namespace roz
