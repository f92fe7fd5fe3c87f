#pragma once

#include <gtest/gtest.h>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "d3d9/device/host_boundary.h"
#include "platform/host/hresults.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {

// An application that opens one of the services that look like video processors.
class ServiceTest : public testing::Test {
 protected:
  void SetUp() override {
    GetMachine().registry[kAdapterRegistryPath] = {};
    ASSERT_TRUE(host.CreateDevice());
  }
  void TearDown() override {
    if (processor != nullptr) {
      EXPECT_EQ(host.Call(77, processor), kHrOk);
    }
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
  }

  HResult Create(const Guid& guid, u32 width = 0, u32 height = 0) {
    constexpr u32 kNv12 = 0x3231564E, kX8R8G8B8 = 22, kProgressive = 2;
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
        .guid = &guid,
        .video = {width, height, kProgressive, kNv12, {30, 1}, {30, 1}},
        .targetFormat = kX8R8G8B8,
        .processor = this};
    const HResult result = host.Call(76, &create);
    processor = create.processor;
    return result;
  }
  HResult Blt(u32 command, void* request, const DxvaVideoSample* samples = nullptr, u32 count = 0) {
    D3DDDIARG_VIDEOPROCESSBLT blt = {.processor = processor,
                                     .streamingFlags = command,
                                     .filters = {i32(reinterpret_cast<u32>(request))},
                                     .samples = samples,
                                     .sampleCount = count};
    return host.Call(81, &blt);
  }

  Dx9Host host{mmdllInitUMDFuncs, GpuVariant::k130c};
  void* processor = nullptr;
};

}  // namespace roz
