#pragma once

#include <deque>
#include <functional>
#include <map>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "core/device/engine_kind.h"
#include "platform/types.h"
#include "standin/gpu.h"

namespace roz {

// A piece of memory that work uses, by the host's number for it.
struct MemoryUse {
  u32 allocation = 0;
  bool isWritten = false;
};

// The engines of a GPU as its hosts see them. Each context has a queue that runs in order, but late
// and out of step with the others: work waits until somebody needs what it does, and then only
// what that depends on runs before it. While a thread sleeps, all of them go on.
//
// They have a clock of their own, which no real time moves: work takes as long as a test says and
// begins when its engine is free and all that it waits for is done, whenever it may run here.
//
// Fences are counting semaphores: a wait in a queue consumes one signal and stops the queue until
// there is one. Synchronisation objects hold the last value that a queue has signalled, at first 0.
class EngineQueues {
 public:
  // How else the host orders its queues: by the memory that submissions name, or not at all.
  enum class Order { ByAllocations, ByFencesOnly };
  EngineQueues(GpuMemory& memory, FakeGpu& gpu, Order order);
  ~EngineQueues();
  EngineQueues(const EngineQueues&) = delete;

  Order order;

  // How long submissions take, by the kind of their engine, and the host's own copies.
  u32 durations[kEngineCount] = {}, copyDuration = 0;

  // While nobody waits: all work has a number, and so far it goes on. When all of it ends.
  u64 GetLastNumber();
  void GoOnThrough(u64 number);
  u64 GetEnd();

  void OpenContext(u32 context);
  void CloseContext(u32 context);  // its work is done then

  // Commands that use these allocations; `space` is where they lie. They go to the GPU with Send,
  // or when somebody waits for them.
  void Commit(u32 context, u32 engineKind, std::span<const u32> words, u64 space,
              std::span<const AddressPatch>, std::vector<MemoryUse>);
  void Send(u32 context);
  // The host's own copies, on the context's engine.
  void AddCopy(u32 context, std::vector<MemoryUse>, std::function<void()> copy);
  void SignalFence(u32 context, u32 fence);
  void WaitFence(u32 context, u32 fence);
  void DestroyFence(u32 fence);  // no queue may wait for it then
  void SignalValue(u32 context, u32 object, u32 value);

  // Somebody waits for it: what he sends afterwards comes later.
  void Finish(u32 allocation);
  void FinishAll();
  void WaitValue(u32 object, u32 value);  // or a higher one

  bool IsBusy(u32 allocation);  // not any more when somebody asks again
  void Forget(u32 allocation);  // it goes: all commands that use it must have been sent
  static void LetAllGoOn();     // all engines of the process, as far as they can

 private:
  struct Item {
    enum Kind { kWork, kSignalFence, kWaitFence, kSignalValue } kind = kWork;
    u32 object = 0, value = 0;
    std::vector<MemoryUse> uses;
    std::function<void()> run;
    u64 number = 0;  // in the order in which they came
    u64 sentAt = 0;
    u32 duration = 0;

    bool Uses(u32 allocation) const;
    u32 FindConflict(const Item& other) const;  // an allocation, or 0
  };
  using Queue = std::deque<Item>;
  struct MemoryTimes {
    u64 lastWrite = 0, lastUse = 0;  // when they end
  };

  void Push(u32 context, Item);
  void SendCommitted(u32 context);
  void SendAll();
  void GoOn();
  void WaitUntil(u64 time);
  void Complete(u32 allocation);
  void RunThrough(u32 context, u64 number);
  // Runs the first item of the queue, or of one that it waits for. False: they wait in a circle,
  // for ever; after a complaint one of them just goes on.
  bool Step(u32 context, std::vector<u32>* waiting);
  bool StepOthers(const Item& blocked, std::vector<u32>* waiting);
  bool IsBlockedBy(const Item& blocked, const Item& other) const;
  void CheckOrder(u32 context, const Item&) const;
  void PassTime(u32 context, const Item&);

  GpuMemory& memory_;
  FakeGpu& gpu_;

  std::recursive_mutex mutex_;
  std::map<u32, Queue> queues_, unsent_;      // by context
  std::map<u32, std::deque<u64>> signals_;    // of fences, not consumed yet: when they came
  std::map<u32, std::map<u32, u64>> values_;  // of synchronisation objects, likewise
  u64 lastNumber_ = 0;

  std::set<u32> begun_;                 // contexts whose submission has had its time
  std::map<std::thread::id, u64> now_;  // threads wait, too
  std::map<u32, u64> ends_;             // of each context's work so far
  std::map<u32, MemoryTimes> memoryTimes_;
};

}  // namespace roz
