#pragma once

#include <gtest/gtest.h>

#include <vector>

#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/manager/dx11_video_processor.h"
#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/os/power_services.h"
#include "core/settings/driver_settings.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {

// A processor with one stream of the size of the display.
class OneStreamProcessor : public Dx11VideoProcessor {
 public:
  FloatRect source = FloatRect::FromSize(1920, 1080);
  u32 mode = 4;  // of deinterlacing; 0: progressive
  VideoResource* picture = nullptr;

  u32 GetStreamCount() const override { return 1; }
  VideoResource* GetOutputTarget() const override { return nullptr; }
  bool IsStreamEnabled(u32) const override { return true; }
  VideoResource* GetInputSurface(u32) const override { return picture; }
  FloatRect GetSourceRect(u32) const override { return source; }
  FloatRect GetDestRect(u32) const override { return FloatRect::FromSize(1920, 1080); }
  u32 GetInterlaceMode(u32) const override { return mode; }
  bool IsStreamInterlaced(u32) const override { return mode != 0; }
  bool GetAutoProcessing(u32) const override { return true; }
  bool IsWideGamutColorSpace(u32) const override { return false; }
};

// A machine on which video plays: a host with a device, one display and a user who chose a preset.
class PlayingMachine : public testing::Test {
 protected:
  static constexpr u32 kClockRequest = 0x00400160;

  void Start(GpuVariant variant) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    host = std::make_unique<Dx9Host>(mmdllInitUMDFuncs, variant);
    ASSERT_TRUE(host->CreateDevice());
    picture = host->CreateResource(MakeFourCc("NV12"), 1920, 1080, 0);
    processor.picture = host->GetWrapper(picture);
    ASSERT_NE(processor.picture, nullptr);
  }
  ~PlayingMachine() override {
    if (host != nullptr) host->DestroyDevice();
  }

  // What the host tells after a while.
  void TellDisplays(u32 width = 1920, u32 height = 1080, u32 refresh = 60) {
    u32 event[24] = {sizeof(event), 1};
    event[9] = width;
    event[10] = height;
    event[11] = refresh;
    Tell(kHostEventDisplays, event);
  }
  void TellSettings() {
    const u32 event[32] = {sizeof(event)};
    Tell(kHostEventSettings, event);
  }
  void TellPower(i32 playbackMode) {
    PowerStateRecord state;
    state.videoPlaybackMode = playbackMode;
    Tell(kHostEventPowerPolicy, &state);
  }
  void Tell(u32 kind, const void* event) {
    NotifyHostEvent(host->device, kind, event);
    host->shell->worker->RunPendingJobs(host->device);
  }

  void Describe() { host->shell->capEvents->SetStreamInfoDX11(host->device, processor); }

  u32 Current(FeatureId feature) { return host->shell->capManager->QueryCurrentFeature(feature); }

  std::unique_ptr<Dx9Host> host;
  u32 picture = 0;
  OneStreamProcessor processor;
};

}  // namespace roz
