#include "frontend/host_engine_context.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/driver_settings.h"
#include "d3d11/device/device_creation.h"
#include "d3d9/device/host_boundary.h"
#include "gpu/commands/command_writer.h"
#include "standin/dx11_host.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr u32 kOpenUse = 0x03004D03, kCloseUse = 0x03004E03, kClockRequest = 0x00400160;

struct Use {
  u32 id = 0, reference = 0;
};

// Engines are used three times at once; what began first ends first.
Result UseEngine(VideoDevice& device, u32 kind) {
  DeviceContext& context = *device.GetWriter(kind)->context;
  Use uses[3];
  for (Use& use : uses) {
    // Begin fills in the id and the reference, and End needs both again, so they are kept for each
    // use.
    const Result result = context.Begin(&use.id, 0x8000, 128, 0, &use.reference);
    if (result != kResultOk) return result;
    context.Acquire();
  }
  for (const Use& use : uses) context.End(use.id, use.reference);
  return kResultOk;
}

// The test is a generic lambda because the two hosts are different types that merely share the
// members used here.
template <typename Test>
void OnBothHosts(const Test& test) {
  for (const GpuVariant variant : {GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k143b}) {
    SCOPED_TRACE(u32(variant));
    // Emptied so that settings stored for one variant do not reach the next.
    GetMachine().registry[kAdapterRegistryPath] = {};
    {
      SCOPED_TRACE("Direct3D 9");
      Dx9Host host(mmdllInitUMDFuncs, variant);
      ASSERT_TRUE(host.CreateDevice());
      test(host);
      host.DestroyDevice();
    }
    SCOPED_TRACE("Direct3D 11");
    Dx11Host host(RozDxxCreateDevice, variant);
    ASSERT_TRUE(host.CreateDevice());
    test(host);
    host.DestroyDevice();
  }
}

TEST(EngineContexts, EachUseIsAnnouncedAndWithdrawnOnce) {
  OnBothHosts([](auto& host) {
    for (const bool hasIds : {false, true}) {
      host.device->shell->platform->allowsEngineIds = hasIds;
      for (u32 kind = 1; kind < kEngineCount; ++kind) {
        SCOPED_TRACE(kind);
        const u32 objectCount = host.CountObjects();
        // Drops the requests of device creation and of earlier engines, so the counts below belong
        // to this engine alone.
        host.driver.requests.clear();
        const Result result = UseEngine(*host.device, kind);
        EXPECT_TRUE(result == kResultOk || kind == kEngineHost2);
        EXPECT_EQ(host.CountObjects(), objectCount);

        std::vector<u32> closed;
        for (const KernelDriver::Request& request : host.driver.requests) {
          // The second input word is the id of the use to close.
          if (request.code == kCloseUse) closed.push_back(request.input.at(1));
        }
        EXPECT_EQ(closed.size(), host.driver.CountRequests(kOpenUse));
        EXPECT_EQ(std::ranges::count(closed, 0u), 0);  // nobody has that one
      }
    }
  });
}

TEST(EngineContexts, RefusedClocksLeaveNoUse) {
  OnBothHosts([](auto& host) {
    DeviceShell& shell = *host.device->shell;
    shell.platform->allowsEngineIds = true;
    shell.settings->values[kSetting_EnableVCOPforclocks] = 0;
    shell.settings->values[kSetting_Cm_EnableContextBasedPowerManagement] = 1;
    shell.settings->values[kSetting_EnableClkRqstSorel10Above] = 1;
    constexpr u32 kRefused = 1;
    // The refusal is the sixth word of the answer.
    host.driver.SetAnswer(kClockRequest, {0, 0, 0, 0, 0, kRefused});

    const u32 objectCount = host.CountObjects();
    const bool asksForClocks = shell.platform->adapter.familyId >= 120;
    // Families below 120 do not ask for clocks here, so their uses must succeed in spite of the
    // refusing answer.
    EXPECT_EQ(UseEngine(*host.device, kEngineDecoder) != kResultOk, asksForClocks);
    // UseEngine returns at the first refusal without calling End, so Begin itself has to give back
    // what it created.
    EXPECT_EQ(host.CountObjects(), objectCount);
  });
}

}  // namespace
}  // namespace roz
