#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/manager/stream_info.h"
#include "core/os/job_queues.h"
#include "core/os/system_event_listener.h"
#include "core/settings/driver_settings.h"
#include "standin/fake_device.h"

namespace roz {

// What reached the capability manager and its core, in order.
class CallLog {
 public:
  void Add(const std::string& call) {
    const bool isAlone = ++inside_ == 1;
    {
      const std::lock_guard lock(mutex_);
      calls_.push_back(call);
      hasOverlap_ = hasOverlap_ || !isAlone;
    }
    if (onCall) onCall(call);
    --inside_;
  }

  std::vector<std::string> Take() {
    const std::lock_guard lock(mutex_);
    return std::exchange(calls_, {});
  }

  bool HasOverlap() const { return hasOverlap_; }

  std::function<void(const std::string&)> onCall;  // set it before anything runs

 private:
  std::mutex mutex_;
  std::vector<std::string> calls_;
  std::atomic<u32> inside_ = 0;
  std::atomic<bool> hasOverlap_ = false;
};

class RecordingCore : public CapCore {
 public:
  explicit RecordingCore(CallLog& log) : log_(log) {}

  u32 GetCurrentUnderlayRequest(VideoDevice*) override { return 0; }
  u32 GetHolisticAdaptOptions() const override { return 0; }
  bool IsModernPlatform() const override { return true; }
  bool IsExtendedPlatform() const override { return true; }
  bool IsVideoQualityAllowed(VideoDevice*) override { return true; }
  u32 GetEngineClockRequest() const override { return 0; }
  u32 GetMemoryClockRequest() const override { return 0; }

  Result SetStreamInfoDX9(VideoDevice*, const StreamInfoDX9&) override { return Log("set"); }
  Result SetStreamInfoPCOM(VideoDevice*, const PcomStreamInfo&) override { return Log("set"); }
  Result SetStreamInfoDX11(VideoDevice*, const StreamInfoDX11&) override { return Log("set"); }

 private:
  Result Log(const char* call) {
    log_.Add(call);
    return kResultOk;
  }

  CallLog& log_;
};

class RecordingManager : public CapManager {
 public:
  explicit RecordingManager(CallLog& log) : CapManager(false), log_(log) {}

  void UseRecordingCore() { core_ = std::make_unique<RecordingCore>(log_); }

  std::vector<const VideoDevice*> devices;  // are logged by their place in here
  Result result = kResultOk;

  RecordingCore& core() { return static_cast<RecordingCore&>(*core_); }

  Result RegisterDecodeStream(VideoDevice* device, const DecodeCreateRequest&, u32) override {
    return Log("register", device);
  }
  Result UpdateDecodeStreamRegisteration(VideoDevice* device) override {
    return Log("registered", device);
  }
  Result UpdateDecodeStreamSize(VideoDevice* device, u32, u32, u32) override {
    return Log("size", device);
  }
  Result AddPerformanceClient(VideoDevice* device, bool) override { return Log("add", device); }
  Result UpdateAvailableModes(VideoDevice* device) override { return Log("available", device); }
  void NotifyPowerEvent(VideoDevice* device) override { Log("power", device); }
  void SetUnderlayState(const DeviceNotification& request) override {
    Log("underlay", request.target);
  }
  void BuildStreamInfo(VideoDevice*, StreamDesc&, VideoResource*, StreamInfoDX9*) override {}
  void BuildStreamInfoDX11(Dx11VideoProcessor&, StreamInfoDX11*) override {}

 private:
  Result Log(const char* call, const VideoDevice* device) {
    size_t place = 0;
    while (place < devices.size() && devices[place] != device) ++place;
    log_.Add(std::string(call) + " " + std::to_string(place));
    return result;
  }

  CallLog& log_;
};

// Two devices, of which the first one's shell has a front end, the queues and a manager that
// records.
struct FrontEndFixture {
  explicit FrontEndFixture(bool isQueueing) {
    DeviceShell& shell = *device.shell;
    shell.listener = std::make_unique<SystemEventListener>();
    shell.listener->Initialize(*shell.settings);
    auto newManager = std::make_unique<RecordingManager>(log);
    manager = newManager.get();
    manager->devices = {&device, &other};
    shell.capManager = std::move(newManager);
    shell.capEvents = std::make_unique<CapEventFrontEnd>(isQueueing);
    frontEnd = shell.capEvents.get();
    frontEnd->Initialize(shell);
    manager->UseRecordingCore();
  }
  ~FrontEndFixture() {
    frontEnd->Shutdown();
    device.shell->capEvents.reset();
    device.shell->listener.reset();
  }

  // After everything that was posted has run.
  std::vector<std::string> TakeCalls() {
    device.shell->listener->queues->WaitDrained(kQueueCapEvents);
    return log.Take();
  }

  CallLog log;
  FakeVideoDevice device, other;
  RecordingManager* manager = nullptr;
  CapEventFrontEnd* frontEnd = nullptr;
};

}  // namespace roz
