#pragma once

#include <atomic>
#include <memory>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/root_object.h"

namespace roz {

class EngineStateSetter;
struct EnginePowerRequest;

enum ClockCounterMode : u32 { kClockCountersStart, kClockCountersStop, kClockCountersRead };

struct EngineClocks {
  u32 engineMHz = 0, engineCount = 0, memoryMHz = 0;
};

// Speaks for the devices of a shell to the power management of the kernel driver: which state the
// engines shall be in (an EngineState), which clocks they need, and whether they may run at full
// power. Clocks are in 10 kHz unless they say MHz.
class EnginePowerControl : public RootObject {
 public:
  EnginePowerControl();
  ~EnginePowerControl() override;

  std::unique_ptr<SharedPageRegistry> sharedPages;

  Result Initialize(VideoDevice*);  // with each device; the first decides
  void FinishDevice(VideoDevice*);  // first of all when a device goes away

  // States. A lower state may wait some seconds; anything else ends the waiting.
  Result RequestState(VideoDevice*, u32 state, u32 delaySeconds, bool immediate);
  u32 GetState() const;
  void CancelPending();
  void WaitAsyncDone(VideoDevice*);

  // Clocks of an engine. client: 0 or 1. kResultRetryWithClocks: ask again with the suggestion.
  Result RequestEnginePower(VideoDevice*, u32 engine, u32 memory, u32 third, u32 fourth, u32 client,
                            EngineKind, u32* suggestedEngine = nullptr,
                            u32* suggestedMemory = nullptr);
  Result RequestEnginePowerNoWait(VideoDevice*, u32 engine, u32 memory, u32 third, u32 pixels,
                                  u32 client, EngineKind, bool notify);
  Result ReleaseEnginePower(VideoDevice*, u32 engineFloor, u32 unitFloor, u32 videoCeiling,
                            u32 decodeCeiling, u32 client, EngineKind);

  Result GetClocks(VideoDevice*, EngineClocks* out);
  // Clock counters; only reading answers anything.
  Result QueryPowerInfo(VideoDevice*, u32 mode, u32 out[10]);

  // Whether the engines run at full power, by what the host last told.
  bool IsEngineActive(VideoDevice*);
  void UpdateStateBlock(VideoDevice*, const u32 block[133]);
  void SetActiveOverride(u32 value);  // 1 and 2: not active, 3: active, others: the state block

  bool IsQueueModeEnabled(VideoDevice*);

 private:
  Result SendRequest(VideoDevice&, EngineKind, const EnginePowerRequest&, u32* suggestedEngine,
                     u32* suggestedMemory);

  OsMutex startMutex_;  // devices may be made at the same time
  std::unique_ptr<EngineStateSetter> monitor_;
  std::atomic<bool> isActiveByBlock_ = true;
  std::atomic<u32> activeOverride_ = 0;
};

}  // namespace roz
