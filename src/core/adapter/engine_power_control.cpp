#include "core/adapter/engine_power_control.h"

#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "capability/platform/platform_info_provider.h"
#include "core/adapter/engine_state.h"
#include "core/adapter/engine_state_setter.h"
#include "core/adapter/kernel_query.h"
#include "core/adapter/platform_info.h"
#include "core/device/decode_buffer_options.h"
#include "core/device/device_shell.h"
#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "diagnostics/shared_page_registry.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"

namespace roz {
namespace {

constexpr u32 kQueryClocks = 0x00C00066;
constexpr u32 kCapabilityQueueMode = 9;

// The driver's numbers for the engines, by EngineKind. Later kinds have none.
constexpr u32 kPowerClients[] = {0, 3,  4, 8, 9,  10, 9,  8,  21, 24,
                                 9, 24, 3, 3, 28, 28, 28, 28, 28, 21};

// Places in EnginePowerRequest::contextWords.
enum ContextWord : u32 {
  kContextEngineClock = 1,
  kContextThirdClock = 3,
  kContextPixels = 7,
  kContextEngineClock2 = 9,
  kContextMemoryClock = 10,
  kContextFourthClock = 11,
  kContextVideoCeiling = 12,
  kContextDecodeCeiling = 13,
  kContextUnitFloor = 14
};

// Some chips take no requests, and neither does anybody while clocks are managed by device.
bool TakesRequests(const VideoDevice& device, EngineKind kind) {
  if (device.shell == nullptr || kind >= std::size(kPowerClients)) return false;
  if (device.GetSettingValue(kSetting_Cm_EnableContextBasedPowerManagement) == 0) return false;
  if (device.GetSettingValue(kSetting_EnableClkRqstSorel10Above) != 0) return true;
  return !device.shell->gpu->choosesOwnClocks;
}

EnginePowerRequest BuildRequest(EngineKind kind, u32 client, u32 engine, u32 memory) {
  EnginePowerRequest request = {
      .client = kPowerClients[kind], .operation = client + 1, .values = {engine, memory}};
  request.contextWords[kContextEngineClock] = engine;
  request.contextWords[kContextEngineClock2] = engine;
  request.contextWords[kContextMemoryClock] = memory;
  return request;
}

void TellContext(const VideoDevice& device, EngineKind kind, const EnginePowerRequest& request) {
  const CommandWriter* const engine = device.GetWriter(kind);
  if (engine == nullptr || engine->context == nullptr) return;
  engine->context->SetEntries(request.contextWords);
}

bool IsActive(const u32 block[133]) {
  if ((block[1] & 1) != 0) return (block[2] & 2) == 0;
  if ((block[1] & 8) != 0 && (block[72] & 1) != 0) return (block[73] & 0x200) != 0;
  return true;
}

// Lower states, which are not urgent.
bool MayWait(u32 current, u32 state) {
  switch (state) {
    case kEngineStateHeavy:
      return current == kEngineStateHighest;
    case kEngineStateLight:
      return current != kEngineStateLight;
    case kEngineStateMedium:
      return current == kEngineStateHeavy || current == kEngineStateHighest;
    default:
      return false;
  }
}

}  // namespace

EnginePowerControl::EnginePowerControl() = default;

EnginePowerControl::~EnginePowerControl() = default;

Result EnginePowerControl::Initialize(VideoDevice* device) {
  if (device == nullptr) return kResultFailed;
  const ScopedLock lock(startMutex_);
  // Changes that wait and levels that encoders hold belong to the devices that are there already.
  if (monitor_ != nullptr) return kResultOk;

  std::unique_ptr<EngineStateSetter> monitor;
  if (device->DriverManagesPower()) {
    monitor.reset(new (std::nothrow) PassiveEngineStateSetter);
  } else {
    monitor.reset(new (std::nothrow) EscapeEngineStateSetter);
  }
  sharedPages.reset(new (std::nothrow) SharedPageRegistry);
  if (monitor == nullptr || sharedPages == nullptr) return kResultFailed;
  monitor_ = std::move(monitor);
  return kResultOk;
}

void EnginePowerControl::FinishDevice(VideoDevice* device) {
  if (monitor_ == nullptr) return;
  monitor_->WaitAsyncDone(device);
  monitor_->FinishDevice(device);
}

// --- States

Result EnginePowerControl::RequestState(VideoDevice* device, u32 state, u32 delaySeconds,
                                        bool immediate) {
  if (device == nullptr || monitor_ == nullptr) return kResultOk;
  if (immediate) return monitor_->ApplyState(device, state, 0);
  if (delaySeconds != 0 && MayWait(monitor_->GetComingState(), state)) {
    return monitor_->ApplyState(device, state, delaySeconds);
  }

  CancelPending();
  if (device->decodeBufferOptions == nullptr) return kResultOk;
  const bool mayQueue = device->GetSettingValue(kSetting_EnableKdxPowerQueue) != 0 &&
                        device->GetSettingValue(kSetting_EnableROZQueues) != 0;
  return mayQueue && device->decodeBufferOptions->delayedCreate
             ? monitor_->RunAsync(device, state)
             : monitor_->ApplyState(device, state, 0);
}

u32 EnginePowerControl::GetState() const {
  return monitor_ != nullptr ? monitor_->GetState() : kEngineStateHeavy;
}

void EnginePowerControl::CancelPending() {
  if (monitor_ != nullptr) monitor_->CancelPending();
}

void EnginePowerControl::WaitAsyncDone(VideoDevice* device) {
  if (monitor_ != nullptr) monitor_->WaitAsyncDone(device);
}

// --- Clocks

Result EnginePowerControl::SendRequest(VideoDevice& device, EngineKind kind,
                                       const EnginePowerRequest& request, u32* suggestedEngine,
                                       u32* suggestedMemory) {
  constexpr u32 kAskAgain = 20;
  const bool wantsSuggestion = suggestedEngine != nullptr && suggestedMemory != nullptr;
  if (device.UsesVcopClocks()) {  // the context's entries bring the request to the driver
    if (!wantsSuggestion) return kResultOk;
    const ClockPair clocks = GetCachedClockPair(*device.shell);
    *suggestedEngine = clocks.engine;
    *suggestedMemory = clocks.memory;
    return kResultOk;
  }

  EnginePowerAnswer answer;
  if (!SendEnginePowerRequest(device, kind, request, &answer)) {
    ROZ_LOG(kLogPower);
    return kResultOk;  // all works at the clocks there are
  }
  if (answer.status == kAskAgain && wantsSuggestion) {
    *suggestedEngine = answer.suggestion[0];
    *suggestedMemory = answer.suggestion[1];
    return kResultRetryWithClocks;
  }
  return answer.status == 0 ? kResultOk : kResultFailed;
}

Result EnginePowerControl::RequestEnginePower(VideoDevice* device, u32 engine, u32 memory,
                                              u32 third, u32 fourth, u32 client, EngineKind kind,
                                              u32* suggestedEngine, u32* suggestedMemory) {
  if (client > 1) {
    ROZ_LOG(kLogPower);
    return kResultNotHandled;
  }
  if (!TakesRequests(*device, kind)) return kResultOk;
  EnginePowerRequest request = BuildRequest(kind, client, engine, memory);
  request.notify = 1;
  request.contextWords[kContextThirdClock] = third;
  request.contextWords[kContextFourthClock] = fourth;
  TellContext(*device, kind, request);
  return SendRequest(*device, kind, request, suggestedEngine, suggestedMemory);
}

Result EnginePowerControl::RequestEnginePowerNoWait(VideoDevice* device, u32 engine, u32 memory,
                                                    u32 third, u32 pixels, u32 client,
                                                    EngineKind kind, bool notify) {
  if (client > 1) {
    ROZ_LOG(kLogPower);
    return kResultNotHandled;
  }
  if (!TakesRequests(*device, kind)) return kResultOk;
  EnginePowerRequest request = BuildRequest(kind, client, engine, memory);
  request.notify = notify;
  request.contextWords[kContextThirdClock] = third;
  request.contextWords[kContextPixels] = pixels;
  if (notify) TellContext(*device, kind, request);
  return SendRequest(*device, kind, request, nullptr, nullptr);
}

Result EnginePowerControl::ReleaseEnginePower(VideoDevice* device, u32 engineFloor, u32 unitFloor,
                                              u32 videoCeiling, u32 decodeCeiling, u32 client,
                                              EngineKind kind) {
  if (client > 1) {
    ROZ_LOG(kLogPower);
    return kResultNotHandled;
  }
  if (!TakesRequests(*device, kind)) return kResultOk;
  EnginePowerRequest request = BuildRequest(kind, client, engineFloor, 0);
  request.contextWords[kContextVideoCeiling] = videoCeiling;
  request.contextWords[kContextDecodeCeiling] = decodeCeiling;
  request.contextWords[kContextUnitFloor] = unitFloor;
  return SendRequest(*device, kind, request, nullptr, nullptr);
}

Result EnginePowerControl::GetClocks(VideoDevice* device, EngineClocks* out) {
  if (device == nullptr || out == nullptr) return kResultFailed;
  if (device->GetSettingValue(kSetting_Cm_EnableContextBasedPowerManagement) == 0) return kResultOk;
  if (device->UsesVcopClocks()) {
    const ClockPair clocks = GetCachedClockPair(*device->shell);
    *out = {clocks.engine / 100, device->shell->platform->adapter.computeUnitCount,
            clocks.memory / 100};
    return kResultOk;
  }
  u32 answer[9] = {};  // engine clock, number of engines, memory clock
  if (SendKernelQuery(*device, kQueryClocks, {}, answer) != 0) return kResultFailed;
  if (answer[2] == 0 || answer[4] == 0) return kResultFailed;
  *out = {answer[2] / 100, answer[3], answer[4] / 100};
  return kResultOk;
}

Result EnginePowerControl::QueryPowerInfo(VideoDevice* device, u32 mode, u32 out[10]) {
  constexpr u32 kFirstOperation = 3;
  constexpr u32 kMeasuredBytes = 56;  // with the status words before the counters
  if (device == nullptr || mode > 2) {
    ROZ_LOG(kLogPower);
    return kResultFailed;
  }
  if (mode == 0 && out != nullptr) ROZ_LOG(kLogPower);

  EnginePowerAnswer answer;
  const EnginePowerRequest request = {.operation = kFirstOperation + mode};
  if (!SendEnginePowerRequest(*device, kEngineMain, request, &answer, true) || answer.status != 0) {
    return kResultFailed;
  }
  if (mode != 0 && out != nullptr && answer.dataBytes >= kMeasuredBytes) {
    std::copy(std::begin(answer.data), std::end(answer.data), out);
  }
  return kResultOk;
}

// --- What the host tells

bool EnginePowerControl::IsEngineActive(VideoDevice* device) {
  if (device == nullptr) return true;
  const PlatformInfoProvider* const provider = device->platformInfoProvider.get();
  if (provider != nullptr && provider->IsHighCapClass()) {
    const u32 value = activeOverride_;
    if (value >= 1 && value <= 3) return value == 3;
  }
  return isActiveByBlock_;
}

void EnginePowerControl::UpdateStateBlock(VideoDevice* device, const u32 block[133]) {
  isActiveByBlock_ = IsActive(block);
  if (sharedPages == nullptr || device == nullptr || device->kexEncodeOptions == nullptr) return;
  if (device->kexEncodeOptions->disablePowerControl) return;
  for (const u32 heap : {1u, 0u}) {
    if (sharedPages->IsHeapInUse(device, heap)) sharedPages->Rebind(device, heap);
  }
}

void EnginePowerControl::SetActiveOverride(u32 value) { activeOverride_ = value; }

bool EnginePowerControl::IsQueueModeEnabled(VideoDevice* device) {
  if (device == nullptr || device->GetSettingValue(kSetting_Cm_KDXQMode) != 0) return false;
  const KernelCapability capability = QueryKernelCapability(*device, kCapabilityQueueMode);
  return capability.value == 1 && capability.extra == 1;
}

}  // namespace roz
