#pragma once

#include <atomic>

#include "core/forward.h"
#include "core/os/fair_mutex.h"
#include "core/os/os_mutex.h"

namespace roz {

// A call of the application's to a device of Direct3D 11. Applications call from any thread, and
// nearly all that a call touches is the device's: command space, caches, lists. So the calls take
// turns, in the order in which they came, each from its first line to its last: the function tables
// see to it. What the host calls from inside a call belongs to that.
class DeviceTurn {
 public:
  explicit DeviceTurn(VideoDevice* orNull);
  ~DeviceTurn();
  DeviceTurn(const DeviceTurn&) = delete;

  // Destroys a resource of the application's at once or, if another thread is at work on the
  // device, as soon as that is done. Never waits.
  static void DestroyResource(VideoDevice*, VideoResource*);

  // Before the device goes: returns when no other thread's call is left. Whoever waits in one gives
  // up. This thread's own calls, if they are in a break, find that there is no device any more.
  // False: this thread is in the middle of one, which still needs the device.
  static bool EndAll(VideoDevice*);

  // Whether the host makes this thread's call from inside another one, which is in the middle of
  // its work: others must not have their turns now.
  static bool IsInner();

 private:
  friend class TurnBreak;

  static void DestroyWaitingIfFree(VideoDevice*);
  void Begin();

  VideoDevice* device_;      // null: nothing to take, or none any more
  DeviceTurn* const outer_;  // the turn around this one, on this thread
};

// Lets other threads have their turns while this one waits for something, which they may have to
// do. Afterwards resources of the application's may be gone, and so may encoders and decoders: only
// for calls that use none, or that hold what they use. Does nothing outside a turn.
class TurnBreak {
 public:
  TurnBreak();
  ~TurnBreak();
  TurnBreak(const TurnBreak&) = delete;

 private:
  void Resume(DeviceTurn*);

  DeviceTurn* const outer_;  // it and those around it have a break already
  ScopedDeviceGuard* const guards_;
};

// A lock of a mutex under which somebody may take a break. The others wait for it in breaks, too,
// and give up when the device goes: whoever has the mutex may be waiting for their calls to end.
class LockAcrossBreaks {
 public:
  LockAcrossBreaks(OsMutex&, VideoDevice* const& nullOnceGone);
  ~LockAcrossBreaks() {
    if (isLocked_) mutex_.Unlock();
  }
  LockAcrossBreaks(const LockAcrossBreaks&) = delete;

  bool IsLocked() const { return isLocked_; }

 private:
  OsMutex& mutex_;
  bool isLocked_ = false;
};

// The device's part.
struct DeviceTurns {
  FairMutex mutex;
  std::atomic<VideoResource*> destroyed = nullptr;  // a list of those that wait for a free device
  std::atomic<u32> callCount = 0;                   // that haven't returned, also during breaks
  std::atomic<bool> areOver = false;                // the device goes: wait for nothing any more
};

}  // namespace roz
