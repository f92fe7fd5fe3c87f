#include "frontend/engine_clocks.h"

#include <algorithm>

#include "core/adapter/engine_power_control.h"
#include "core/adapter/kernel_query.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/family/gpu.h"

namespace roz {
namespace {

// Clocks in 10 kHz that an encoder needs on the revisions that don't raise them by themselves.
constexpr u32 kEncoderEngineClock = 85'000, kEncoderMemoryClock = 100'000;
constexpr u32 kHevcEngineClock = 70'000, kHevcMemoryClock = 100'000;

bool IsHevcKind(EngineKind kind) {
  return kind == kEngineHevcEncode0 || kind == kEngineHevcEncode1;
}
bool NeedsRaisedClocks(const DeviceShell& shell) {
  return shell.gpu->needingEncoderClocks.Contains(shell.platform->adapter.revisionId);
}

}  // namespace

Result RaiseEncoderClocks(VideoDevice& device, EngineKind kind) {
  EnginePowerControl* const power = device.shell->enginePower.get();
  if (power == nullptr) {
    ROZ_LOG(kLogDeviceContext);
    return kResultOk;
  }
  if (!NeedsRaisedClocks(*device.shell)) return kResultOk;

  u32 values[6] = {};
  QueryEngineState(device, 0, values);
  u32 memory = values[0], engine = values[2];
  if (engine >= kEncoderEngineClock && memory >= kEncoderMemoryClock) return kResultOk;
  engine = std::max(engine, kEncoderEngineClock);
  memory = std::max(memory, kEncoderMemoryClock);

  u32 suggestedEngine = 0, suggestedMemory = 0;
  const Result result = power->RequestEnginePower(&device, engine, memory, 0, 0, 0, kind,
                                                  &suggestedEngine, &suggestedMemory);
  if (result != kResultRetryWithClocks) return result;
  return power->RequestEnginePower(&device, suggestedEngine, suggestedMemory, 0, 0, 0, kind);
}

Result RequestEngineClocks(VideoDevice& device, EngineKind kind) {
  const Gpu& gpu = *device.shell->gpu;
  EnginePowerControl* const power = device.shell->enginePower.get();
  if (!gpu.hasPowerContexts) return kResultOk;
  if (power == nullptr) {
    ROZ_LOG(kLogDeviceContext);
    return kResultOk;
  }
  u32 engine = 0, memory = 0;
  if (IsHevcKind(kind) && (gpu.needsHevcClocks || NeedsRaisedClocks(*device.shell))) {
    const Result result = device.GetAllowedClocks(&engine, &memory);
    if (result != kResultOk) return result;
    const bool isInMHz = engine != 0 && memory != 0 && engine < 20'000 && memory < 20'000;
    if (!gpu.needsHevcClocks && isInMHz) {
      engine *= 100;
      memory *= 100;
    }
    engine = std::min(engine, kHevcEngineClock);
    memory = std::min(memory, kHevcMemoryClock);
  }

  u32 suggestedEngine = 0, suggestedMemory = 0;
  const Result result = power->RequestEnginePower(&device, engine, memory, 0, 0, 0, kind,
                                                  &suggestedEngine, &suggestedMemory);
  if (result != kResultRetryWithClocks || !IsHevcKind(kind)) return result;
  return power->RequestEnginePower(&device, suggestedEngine, suggestedMemory, 0, 0, 0, kind);
}

}  // namespace roz
