#include "core/device/device_context.h"

#include "core/device/engine_kind.h"
#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

DeviceContext::DeviceContext(EngineKind first) : kind(first) {}

void DeviceContext::Acquire() { ROZ_FIRST_FORM(); }

u32 DeviceContext::Release() {
  ROZ_FIRST_FORM();
  return {};
}

Result DeviceContext::IsAvailable() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DeviceContext::ReleasePowerTag() { ROZ_FIRST_FORM(); }

Result DeviceContext::Begin(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DeviceContext::End(u32 id, u32 hostReference) { ROZ_FIRST_FORM(); }

Result DeviceContext::Reopen(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 DeviceContext::GetFreeWords() {
  ROZ_FIRST_FORM();
  return {};
}

u32 DeviceContext::GetWritePosition() const {
  ROZ_FIRST_FORM();
  return {};
}

void DeviceContext::TagJobStart(std::span<const u32> tags) { ROZ_FIRST_FORM(); }

void DeviceContext::TagJobEnd(u32 record[18]) { ROZ_FIRST_FORM(); }

void DeviceContext::SetEntries(const u32 block[15]) { ROZ_FIRST_FORM(); }

void DeviceContext::SetFlagEntry(bool on) { ROZ_FIRST_FORM(); }

u32 DeviceContext::Escape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out) {
  ROZ_FIRST_FORM();
  return {};
}

void DeviceContext::WaitFirstFence(VideoResource*) { ROZ_FIRST_FORM(); }

void DeviceContext::SignalSecondFence(VideoResource*) { ROZ_FIRST_FORM(); }

void DeviceContext::WaitSecondFence(VideoResource*) { ROZ_FIRST_FORM(); }

void DeviceContext::SignalFirstFence(VideoResource*) { ROZ_FIRST_FORM(); }

Result DeviceContext::SignalSyncObject() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DeviceContext::WaitSyncObject(u32 value) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DeviceContext::GetFenceValue(u32* out) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DeviceContext::EmitStartMarkers(VideoDevice*) { ROZ_FIRST_FORM(); }

void DeviceContext::SetProtectedMode(bool on) { ROZ_FIRST_FORM(); }

bool DeviceContext::IsContextIntact() {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
