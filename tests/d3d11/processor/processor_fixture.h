#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "d3d11/device/device_creation.h"
#include "d3d11/device/dx11_video_device.h"
#include "d3d11/processor/host_video_processor.h"
#include "d3d11/resource/dx11_resource.h"
#include "d3d11/resource/dxgi_formats.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"

namespace roz {

// A video processor of the stand-in host, for 1920 x 1080 at 60 frames per second, and surfaces
// with views for it.
class ProcessorTest : public testing::Test {
 protected:
  explicit ProcessorTest(GpuVariant variant = GpuVariant::k130c)
      : host(RozDxxCreateDevice, variant) {}

  void SetUp() override {
    GetMachine().registry[kAdapterRegistryPath] = {};
    ASSERT_TRUE(host.CreateDevice());
  }
  void TearDown() override {
    if (processor.object != nullptr) host.CallVideo(24, &processor);
    if (enumerator.object != nullptr) host.CallVideo(16, &enumerator);
    for (HostObject11* const view : inputViews) host.CallVideo(53, view);
    for (HostObject11* const view : outputViews) host.CallVideo(56, view);
    for (HostObject11* const view : inputViews) delete view;
    for (HostObject11* const view : outputViews) delete view;
    for (Dx11Resource* const surface : surfaces) host.DestroyResource(surface);
    EXPECT_EQ(host.openAccessCount, 0);
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
  }

  void CreateEnumerator(const ContentDescription11& content = kContent) {
    ASSERT_EQ(host.CallVideo(15, &content, &enumerator), 0);
  }
  void CreateProcessor(u32 rateIndex = 0) {
    if (enumerator.object == nullptr) CreateEnumerator();
    const ProcessorCreate11 in = {&enumerator, rateIndex};
    ASSERT_EQ(host.CallVideo(23, &in, &processor, 0u), 0);
  }
  HostVideoProcessor& GetProcessor() { return *processor.Get<HostVideoProcessor>(); }

  Dx11Resource* CreateSurface(u32 format, u32 width, u32 height,
                              const ResourceDescription11& more = {}) {
    surfaces.push_back(host.CreateResource(format, width, height, more));
    return surfaces.back();
  }
  HostObject11* CreateInput(Dx11Resource* surface, u32 firstSlice = 0) {
    inputViews.push_back(new HostObject11);
    const InputViewCreate11 in = {
        .resource = surface, .enumerator = &enumerator, .firstSlice = firstSlice, .sliceCount = 1};
    EXPECT_EQ(host.CallVideo(52, &in, inputViews.back(), 0u), 0);
    return inputViews.back();
  }
  HostObject11* CreateOutput(Dx11Resource* surface, u32 sliceCount = 0, u32 firstSlice = 0) {
    outputViews.push_back(new HostObject11);
    const OutputViewCreate11 in = {.resource = surface,
                                   .enumerator = &enumerator,
                                   .firstSlice = firstSlice,
                                   .sliceCount = sliceCount};
    EXPECT_EQ(host.CallVideo(55, &in, outputViews.back(), 0u), 0);
    return outputViews.back();
  }
  HResult Blt(HostObject11* output, const std::vector<BltStream11>& streams, u32 frame = 0) {
    return host.CallVideo(47, &processor, output, frame, u32(streams.size()), streams.data());
  }
  void Set(SettingId id, u32 value) { host.device->shell->settings->values[id] = value; }

  static constexpr ContentDescription11 kContent = {.inputRate = {60, 1},
                                                    .inputWidth = 1920,
                                                    .inputHeight = 1080,
                                                    .outputRate = {60'000, 1001},
                                                    .outputWidth = 1920,
                                                    .outputHeight = 1080};

  Dx11Host host;
  HostObject11 enumerator, processor;
  std::vector<HostObject11*> inputViews, outputViews;
  std::vector<Dx11Resource*> surfaces;
};

}  // namespace roz
