#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "core/adapter/engine_power_control.h"
#include "core/device/kex_encode_options.h"
#include "diagnostics/shared_page_registry.h"
#include "encode/kex/task/kex_package_writer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/family/kex_family_limits.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {

// One package as the firmware reads it.
struct ReadPackage {
  u32 id = 0;
  std::vector<u32> payload;

  u64 GetAddress(u32 word) const { return u64(payload[word]) << 32 | payload[word + 1]; }
};

inline std::vector<ReadPackage> ReadPackages(std::span<const u32> words) {
  std::vector<ReadPackage> packages;
  while (words.size() >= 2 && words[0] >= 8 && words[0] / 4 <= words.size()) {
    const auto payload = words.subspan(2, words[0] / 4 - 2);
    packages.push_back({words[1], {payload.begin(), payload.end()}});
    words = words.subspan(words[0] / 4);
  }
  EXPECT_TRUE(words.empty());
  return packages;
}

inline std::vector<u32> GetIds(const std::vector<ReadPackage>& packages) {
  std::vector<u32> ids;
  for (const ReadPackage& package : packages) ids.push_back(package.id);
  return ids;
}

// A device with a KEX engine.
struct KexDeviceTest : testing::Test {
  explicit KexDeviceTest(EngineKind engine = kEngineKex) {
    device.AddWriter(engine);
    device.kexEncodeOptions = std::make_unique<KexEncodeOptions>();
    device.kexLimits = std::make_unique<KexFamilyLimits>(GetGpu(device.variant));
    device.shell->enginePower = std::make_unique<EnginePowerControl>();
    device.shell->enginePower->sharedPages = std::make_unique<SharedPageRegistry>();
    options = device.kexEncodeOptions.get();
    options->disablePowerControl = true;
    EXPECT_EQ(CreatePackageWriter(&device, &writer, engine, 3), kResultOk);
  }
  ~KexDeviceTest() override {
    if (writer != nullptr) writer->Close(&device);
    for (VideoResource* buffer : buffers) device.DestroyResource(buffer);
    EXPECT_EQ(device.liveResources, 0u);
  }

  VideoResource* CreateBuffer(ResourceFormat format = ResourceFormat::X8, u32 width = 64,
                              u32 height = 64) {
    VideoResource* buffer = nullptr;
    device.CreateResource(&buffer, width, height, format, {7, 1});
    buffers.push_back(buffer);
    return buffer;
  }

  static u64 GetAddress(VideoResource* buffer, u32 plane = 0, PlaneSetKind view = kFrame) {
    return buffer->GetPlaneSet(view)->GetPlane(plane)->GetGpuAddress();
  }

  std::vector<ReadPackage> GetSubmitted() const {
    return device.submissions.empty() ? std::vector<ReadPackage>()
                                      : ReadPackages(device.submissions.back().words);
  }

  FakeVideoDevice device;
  KexEncodeOptions* options = nullptr;
  std::unique_ptr<KexPackageWriter> writer;
  std::vector<VideoResource*> buffers;
};

}  // namespace roz
