#pragma once

#include <memory>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct EngineClocks {
  u32 engineMHz = 0, engineCount = 0, memoryMHz = 0;
};

// States: 0x10001, 0x10002, 0x18003, 0x18004; clocks in 10 kHz.
class EnginePowerControl : public RootObject {
 public:
  EnginePowerControl();
  ~EnginePowerControl() override;

  std::unique_ptr<SharedPageRegistry> sharedPages;
  Result Initialize(VideoDevice*);
  Result GetClocks(VideoDevice*, EngineClocks* out);
  Result QueryPowerInfo(VideoDevice*, u32 mode, u32 out[10]);
  Result RequestState(VideoDevice*, u32 state, u32 delaySeconds, bool immediate);
  u32 GetState() const;
  bool IsEngineActive(VideoDevice*);
  void CancelPending();
  void WaitAsyncDone(VideoDevice*);
  // kResultRetryWithClocks: ask again with the suggestion. client: 0 or 1
  Result RequestEnginePower(VideoDevice*, u32 engine, u32 memory, u32 third, u32 fourth, u32 client,
                            EngineKind, u32* suggestedEngine = nullptr,
                            u32* suggestedMemory = nullptr);
  Result RequestEnginePowerNoWait(VideoDevice*, u32 engine, u32 memory, u32 third, u32 pixels,
                                  u32 client, EngineKind, bool notify);
  Result ReleaseEnginePower(VideoDevice*, u32 engineFloor, u32 unitFloor, u32 videoCeiling,
                            u32 decodeCeiling, u32 client, EngineKind);
  void UpdateStateBlock(VideoDevice*, const u32 block[133]);
  void SetActiveOverride(u32 value);
  bool IsQueueModeEnabled(VideoDevice*);
};

}  // namespace roz
