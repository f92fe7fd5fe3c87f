#pragma once

#include <cstring>
#include <map>
#include <mutex>
#include <vector>

#include "capability/platform/platform_info_provider.h"
#include "core/adapter/engine_power_control.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/driver_settings.h"
#include "d3d9/device/device_worker.h"

namespace roz {

// A kernel driver that answers from a script and remembers what it was asked.
class ScriptedDriver {
 public:
  struct Question {
    u32 code = 0;  // that of the query, if it is one
    std::vector<u32> in;
    u32 outBytes = 0;
    u32 flags = 0;
  };
  struct Answer {
    u32 status = 0;
    std::map<u32, u32> words;  // by place; the others stay as they came
  };

  std::map<u32, Answer> answers;  // by code; 0 without words for all others

  u32 Ask(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out, u32 flags) {
    const std::lock_guard lock(mutex_);
    Question question = {code, std::vector<u32>(inBytes / 4), outBytes, flags};
    std::memcpy(question.in.data(), in, inBytes);
    if (code == kQuery) question.code = question.in[2];
    questions_.push_back(question);

    const auto answer = answers.find(question.code);
    if (answer == answers.end()) return 0;
    for (const auto& [place, value] : answer->second.words) {
      if (place < outBytes / 4) static_cast<u32*>(out)[place] = value;
    }
    return answer->second.status;
  }

  std::vector<Question> GetQuestions() const {
    const std::lock_guard lock(mutex_);
    return questions_;
  }
  void ForgetQuestions() {
    const std::lock_guard lock(mutex_);
    questions_.clear();
  }

 private:
  static constexpr u32 kQuery = 0x03000000;

  mutable std::mutex mutex_;
  std::vector<Question> questions_;
};

class ScriptedDevice : public VideoDevice {
 public:
  ScriptedDevice(DeviceShell* owner, ScriptedDriver& driver)
      : VideoDevice(owner), driver_(driver) {}

  bool usesVcopClocks = false;

  u32 SendEscape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out,
                 u32 flags) override {
    return driver_.Ask(code, inBytes, in, outBytes, out, flags);
  }
  u32 SendGenericEscape(u32 inBytes, const void* in, u32 outBytes, void* out) override {
    return SendEscape(0x03000000, inBytes, in, outBytes, out, 0);
  }
  u32 QueryEscapeValue(u32) override { return 0; }
  OverlayController* GetOverlayController() override { return nullptr; }
  u32 SetFullScreenOptimization(bool) override { return 0; }
  bool IsHostState1() override { return false; }
  bool UsesVcopClocks() override { return usesVcopClocks; }
  std::unique_ptr<DeviceContext> CreateContext(EngineKind) override { return nullptr; }

 private:
  ScriptedDriver& driver_;
};

// A shell with what the adapter's classes need, and one device.
struct ScriptedAdapter {
  ScriptedAdapter() {
    shell.settings = std::make_unique<DriverSettings>();
    shell.platform = std::make_unique<PlatformInfo>();
    shell.worker = std::make_unique<DeviceWorker>(*shell.settings);
    shell.enginePower = std::make_unique<EnginePowerControl>();
    shell.platform->adapter.familyId = 130;
    for (const SettingId id : {kSetting_Cm_EnableContextBasedPowerManagement,
                               kSetting_EnableKdxPowerQueue, kSetting_EnableROZQueues}) {
      Set(id, 1);
    }
    for (const SettingId id : {kSetting_EnableClkRqstSorel10Above, kSetting_Cm_KDXQMode,
                               kSetting_DisableHardwareAccess}) {
      Set(id, 0);
    }
  }

  void Set(SettingId id, u32 value) { shell.settings->values[id] = value; }

  ScriptedDriver driver;
  DeviceShell shell;
  ScriptedDevice device{&shell, driver};
};

}  // namespace roz
