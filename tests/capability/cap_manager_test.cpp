#include "capability/manager/cap_manager.h"

#include <gtest/gtest.h>

#include "capability/featurestate/next_feature_state.h"
#include "capability/manager/dx11_video_processor.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/platform_info.h"
#include "core/registry/device_notification.h"
#include "core/registry/service_registry.h"
#include "core/resource/resource_create_desc.h"
#include "core/video/stream_desc.h"
#include "decode/decode_records.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "tests/capability/recording_manager.h"

namespace roz {
namespace {

using Calls = std::vector<std::string>;

class EventCore : public RecordingCore {
 public:
  explicit EventCore(CallLog& log) : RecordingCore(log), log_(log) {}

  u32 wantsUnderlay = 0;
  Result streamResult = kResultOk;

  Result SetDecodeStreamInfo(VideoDevice*, const StreamInfoDX9& info) override {
    log_.Add("stream " + std::to_string(info.sourceWidth));
    return streamResult;
  }
  Result UpdateSupportedModes(VideoDevice*) override { return Log("supported"); }
  Result UpdateAvailableModes(VideoDevice*) override { return Log("available"); }
  Result UpdateCurrentModes(VideoDevice*) override { return Log("current"); }
  Result UpdateStreamModes(VideoDevice*) override { return Log("streams"); }
  void ReloadCapabilities(VideoDevice*) override { Log("reload"); }
  void ReloadPolicy() override { Log("policy"); }
  Result ReadClockInfo(VideoDevice*) override { return Log("clocks"); }
  u32 GetStreamUnderlayRequest(VideoDevice*) override { return wantsUnderlay; }

 private:
  Result Log(const char* call) {
    log_.Add(call);
    return kResultOk;
  }

  CallLog& log_;
};

class UserSettings : public FeatureState {
 public:
  i32 powerFeatureSet = 0;
  UserChoices GetChoices() const override { return {.powerFeatureSet = powerFeatureSet}; }
};

class Manager : public CapManager {
 public:
  Manager(CallLog& log, bool isPassive) : CapManager(isPassive) {
    auto newCore = std::make_unique<EventCore>(log);
    core = newCore.get();
    core_ = std::move(newCore);
  }
  void SetUnderlayState(const DeviceNotification& request) override {
    underlayStates.push_back(request.value);
    CapManager::SetUnderlayState(request);
  }

  EventCore* core;
  std::vector<u32> underlayStates;
};

class ManagerEvents : public testing::Test {
 protected:
  ManagerEvents() {
    auto newSettings = std::make_unique<UserSettings>();
    settings = newSettings.get();
    device.shell->featureState = std::move(newSettings);
    device.platformInfoProvider = std::make_unique<PlatformInfoProvider>(*device.shell);
  }
  void AddUnderlay() {
    device.SetSetting(kSetting_UnderlayHWSupport, 1);
    device.shell->gpu = &GetGpu(GpuVariant::k135c);
    device.shell->platform->adapter.hasUnderlay = 1;
  }

  CallLog log;
  FakeVideoDevice device{GpuVariant::k110a};
  UserSettings* settings;
  Manager manager{log, false};
};

TEST_F(ManagerEvents, ReloadOnlyWhatMayHaveChanged) {
  manager.NotifyDeviceInitialized(&device);
  EXPECT_EQ(log.Take(), (Calls{"reload", "supported", "available"}));
  manager.NotifyZelEvent(&device);
  EXPECT_EQ(log.Take(), (Calls{"supported", "available", "current"}));
  settings->powerFeatureSet = 2;
  manager.NotifyZelEvent(&device);
  EXPECT_EQ(log.Take(), (Calls{"policy", "reload", "supported", "available", "current"}));
  manager.NotifyTargetInfoEvent(&device);
  EXPECT_EQ(log.Take(), (Calls{"clocks", "available", "streams", "current"}));
}

TEST_F(ManagerEvents, KeepNoStreamThatCouldNotBeDescribed) {
  const DecodeCreateRequest request = {.width = 64, .height = 32, .format = ResourceFormat::NV12};
  EXPECT_EQ(manager.RegisterDecodeStream(&device, request, 1), kResultOk);
  EXPECT_TRUE(log.Take().empty());

  AddUnderlay();
  EXPECT_EQ(manager.RegisterDecodeStream(&device, request, 2), kResultOk);
  EXPECT_EQ(log.Take(), (Calls{"stream 64"}));
  EXPECT_EQ(device.liveResources, 0u);

  device.failCreation = 1;
  EXPECT_EQ(manager.RegisterDecodeStream(&device, request, 3), kResultFailed);
  manager.core->streamResult = kResultFailed;
  EXPECT_EQ(manager.RegisterDecodeStream(&device, request, 3), kResultFailed);
  manager.core->streamResult = kResultOk;
  EXPECT_EQ(manager.RegisterDecodeStream(&device, request, 3), kResultOk);
}

// They may come on a thread of their own.
TEST_F(ManagerEvents, LeaveUnsentCommandsToWhoeverDraws) {
  AddUnderlay();
  CommandWriter& writer = *device.GetWriter(kEngineMain);
  writer.Begin(64, true);
  writer.WriteNopWord(&device);
  writer.Flush();
  const DecodeCreateRequest request = {.width = 64, .height = 32, .format = ResourceFormat::NV12};
  EXPECT_EQ(manager.RegisterDecodeStream(&device, request, 1), kResultOk);
  EXPECT_NE(writer.context->cpuPointer, nullptr);
  writer.FinishFrame(&device);
}

TEST_F(ManagerEvents, TellTheCoreOfTheUnderlay) {
  manager.RefreshUnderlayState(&device);
  manager.ClearUnderlayState(&device);
  AddUnderlay();
  manager.RefreshUnderlayState(&device);
  manager.core->wantsUnderlay = 5;
  manager.RefreshUnderlayState(&device);
  manager.ClearUnderlayState(&device);
  manager.RefreshUnderlayState(nullptr);
  EXPECT_EQ(manager.underlayStates, (std::vector<u32>{2, 1, 0}));
}

TEST_F(ManagerEvents, UserSettingsPassOnWhatTheStreamsWantOfTheUnderlay) {
  struct Listener : NotificationReceiver {
    void HandleNotification(DeviceNotification& notification) override {
      states.push_back(notification.value);
    }
    std::vector<u32> states;
  } listener;
  AddUnderlay();
  AttachObject(&listener, &device, kNotifyUnderlayState);
  auto owned = std::make_unique<Manager>(log, false);
  EventCore& core = *owned->core;
  device.shell->capManager = std::move(owned);
  NextFeatureState state(*device.shell->settings);
  for (const u32 request : {0u, 1u}) {
    core.wantsUnderlay = request;
    state.RefreshUnderlayState(&device);
  }
  DetachObject(&listener, &device, kNotifyUnderlayState);
  EXPECT_EQ(listener.states, (std::vector<u32>{2, 1}));
}

TEST_F(ManagerEvents, DoNotReachAPassiveManagersCoreNorOneThatIsGone) {
  Manager passive(log, true);
  manager.Release();
  EXPECT_EQ(manager.QueryCurrentFeature(FeatureId::Denoise), 0u);
  for (Manager* const each : {&passive, &manager}) {
    each->NotifyDeviceInitialized(&device);
    each->NotifyZelEvent(&device);
    each->NotifyTargetInfoEvent(&device);
    each->NotifyPowerEvent(&device);
    each->NotifyProtectionEvent(&device);
    each->NotifyDecodeActivity(&device);
    EXPECT_EQ(each->RegisterDecodeStream(&device, {}, 1), kResultOk);
    EXPECT_EQ(each->UnregisterDecodeStream(&device, 1), kResultOk);
    EXPECT_EQ(each->UpdateDecodeStreamSize(&device, 1, 1, 1), kResultOk);
  }
  EXPECT_TRUE(log.Take().empty());
  passive.UpdateAvailableModes(&device);
  EXPECT_EQ(log.Take(), (Calls{"available"}));
}

// --- Descriptions of streams

class SeveralStreams : public Dx11VideoProcessor {
 public:
  struct Stream {
    VideoResource* picture;
    f32 size;  // of the square that it fills
    bool isEnabled = true;
    u32 mode = 0;
  };
  std::vector<Stream> streams;
  VideoResource* target = nullptr;

  u32 GetStreamCount() const override { return u32(streams.size()); }
  VideoResource* GetOutputTarget() const override { return target; }
  bool IsStreamEnabled(u32 i) const override { return streams[i].isEnabled; }
  VideoResource* GetInputSurface(u32 i) const override { return streams[i].picture; }
  FloatRect GetSourceRect(u32) const override { return {0.5f, 0, 10.9f, 8}; }
  FloatRect GetDestRect(u32 i) const override { return {0, 0, streams[i].size, streams[i].size}; }
  u32 GetInterlaceMode(u32 i) const override { return streams[i].mode; }
  bool IsStreamInterlaced(u32 i) const override { return streams[i].mode != 0; }
  bool GetAutoProcessing(u32) const override { return true; }
  bool IsWideGamutColorSpace(u32 i) const override { return i == 2; }
};

TEST_F(ManagerEvents, DescribeTheStreamsOfDirect3D11) {
  VideoResource *plain = nullptr, *decoded = nullptr, *screen = nullptr;
  device.CreateDefaultResource(&plain, 16, 16, ResourceFormat::NV12);
  device.CreateDefaultResource(&decoded, 16, 16, ResourceFormat::P010);
  device.CreateDefaultResource(&screen, 16, 16, ResourceFormat::XRGB8888);
  const u8 decodedFlags[8] = {1, 0};
  decoded->blobs.Store(kBlobDecode, decodedFlags);

  SeveralStreams processor;
  processor.target = screen;
  processor.streams = {{plain, 8, true, 5}, {plain, 90, false}, {plain, 8}, {decoded, 4, true, 6}};
  StreamInfoDX11 info;
  manager.BuildStreamInfoDX11(processor, &info);
  EXPECT_EQ(info.streamCount, 4u);
  EXPECT_EQ(info.enabledCount, 3u);
  EXPECT_EQ(info.mainStream, 3u);
  EXPECT_EQ(info.destinationKind, 2u);
  EXPECT_EQ(info.deinterlaceBit[0], 0x40u);
  EXPECT_EQ(info.deinterlaceBit[3], 0u);
  EXPECT_EQ(info.enabled[1] + info.streamFormat[1], 0u);
  EXPECT_EQ(info.bt2020[2], 1u);
  manager.BuildStreamInfoDX11(processor, nullptr);

  SampleDesc sample;
  sample.surface = plain;
  sample.source = {0.5f, 0, 10.9f, 8};
  sample.format.sampleFormat = kSampleEvenFirst;
  StreamDesc request = StreamDesc::CreateMinimal(4, &sample);
  StreamInfoDX9 old;
  manager.BuildStreamInfo(&device, request, nullptr, &old);
  EXPECT_EQ(old.deinterlaceBit, 8u);
  EXPECT_EQ(old.sourceWidth, 10u);
  EXPECT_EQ(old.destinationKind, 1u);
  for (VideoResource* resource : {plain, decoded, screen}) device.DestroyResource(resource);
}

}  // namespace
}  // namespace roz
