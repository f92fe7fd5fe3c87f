#pragma once

#include <atomic>

#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/root_object.h"
#include "platform/os.h"

namespace roz {

// Puts the engines into an EngineState: at once, after some seconds, or on the queue of engine
// power. One change can wait for its time, and one, the newest, on the queue.
class EngineStateSetter : public RootObject {
 public:
  ~EngineStateSetter() override;

  u32 GetState() const { return currentState_; }  // last applied; 0 at first
  u32 GetComingState();                           // when the queue has run

  // Without delay applies the state now. With delay, while another change waits, that one's time
  // starts anew, unless it is for the same state, and the higher one of the two states waits.
  Result ApplyState(VideoDevice*, u32 state, u32 delaySeconds);
  void CancelPending();

  virtual Result RunAsync(VideoDevice*, u32 state);
  void WaitAsyncDone(VideoDevice*);

  // Before a device goes away: applies what waits for it. Nothing refers to it after that.
  void FinishDevice(VideoDevice*);

  // Six values that the driver keeps for a state; bit i of the mask says whether value i is valid.
  // A driver that manages the states itself tells none.
  virtual Result QueryStateInfo(VideoDevice*, u32 state, u32 values[6], u32* validMask);

 protected:
  virtual Result SetState(VideoDevice*, u32 state) = 0;  // under the mutex

  std::atomic<u32> currentState_ = 0;

 private:
  static void OnTimer(void* monitor);
  void ApplyPending();
  bool Postpone(VideoDevice*, u32 state, u32 delaySeconds);
  Result ApplyNow(VideoDevice*, u32 state);
  bool Change(VideoDevice*, u32 state);  // under the mutex; true: tell the front end
  void TellFrontEnd(VideoDevice*);
  void ApplyQueued();

  OsMutex mutex_;                         // the change that waits, and the applying of any
  VideoDevice* pendingTarget_ = nullptr;  // null: none waits
  u32 pendingState_ = 0;
  bool isTimerSpent_ = false;  // the last change that waited was applied or cancelled
  os::Timer* timer_ = nullptr;
  VideoDevice* queuedTarget_ = nullptr;  // null: nothing waits on the queue
  u32 queuedState_ = 0;

  OsMutex callbackMutex_;  // held while the timer's callback runs
  OsMutex asyncMutex_;     // one asynchronous request at a time
};

// The kernel driver sets the state when it is told to.
class EscapeEngineStateSetter : public EngineStateSetter {
 public:
  Result QueryStateInfo(VideoDevice*, u32 state, u32 values[6], u32* validMask) override;

 protected:
  Result SetState(VideoDevice*, u32 state) override;
};

// The kernel driver manages the state itself.
class PassiveEngineStateSetter : public EngineStateSetter {
 public:
  Result RunAsync(VideoDevice*, u32 state) override { return kResultOk; }

 protected:
  Result SetState(VideoDevice*, u32 state) override { return kResultOk; }
};

}  // namespace roz
