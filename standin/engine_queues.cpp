/*
 * Lets engines run late, in simulated time. Commit gathers work for a context, Send moves it into
 * the context's queue, and Step runs the front of a queue once somebody waits for it or the queue
 * grows too long. Times are plain numbers: threads have a clock, contexts an end, allocations a
 * last use and a last write, and waiting just moves a clock forward. Methods that lock call each
 * other, so the mutex must allow the same thread in again; SendCommitted, Complete, RunThrough and
 * Step rely on their caller's lock.
 */
#include "standin/engine_queues.h"

#include <algorithm>
#include <utility>

#include "standin/complaints.h"

namespace roz {
namespace {

constexpr u32 kLongestQueue = 16;  // so many pieces an engine may be behind

// Guards the list of all queues in the process. LetAllGoOn holds it while work runs, so no queue
// can vanish meanwhile, and being recursive it lets that work come back here on the same thread.
std::recursive_mutex liveMutex;
std::vector<EngineQueues*> live;

}  // namespace

EngineQueues::EngineQueues(GpuMemory& memory, FakeGpu& gpu, Order order)
    : order(order), memory_(memory), gpu_(gpu) {
  const std::lock_guard lock(liveMutex);
  live.push_back(this);
}

EngineQueues::~EngineQueues() {
  const std::lock_guard lock(liveMutex);
  std::erase(live, this);
}

void EngineQueues::LetAllGoOn() {
  const std::lock_guard lock(liveMutex);
  for (EngineQueues* const queues : live) queues->GoOn();
}

bool EngineQueues::Item::Uses(u32 allocation) const {
  return std::ranges::find(uses, allocation, &MemoryUse::allocation) != uses.end();
}

// Two reads of the same allocation don't conflict; a write on either side does. The result 0 means
// no conflict, so 0 can't serve as an allocation's number.
u32 EngineQueues::Item::FindConflict(const Item& other) const {
  for (const MemoryUse& use : uses) {
    for (const MemoryUse& one : other.uses) {
      if (use.allocation == one.allocation && (use.isWritten || one.isWritten)) {
        return use.allocation;
      }
    }
  }
  return 0;
}

// --- What the library sends

void EngineQueues::OpenContext(u32 context) {
  const std::lock_guard lock(mutex_);
  queues_[context] = {};
}

void EngineQueues::CloseContext(u32 context) {
  const std::lock_guard lock(mutex_);
  const auto found = queues_.find(context);
  if (found == queues_.end()) return;
  // Send numbers the committed work first, so that running through lastNumber_ empties the queue
  // before it is erased.
  Send(context);
  RunThrough(context, lastNumber_);
  WaitUntil(ends_[context]);
  queues_.erase(found);
}

void EngineQueues::Push(u32 context, Item item) {
  const std::lock_guard lock(mutex_);
  const auto found = queues_.find(context);
  if (found == queues_.end()) {
    return Complain("a call names context " + std::to_string(context) + ", which is gone");
  }
  // Numbers rise across all contexts, which makes them the order of sending that IsBlockedBy and
  // CheckOrder compare. The sender's clock is kept because an engine can't start before that time.
  item.number = ++lastNumber_;
  item.sentAt = now_[std::this_thread::get_id()];
  found->second.push_back(std::move(item));
  // Step notes the contexts it visits, so the list is emptied after each success. When the front
  // can't go on, the queue simply grows past its limit, since the signal may still be sent.
  std::vector<u32> waiting;
  while (found->second.size() > kLongestQueue && Step(context, &waiting)) waiting.clear();
}

void EngineQueues::Commit(u32 context, u32 engineKind, std::span<const u32> words, u64 space,
                          std::span<const AddressPatch> patches, std::vector<MemoryUse> uses) {
  MovedWords moved = MoveAllocations(memory_, words, patches);
  memory_.KeepAt(space, &moved.memory);
  // The distance in words from the start of the space: words that begin 256 bytes behind it give
  // 64. They must lie in that space's memory, or the difference has no meaning.
  moved.wordsBefore = u32(words.data() - reinterpret_cast<const u32*>(memory_.At(space)));
  const std::lock_guard lock(mutex_);
  // The first commit since the last Send carries the engine's whole duration and the rest carry 0,
  // so three commits in one submission cost as much as one.
  const bool isFirst = begun_.insert(context).second;
  unsent_[context].push_back(
      {.uses = std::move(uses),
       .run = [=, this, moved = std::move(moved)] { gpu_.Run(engineKind, moved); },
       .duration = isFirst ? durations[engineKind] : 0});
}

void EngineQueues::Send(u32 context) {
  const std::lock_guard lock(mutex_);
  SendCommitted(context);
  // Only Send ends the submission. SendAll leaves begun_ alone, so commits that follow an early
  // wait don't cost the duration again.
  begun_.erase(context);
}

// The list is swapped for an empty one before anything is pushed, so no item is sent twice.
void EngineQueues::SendCommitted(u32 context) {
  for (Item& item : std::exchange(unsent_[context], {})) Push(context, std::move(item));
}

void EngineQueues::SendAll() {
  for (const auto& [context, queue] : queues_) SendCommitted(context);
}

void EngineQueues::AddCopy(u32 context, std::vector<MemoryUse> uses, std::function<void()> copy) {
  GpuMemory::NamedMemory named;
  // The memory is noted now and made current around the copy, which may run much later.
  for (const MemoryUse& use : uses) memory_.Keep(use.allocation, &named);
  auto run = [this, named = std::move(named), copy = std::move(copy)] {
    memory_.SetRunning(&named);
    copy();
    memory_.SetRunning(nullptr);
  };
  // Commands committed earlier must stay in front of the copy.
  Send(context);
  Push(context, {.uses = std::move(uses), .run = std::move(run), .duration = copyDuration});
}

// Fences and values go behind what has been sent, not behind what is merely committed: call Send
// first where they are to cover that work.
void EngineQueues::SignalFence(u32 context, u32 fence) {
  Push(context, {.kind = Item::kSignalFence, .object = fence});
}

void EngineQueues::WaitFence(u32 context, u32 fence) {
  Push(context, {.kind = Item::kWaitFence, .object = fence});
}

void EngineQueues::DestroyFence(u32 fence) {
  const std::lock_guard lock(mutex_);
  for (const auto& [context, queue] : queues_) {
    if (std::ranges::none_of(queue, [=](const Item& item) {
          return item.kind == Item::kWaitFence && item.object == fence;
        })) {
      continue;
    }
    Complain("fence " + std::to_string(fence) + " goes while context " + std::to_string(context) +
             " waits for it");
  }
}

void EngineQueues::SignalValue(u32 context, u32 object, u32 value) {
  Push(context, {.kind = Item::kSignalValue, .object = object, .value = value});
}

// --- Who waits

void EngineQueues::WaitUntil(u64 time) {
  u64& now = now_[std::this_thread::get_id()];
  // A clock never goes back: at 500, waiting until 300 changes nothing.
  now = std::max(now, time);
}

bool EngineQueues::IsBusy(u32 allocation) {
  const std::lock_guard lock(mutex_);
  SendAll();
  // The answer is taken before Complete runs the work. The caller thus hears "busy" once and can
  // poll without hanging, and unlike Finish this leaves its clock alone.
  const bool isBusy = std::ranges::any_of(queues_, [=](const auto& entry) {
    return std::ranges::any_of(entry.second,
                               [=](const Item& item) { return item.Uses(allocation); });
  });
  Complete(allocation);
  return isBusy;
}

void EngineQueues::Finish(u32 allocation) {
  const std::lock_guard lock(mutex_);
  SendAll();
  Complete(allocation);
  // Read after Complete, because running the items is what moves lastUse.
  WaitUntil(memoryTimes_[allocation].lastUse);
}

void EngineQueues::Complete(u32 allocation) {
  for (const auto& [context, queue] : queues_) {
    const auto last = std::find_if(queue.rbegin(), queue.rend(),
                                   [=](const Item& item) { return item.Uses(allocation); });
    // Everything up to the last user of the allocation runs, as a queue can't skip items. The
    // number is passed by value because the item itself is popped on the way.
    if (last != queue.rend()) RunThrough(context, last->number);
  }
}

void EngineQueues::Forget(u32 allocation) {
  const std::lock_guard lock(mutex_);
  // An allocation that gets this number later starts without old times. Sent work may still use
  // the old one; only unsent commands bring a complaint.
  memoryTimes_.erase(allocation);
  for (const auto& [context, queue] : unsent_) {
    if (std::ranges::none_of(queue, [=](const Item& item) { return item.Uses(allocation); })) {
      continue;
    }
    Complain("allocation " + std::to_string(allocation) + " goes before context " +
             std::to_string(context) + " has sent its commands");
  }
}

void EngineQueues::FinishAll() {
  const std::lock_guard lock(mutex_);
  WaitUntil(GetEnd());
}

u64 EngineQueues::GetLastNumber() {
  const std::lock_guard lock(mutex_);
  // Committed work gets its numbers here, so that GoOnThrough with the result covers it too.
  SendAll();
  return lastNumber_;
}

void EngineQueues::GoOnThrough(u64 number) {
  const std::lock_guard lock(mutex_);
  for (const auto& [context, queue] : queues_) RunThrough(context, number);
}

u64 EngineQueues::GetEnd() {
  const std::lock_guard lock(mutex_);
  GoOnThrough(GetLastNumber());
  u64 last = 0;
  for (const auto& [context, end] : ends_) last = std::max(last, end);
  return last;
}

void EngineQueues::WaitValue(u32 object, u32 value) {
  const std::lock_guard lock(mutex_);
  SendAll();
  std::map<u32, u64>& values = values_[object];
  for (const auto& [context, queue] : queues_) {
    // A higher value also satisfies the wait, so the search ends as soon as one is known. Each
    // context runs no further than its first signal that is high enough.
    if (value == 0 || values.lower_bound(value) != values.end()) break;
    const auto signal = std::ranges::find_if(queue, [=](const Item& item) {
      return item.kind == Item::kSignalValue && item.object == object && item.value >= value;
    });
    if (signal != queue.end()) RunThrough(context, signal->number);
  }
  const auto reached = values.lower_bound(value);
  if (reached != values.end()) {
    WaitUntil(reached->second);
    // Lower values go, but the one reached stays for other waits: with 3 at time 100 and 5 at 200,
    // a wait for 4 moves the clock to 200 and drops 3.
    values.erase(values.begin(), reached);
  } else if (value != 0) {
    Complain("somebody waits for ever: nobody signals value " + std::to_string(value));
  }
}

void EngineQueues::GoOn() {
  const std::lock_guard lock(mutex_);
  for (const auto& [context, queue] : queues_) {
    std::vector<u32> waiting;
    while (!queue.empty() && Step(context, &waiting)) waiting.clear();
  }
}

// --- Running

void EngineQueues::RunThrough(u32 context, u64 number) {
  const Queue& queue = queues_[context];
  while (!queue.empty() && queue.front().number <= number) {
    std::vector<u32> waiting;
    // Success may mean that another context moved, so the loop looks at its own front again.
    if (Step(context, &waiting)) continue;
    std::string names;
    for (const u32 one : waiting) names += " " + std::to_string(one);
    Complain("engines wait for each other for ever, in contexts" + names);
    // Step fails here only on a fence that nobody can signal. A made-up signal at time 0 lets the
    // wait pass, so the loop ends after the complaint.
    signals_[queue.front().object].push_back(0);
  }
}

bool EngineQueues::IsBlockedBy(const Item& blocked, const Item& other) const {
  // A fence wait is held up by any queued signal of that fence, whatever its number; work is held
  // up by conflicting items that were sent earlier.
  if (blocked.kind == Item::kWaitFence) {
    return other.kind == Item::kSignalFence && other.object == blocked.object;
  }
  return other.number < blocked.number && blocked.FindConflict(other) != 0;
}

// Hosts that order nothing themselves would let the GPU mix up what two engines do.
void EngineQueues::CheckOrder(u32 context, const Item& item) const {
  for (const auto& [otherContext, queue] : queues_) {
    if (otherContext == context) continue;
    for (const Item& other : queue) {
      const u32 allocation = other.number < item.number ? item.FindConflict(other) : 0;
      if (allocation == 0) continue;
      return Complain("context " + std::to_string(context) + " uses allocation " +
                      std::to_string(allocation) + " before context " +
                      std::to_string(otherContext) + " is done with it");
    }
  }
}

void EngineQueues::PassTime(u32 context, const Item& item) {
  u64& end = ends_[context];
  for (const MemoryUse& use : item.uses) {
    const MemoryTimes& times = memoryTimes_[use.allocation];
    // Readers wait for the last write, writers for any use: with a write until 30 and a read until
    // 50, a reader may start at 30 and a writer at 50.
    const u64 isFree = use.isWritten ? times.lastUse : times.lastWrite;
    // A context's own work can't cause this, as its end is never earlier than the times it left.
    // Another engine's can, unless a fence has already raised the end.
    if (order == Order::ByFencesOnly && isFree > end) {
      Complain("context " + std::to_string(context) + " uses allocation " +
               std::to_string(use.allocation) + " while another engine works on it");
    }
    end = std::max(end, isFree);
  }
  end += item.duration;
  // A second loop, because the end is known only after all uses have been seen: an end of 40,
  // memory free at 50 and a duration of 10 give 60 for every allocation.
  for (const MemoryUse& use : item.uses) {
    MemoryTimes& times = memoryTimes_[use.allocation];
    times.lastUse = std::max(times.lastUse, end);
    if (use.isWritten) times.lastWrite = times.lastUse;
  }
}

bool EngineQueues::StepOthers(const Item& blocked, std::vector<u32>* waiting) {
  for (const auto& [context, queue] : queues_) {
    const bool helps =
        std::ranges::any_of(queue, [&](const Item& item) { return IsBlockedBy(blocked, item); });
    // One step of one other context is enough; the caller tries the blocked item again.
    if (helps && Step(context, waiting)) return true;
  }
  return false;
}

bool EngineQueues::Step(u32 context, std::vector<u32>* waiting) {
  // The list holds the contexts tried so far. Coming back to one means a circle: A waits for B's
  // signal, which stands behind B's wait for A.
  if (std::ranges::find(*waiting, context) != waiting->end()) return false;
  waiting->push_back(context);
  Queue& queue = queues_[context];
  const Item& first = queue.front();
  u64& end = ends_[context];
  end = std::max(end, first.sentAt);
  if (first.kind == Item::kWaitFence) {
    std::deque<u64>& signals = signals_[first.object];
    // True here means that another context moved while this wait is still in front.
    if (signals.empty()) return StepOthers(first, waiting);
    // Each wait uses up one signal, the oldest, and can't end before it was given.
    end = std::max(end, signals.front());
    signals.pop_front();
  } else if (first.kind == Item::kSignalFence) {
    signals_[first.object].push_back(end);
  } else if (first.kind == Item::kSignalValue) {
    values_[first.object][first.value] = end;
  } else {
    // Conflicting earlier work goes first, one step per call. If none of it can move, this item
    // runs anyway.
    if (order == Order::ByAllocations && StepOthers(first, waiting)) return true;
    // The order is checked while the other queues still hold their older items, and before
    // PassTime raises the end.
    if (order == Order::ByFencesOnly) CheckOrder(context, first);
    PassTime(context, first);
    first.run();
  }
  queue.pop_front();
  return true;
}

}  // namespace roz
