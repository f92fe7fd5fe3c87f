#include "d3d11/processor/blt_idle_timer.h"

#include <utility>

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_manager.h"
#include "core/adapter/engine_power_control.h"
#include "core/device/device_shell.h"
#include "core/os/timers.h"
#include "d3d11/device/dx11_video_device.h"

namespace roz {
namespace {

u32 GetPeriod(const Dx11VideoDevice& device, u32 defaultMs) {
  const u32 setting = device.GetSettingValue(kSetting_BltTimerFrequency);
  return setting != 0 ? setting : defaultMs;
}

}  // namespace

void NoteBlt(Dx11VideoDevice& device) {
  constexpr u32 kDefaultPeriodMs = 1000;
  Dx11VideoDevice::BltIdle& idle = device.bltIdle;
  const ScopedLock lock(idle.mutex);
  if (idle.timer == nullptr && !idle.stopping) {
    const auto check = [](void* context) { CheckBltIdle(*static_cast<Dx11VideoDevice*>(context)); };
    idle.timer = CreateTimer(check, &device, GetPeriod(device, kDefaultPeriodMs), false);
  }
  idle.lastBltMs = os::GetCurrentTimeMs();
  idle.notified = false;
}

// Runs until the clocks are down once and no processor is left, or until the next Blt.
void CheckBltIdle(Dx11VideoDevice& device) {
  constexpr u32 kDefaultIdleMs = 500;
  Dx11VideoDevice::BltIdle& idle = device.bltIdle;
  const ScopedLock lock(idle.mutex);
  if (idle.stopping) return;

  const CapManager* const manager = device.GetCapManager();
  const CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  if (core != nullptr && core->GetVideoProcessorCount() != 0) {
    if (idle.notified) return;
    if (os::GetCurrentTimeMs() - idle.lastBltMs <= GetPeriod(device, kDefaultIdleMs)) return;
    if (device.shell->enginePower != nullptr) {
      device.shell->enginePower->RequestEnginePowerNoWait(&device, core->GetEngineClockRequest(),
                                                          core->GetMemoryClockRequest(), 0, 0, 0,
                                                          kEngineMain, false);
    }
    idle.notified = true;
  }
  os::Timer* const timer = std::exchange(idle.timer, nullptr);
  if (timer != nullptr) os::DeleteTimer(timer, false);
}

}  // namespace roz
