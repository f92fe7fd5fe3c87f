#pragma once

#include <atomic>
#include <chrono>

#include "platform/types.h"

namespace roz {

// How the library uses the command space of one engine's context.
struct SpaceUse {
  bool isHeld = false, hasWork = false;
};

// What the library asks of its host. The numbers don't depend on the machine's speed.
struct HostCost {
  // Returns of a command space with work in it. Passes commit theirs one behind the other; what
  // makes the host send it all off is that the space goes back.
  std::atomic<u32> submissions = 0;
  std::atomic<u32> words = 0;
  std::atomic<u32> emptyCalls = 0;    // commits without words, returns of space that nobody holds
  std::atomic<u32> hostCalls = 0;     // all of them
  std::atomic<u32> waitingLocks = 0;  // on memory that work of the same frame uses
  std::atomic<u32> pictureBytes = 0;  // that the host copied or filled, read ones and written ones

  // In each call, where a test wants other threads to come in between.
  void (*pause)() = nullptr;

  // Resources keep the number of the last frame that used them.
  std::atomic<u32> frame = 1;

  void Commit(SpaceUse* space, u32 wordCount) {
    if (wordCount == 0) ++emptyCalls;
    if (wordCount != 0) space->hasWork = true;
    words += wordCount;
  }
  void Return(SpaceUse* space) {
    if (!space->isHeld) ++emptyCalls;
    if (space->hasWork) ++submissions;
    *space = {};
  }
  void Lock(u32 lastFrame, bool mayWait) {
    if (mayWait && lastFrame == frame) ++waitingLocks;
  }
};

// How long this thread has been in the library: the clock stands while hosts answer.
class LibraryTime {
 public:
  f64 GetSeconds() const {
    return std::chrono::duration<f64>(Clock::now() - begin_ - (ofHosts - ofHostsBefore_)).count();
  }

 private:
  friend class CostOfCall;
  using Clock = std::chrono::steady_clock;
  static inline thread_local Clock::duration ofHosts = {};

  const Clock::time_point begin_ = Clock::now();
  const Clock::duration ofHostsBefore_ = ofHosts;
};

// One call of the library, as long as the host answers it. Calls inside of it belong to it.
class CostOfCall {
 public:
  explicit CostOfCall(HostCost& cost) {
    ++depth_;
    ++cost.hostCalls;
    if (cost.pause != nullptr) cost.pause();
  }
  ~CostOfCall() {
    if (--depth_ == 0) LibraryTime::ofHosts += LibraryTime::Clock::now() - begin_;
  }
  CostOfCall(const CostOfCall&) = delete;

  static bool IsUnderWay() { return depth_ != 0; }  // on this thread

 private:
  static inline thread_local u32 depth_ = 0;
  const LibraryTime::Clock::time_point begin_ = LibraryTime::Clock::now();
};

// Puts a counter before callbacks of the host that `GetHost` finds.
template <auto GetHost, auto kMember, typename Callbacks, typename Result, typename Device,
          typename... Arguments>
void CountCallsOf(Callbacks& callbacks, Result (*Callbacks::*)(Device, Arguments...)) {
  static Result (*answer)(Device, Arguments...);
  answer = callbacks.*kMember;
  if (answer == nullptr) return;
  callbacks.*kMember = [](Device device, Arguments... arguments) -> Result {
    const CostOfCall call(GetHost(device).cost);
    return answer(device, arguments...);
  };
}

template <auto GetHost, auto... kMembers, typename Callbacks>
void CountCalls(Callbacks& callbacks) {
  (CountCallsOf<GetHost, kMembers>(callbacks, kMembers), ...);
}

}  // namespace roz
