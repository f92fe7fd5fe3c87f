#include "core/adapter/engine_power_control.h"

#include "core/device/engine_kind.h"
#include "core/first_form.h"
#include "core/root_object.h"
#include "diagnostics/shared_page_registry.h"

namespace roz {

EnginePowerControl::EnginePowerControl() = default;

EnginePowerControl::~EnginePowerControl() = default;

Result EnginePowerControl::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result EnginePowerControl::GetClocks(VideoDevice*, EngineClocks* out) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result EnginePowerControl::QueryPowerInfo(VideoDevice*, u32 mode, u32 out[10]) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result EnginePowerControl::RequestState(VideoDevice*, u32 state, u32 delaySeconds, bool immediate) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 EnginePowerControl::GetState() const {
  ROZ_FIRST_FORM();
  return {};
}

bool EnginePowerControl::IsEngineActive(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

void EnginePowerControl::CancelPending() { ROZ_FIRST_FORM(); }

void EnginePowerControl::WaitAsyncDone(VideoDevice*) { ROZ_FIRST_FORM(); }

Result EnginePowerControl::RequestEnginePower(VideoDevice*, u32 engine, u32 memory, u32 third,
                                              u32 fourth, u32 client, EngineKind,
                                              u32* suggestedEngine, u32* suggestedMemory) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result EnginePowerControl::RequestEnginePowerNoWait(VideoDevice*, u32 engine, u32 memory, u32 third,
                                                    u32 pixels, u32 client, EngineKind,
                                                    bool notify) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result EnginePowerControl::ReleaseEnginePower(VideoDevice*, u32 engineFloor, u32 unitFloor,
                                              u32 videoCeiling, u32 decodeCeiling, u32 client,
                                              EngineKind) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void EnginePowerControl::UpdateStateBlock(VideoDevice*, const u32 block[133]) { ROZ_FIRST_FORM(); }

void EnginePowerControl::SetActiveOverride(u32 value) { ROZ_FIRST_FORM(); }

bool EnginePowerControl::IsQueueModeEnabled(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
