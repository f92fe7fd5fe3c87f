#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/os.h"

namespace roz::os {

struct Timer {
  TimerCallback callback;
  void* context;
  u64 dueAt;  // in GetTickMs time
  u32 periodMs;
  bool armed = true;
  bool deleted = false;
};

namespace {

// The system's timer thread. It runs from the first timer until the library is unloaded or the
// program ends. Programs may give their timers back after that.
class TimerQueue {
 public:
  void Stop() {
    {
      const std::lock_guard lock(mutex_);
      stop_ = true;
      changed_.notify_all();
    }
    if (thread_.joinable()) thread_.join();
  }

  Timer* Add(TimerCallback callback, void* context, u32 dueMs, u32 periodMs) {
    const std::lock_guard lock(mutex_);
    timers_.push_back(
        std::make_unique<Timer>(Timer{callback, context, GetTickMs() + dueMs, periodMs}));
    if (!thread_.joinable() && !stop_) thread_ = std::thread([this] { Run(); });
    changed_.notify_all();
    return timers_.back().get();
  }

  void Change(Timer* timer, u32 dueMs, u32 periodMs) {
    const std::lock_guard lock(mutex_);
    timer->dueAt = GetTickMs() + dueMs;
    timer->periodMs = periodMs;
    timer->armed = true;
    changed_.notify_all();
  }

  void Delete(Timer* timer, bool wait) {
    std::unique_lock lock(mutex_);
    if (running_ != timer) {
      Erase(timer);
      return;
    }
    timer->deleted = true;  // its thread erases it
    if (wait && std::this_thread::get_id() != thread_.get_id()) {
      changed_.wait(lock, [&] { return running_ != timer; });
    }
  }

 private:
  void Erase(Timer* timer) {
    std::erase_if(timers_, [&](const auto& other) { return other.get() == timer; });
  }

  Timer* FindNext() {
    Timer* next = nullptr;
    for (const auto& timer : timers_) {
      if (timer->armed && (next == nullptr || timer->dueAt < next->dueAt)) next = timer.get();
    }
    return next;
  }

  void Run() {
    std::unique_lock lock(mutex_);
    while (!stop_) {
      Timer* const next = FindNext();
      const u64 now = GetTickMs();
      if (next == nullptr) {
        changed_.wait(lock);
      } else if (next->dueAt > now) {
        changed_.wait_for(lock, std::chrono::milliseconds(next->dueAt - now));
      } else {
        RunCallback(next, lock);
      }
    }
  }

  void RunCallback(Timer* timer, std::unique_lock<std::mutex>& lock) {
    timer->armed = timer->periodMs != 0;
    timer->dueAt += timer->periodMs;
    running_ = timer;
    lock.unlock();
    timer->callback(timer->context);
    lock.lock();
    running_ = nullptr;
    if (timer->deleted) Erase(timer);
    changed_.notify_all();
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::vector<std::unique_ptr<Timer>> timers_;
  Timer* running_ = nullptr;
  bool stop_ = false;
  std::thread thread_;
};

TimerQueue& GetTimerQueue() {
  static TimerQueue& queue = *new TimerQueue;
  return queue;
}

struct Unloading {
  ~Unloading() { GetTimerQueue().Stop(); }
} unloading;

}  // namespace

Timer* CreateTimer(TimerCallback callback, void* context, u32 dueMs, u32 periodMs) {
  return GetTimerQueue().Add(callback, context, dueMs, periodMs);
}

bool ChangeTimer(Timer* timer, u32 dueMs, u32 periodMs) {
  GetTimerQueue().Change(timer, dueMs, periodMs);
  return true;
}

void DeleteTimer(Timer* timer, bool wait) { GetTimerQueue().Delete(timer, wait); }

}  // namespace roz::os
