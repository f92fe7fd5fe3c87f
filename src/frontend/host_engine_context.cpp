#include "frontend/host_engine_context.h"

#include <bit>
#include <iterator>

#include "capability/manager/cap_event_front_end.h"
#include "core/device/device_shell.h"
#include "core/device/engine_use_ids.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/allocation_handles.h"
#include "frontend/engine_clocks.h"

namespace roz {
namespace {

constexpr u32 kContextFlag = 0x80;  // in every creation and registration

constexpr u32 kEscapeOpenUse = 0x03004D03, kEscapeCloseUse = 0x03004E03;

u32 ToTagFlags(u32 tag) { return (tag & 0x1F) << 1; }

}  // namespace

HostEngineContext::HostEngineContext(EngineKind engineKind, VideoDevice& device)
    : DeviceContext(engineKind), device_(device) {}

// --- Opening and closing

Result HostEngineContext::Begin(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference) {
  if (kind == kEngineMain) return kResultOk;
  const bool isFirst = nesting == 0;
  Result result = isFirst && HasOwnContext() ? Open(priority, sizeA, sizeB) : Result(kResultOk);
  if (result == kResultOk && CountsUses()) {
    result = AnnounceUse(id, GetFlags(priority), hostReference);
  }
  if (result != kResultOk && isFirst) Close();
  return result;
}

Result HostEngineContext::Open(u32 priority, u32 sizeA, u32 sizeB) {
  if (hostContext_ != 0) ROZ_LOG(kLogDeviceContext);
  const Result result = TakePowerTag();
  if (result != kResultOk) return result;
  const u32 flags = GetFlags(priority) | ToTagFlags(powerTag_);
  return CreateHostContext(flags, sizeA, sizeB) ? RequestStartClocks() : Result(kResultFailed);
}

void HostEngineContext::Close() {
  ReleasePowerTag();
  if (hostContext_ == 0) return;
  DestroyHostContext();
  hostContext_ = 0;
  ClearSpace();
}

void HostEngineContext::End(u32 id, u32 hostReference) {
  ResetSpace();
  Release();
  if (kind == kEngineMain) return;
  if (nesting == 0 && hostContext_ == 0 && HasOwnContext()) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }
  if (CountsUses() && WithdrawUse(id, hostReference) != kResultOk) ROZ_LOG(kLogDeviceContext);
  if (nesting == 0) Close();
}

u32 HostEngineContext::GetFlags(u32 priority) const {
  if (!IsKexKind(kind) || !HasOwnContext()) return kContextFlag;
  u32 flags = kContextFlag | (priority & 0x1F) << 1;
  if (kind == kEngineKexDisplay || kind == kEngineKex11) flags += 1;
  if (kind == kEngineKexDual) flags += 0x100;
  if (kind == kEngineKex10) flags += 0x40;
  return flags;
}

// --- Clocks

// By its tag the capability manager knows an engine that the kernel driver powers by context.
Result HostEngineContext::TakePowerTag() {
  if (IsKexKind(kind) || IsHostKind(kind) || !device_.DriverManagesPower() ||
      device_.GetSettingValue(kSetting_Cm_EnableContextBasedPowerManagement) != 0) {
    return kResultOk;
  }
  u32 tag = 0;
  Result result = device_.RequestContextClocks(0, 0, &tag);
  if (result == kResultOk && tag != 0) result = device_.shell->capEvents->AddClockClient(tag);
  if (result == kResultOk) {
    powerTag_ = tag;
  } else {
    ROZ_LOG(kLogDeviceContext);
  }
  return result;
}

void HostEngineContext::ReleasePowerTag() {
  if (powerTag_ == 0) return;
  device_.shell->capEvents->RemoveClockClient(powerTag_);
  powerTag_ = 0;
}

Result HostEngineContext::RequestStartClocks() {
  if (IsHostKind(kind)) return kResultOk;
  return IsKexKind(kind) ? RaiseEncoderClocks(device_, kind) : RequestEngineClocks(device_, kind);
}

// --- Uses: by an id that the host knows, or by one of the kernel driver

bool HostEngineContext::CountsUses() const {
  const bool isPlain = IsHostKind(kind) || kind == kEngineMjpeg || kind == kEngineMjpegNew ||
                       (kind == kEngineRegisterJobs && HasOwnContext());
  return !isPlain;
}

bool HostEngineContext::HasIds() const {
  return device_.engineUseIds != nullptr && device_.engineUseIds->IsKindSupported(kind);
}

Result HostEngineContext::AnnounceUse(u32* id, u32 flags, u32* hostReference) {
  u32 found = 0, reference = 0;
  if (HasIds()) {
    found = device_.engineUseIds->FindFree(kind);
    if (found == 0 || !RegisterUse(found, flags, &reference)) {
      ROZ_LOG(kLogDeviceContext);
      return kResultFailed;
    }
    device_.engineUseIds->SetState(found, true, kind);
    if (hostReference != nullptr) *hostReference = reference;
  } else {
    u32 answer[16] = {sizeof(answer)};
    if (Escape(kEscapeOpenUse, 0, nullptr, sizeof(answer), answer) != 0) {
      ROZ_LOG(kLogDeviceContext);
      return kResultFailed;
    }
    found = answer[1];
  }
  if (id != nullptr) *id = found;
  return kResultOk;
}

Result HostEngineContext::WithdrawUse(u32 id, u32 hostReference) {
  if (HasIds()) {
    ReleaseUse(hostReference);
    device_.engineUseIds->SetState(id, false, kind);
    return kResultOk;
  }
  if (!IsContextIntact()) return kResultOk;  // the host has closed everything with it
  const u32 in[16] = {sizeof(in), id};
  return Escape(kEscapeCloseUse, sizeof(in), in, 0, nullptr) == 0 ? kResultOk : kResultFailed;
}

// --- Command space and entries

void HostEngineContext::ClearSpace() {
  bufferStart = nullptr;
  cpuPointer = nullptr;
  writeIndex = 0;
  committedWords = 0;
  capacityWords = 0;
}

void HostEngineContext::FlushEntries() {
  if (!device_.UsesVcopClocks()) return;
  const ScopedLock lock(stateMutex);
  if (pendingMask == 0) return;
  u32 values[std::size(entries)];
  u32 count = 0;
  for (u32 rest = pendingMask; rest != 0; rest &= rest - 1) {
    values[count++] = entries[std::countr_zero(rest)];
  }
  if (SendEntries(values, pendingMask)) {
    pendingMask = 0;
  } else {
    ROZ_LOG(kLogDeviceContext);
  }
}

// --- Operations of the kernel driver on the engine

Result HostEngineContext::RunOperation(const EngineOperation& in, u32 hostReference) {
  u32 answer[16] = {};
  const u32 status = SendOperation(in, HasIds() ? &hostReference : nullptr, answer);
  return status == 0 ? kResultOk : kResultFailed;
}

Result HostEngineContext::ReportEngineWorkload(u32 a, u32 b, u32 hostReference) {
  return RunOperation({.words = {b, a}, .code = EngineOperation::kReport}, hostReference);
}

Result HostEngineContext::ClearEngineWorkload(u32 a, u32 hostReference) {
  return RunOperation({.words = {a}, .code = EngineOperation::kClear}, hostReference);
}

Result HostEngineContext::QueryEngineInfo(u32* a, u32* b) {
  const EngineOperation in = {.words = {0, 0, GetEngineType()}, .code = EngineOperation::kQuery};
  u32 answer[16] = {};
  if (SendOperation(in, nullptr, answer) != 0) return kResultFailed;
  *a = answer[1];
  *b = answer[0];
  return kResultOk;
}

u32 GetFirstAllocation(const AllocationHandles* handles) {
  return handles != nullptr && handles->GetHandleCount() != 0 ? handles->GetHandle(0) : 0;
}

}  // namespace roz
