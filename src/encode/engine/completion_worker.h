#pragma once

#include <functional>
#include <memory>

#include "core/os/os_event.h"
#include "core/os/os_mutex.h"
#include "core/os/os_thread.h"
#include "core/root_object.h"

namespace roz {

// Waits, on a thread of its own, for submitted work in its order, and tells its owner of each piece
// that is done. Whoever owns it stops it before anything that the two functions use goes away.
class CompletionWorker {
 public:
  using Wait = std::function<bool(u32 value)>;  // false: nobody can tell, forget this one
  using IsDone = std::function<bool(u64 tag)>;  // without waiting
  using Notify = std::function<void(u64 tag)>;  // may stop and delete the worker

  CompletionWorker() = default;
  ~CompletionWorker() { Stop(); }

  Result Start(Wait wait, Notify notify, IsDone isDone = {});
  bool IsRunning() const { return thread_.IsRunning(); }
  void Stop();  // drops what still waits

  // Begins no further call of `notify` until GoOn or the end. Whoever waits for the GPU to end a
  // session comes here first: it may hold a lock of the application's that the call would need.
  void HoldCalls() { mayCall_.Reset(); }
  void GoOn() { mayCall_.Set(); }

  // `value` is for the wait, `tag` for the owner. Does nothing when the worker does not run.
  Result Push(u32 value, u64 tag);
  // The same where the host has nothing to wait for: the worker asks again and again.
  Result PushUnsignalled(u64 tag);
  u64 GetLastCompleted() const;  // tag; 0: none yet

 private:
  struct Entry {
    u32 value = 0;
    u64 tag = 0;
    bool isSignalled = true;
  };

  Result Add(const Entry& entry);
  void Run();
  bool WaitFor(const Entry& entry);  // false: nobody needs to hear of it
  bool Take(Entry* entry);
  bool Grow();

  Wait wait_;
  IsDone isDone_;
  Notify notify_;
  OsThread thread_;
  OsEvent wake_{false};  // there may be entries
  OsEvent mayCall_{true};

  mutable OsMutex mutex_;  // for all below
  std::unique_ptr<Entry[]> ring_;
  u32 capacity_ = 0, first_ = 0, count_ = 0;
  u64 lastCompleted_ = 0;
};

}  // namespace roz
