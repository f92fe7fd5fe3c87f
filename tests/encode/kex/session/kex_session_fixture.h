#pragma once

#include <functional>

#include "encode/kex/session/kex_config_defaults.h"
#include "standin/kex_firmware.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {

// A device whose KEX engine has all modes and a firmware that answers.
struct KexFirmwareTest : KexDeviceTest {
  KexFirmwareTest() : firmware(device.memory) {
    writer->Close(&device);  // sessions have their own
    for (EngineKind engine : {kEngineKex, kEngineKexSecond, kEngineKexDisplay, kEngineKexDual}) {
      device.AddWriter(engine);
      device.gpu.SetHandler(engine, std::ref(firmware));
    }
    EXPECT_EQ(device.kexLimits->Initialize(&device), kResultOk);
    options->modeMask = kKexFull | kKexSvc | kKexDisplay;
    options->numInstances = 1;
    options->minOutputsFull = options->minOutputsDisplay = 3;
    options->numFeedbackFull = options->numFeedbackDisplay = 8;
    options->numTasksDisplay = 4;
    options->reservedVmCacheDisabled = true;
  }

  static constexpr KexStreamParams kStream = {.width = 640,
                                              .height = 480,
                                              .frameRateNum = 30,
                                              .frameRateDen = 1,
                                              .profile = 66,
                                              .level = 30,
                                              .preset = 5};
  KexFirmware firmware;
  VideoResource* input = CreateBuffer(ResourceFormat::NV12, kStream.width, kStream.height);
};

}  // namespace roz
