#pragma once

#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <vector>

#include "capability/platform/platform_info_provider.h"
#include "core/adapter/device_worker.h"
#include "core/adapter/engine_power_control.h"
#include "core/adapter/platform_info.h"
#include "core/settings/driver_settings.h"
#include "standin/fake_device.h"

namespace roz {

using Values = std::vector<u32>;

// A device whose kernel driver answers what the test says, on a chip that takes power requests.
class AdapterTest : public testing::Test {
 protected:
  AdapterTest() {
    shell.worker = std::make_unique<DeviceWorker>(*shell.settings);
    shell.enginePower = std::make_unique<EnginePowerControl>();
    device.SetSetting(kSetting_Cm_EnableContextBasedPowerManagement, 1);
    device.SetSetting(kSetting_EnableClkRqstSorel10Above, 0);
    device.SetSetting(kSetting_EnableKdxPowerQueue, 1);
    device.SetSetting(kSetting_EnableROZQueues, 1);
    device.SetSetting(kSetting_Cm_KDXQMode, 0);
    requests.clear();
  }

  // Words of the answer by their places; the others stay as they came.
  void Answer(u32 code, const std::map<u32, u32>& words, u32 status = 0) {
    device.driver.SetAnswer(code, [=, this](std::span<const u32>, std::span<u32> out) {
      answerBytes = u32(out.size_bytes());
      for (const auto& [place, value] : words) {
        if (place < out.size()) out[place] = value;
      }
      return status;
    });
  }

  FakeVideoDevice device{GpuVariant::k130a};
  DeviceShell& shell = *device.shell;
  std::vector<KernelDriver::Request>& requests = device.driver.requests;
  u32 answerBytes = 0;  // room for the last answer
};

}  // namespace roz
