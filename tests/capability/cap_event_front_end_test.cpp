#include "capability/manager/cap_event_front_end.h"

#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "core/registry/service_registry.h"
#include "core/video/stream_desc.h"
#include "decode/decode_records.h"
#include "tests/capability/recording_manager.h"

namespace roz {
namespace {

using Calls = std::vector<std::string>;

TEST(CapEventFrontEnd, TellsAtOnceInThePlainForm) {
  FrontEndFixture fixture(false);
  fixture.manager->result = kResultFailed;
  EXPECT_EQ(fixture.frontEnd->AddPerformanceClient(&fixture.device, true), kResultFailed);
  EXPECT_EQ(fixture.frontEnd->RegisterDecodeStream(&fixture.device, {}, 7), kResultFailed);
  fixture.frontEnd->NotifyPowerEvent(&fixture.other);
  EXPECT_EQ(fixture.log.Take(), (Calls{"add 0", "register 0", "power 1"}));
}

TEST(CapEventFrontEnd, WaitsOnlyForTheEventsOfTheDevice) {
  FrontEndFixture fixture(true);
  fixture.frontEnd->NotifyPowerEvent(&fixture.other);
  fixture.frontEnd->UpdateAvailableModes(&fixture.other);
  EXPECT_EQ(fixture.frontEnd->RegisterDecodeStream(&fixture.device, {}, 7), kResultOk);
  EXPECT_TRUE(fixture.log.Take().empty());

  std::promise<void> isSeen;  // the others' events wait until the calls so far have been looked at
  std::shared_future<void> mayGoOn = isSeen.get_future().share();
  fixture.log.onCall = [mayGoOn](const std::string& call) {
    if (call == "power 1") mayGoOn.wait();
  };
  EXPECT_EQ(fixture.frontEnd->UpdateDecodeStreamSize(&fixture.device, 64, 64, 7), kResultOk);
  const Calls first = fixture.log.Take();
  isSeen.set_value();
  ASSERT_GE(first.size(), 3u);
  EXPECT_EQ(Calls(first.begin(), first.begin() + 3),
            (Calls{"register 0", "registered 0", "size 0"}));

  Calls rest(first.begin() + 3, first.end());
  for (const std::string& call : fixture.TakeCalls()) rest.push_back(call);
  EXPECT_EQ(rest, (Calls{"power 1", "available 1"}));
}

TEST(CapEventFrontEnd, DropsTheEventsOfADetachedDeviceWhileAnotherWaitsForIts) {
  FrontEndFixture fixture(true);
  std::promise<void> isRunning, isDetached;
  fixture.log.onCall = [&](const std::string& call) {
    if (call != "register 1") return;
    isRunning.set_value();
    isDetached.get_future().wait();
  };
  fixture.frontEnd->NotifyPowerEvent(&fixture.device);
  fixture.frontEnd->NotifyPowerEvent(&fixture.other);
  fixture.frontEnd->RegisterDecodeStream(&fixture.other, {}, 7);
  std::thread waiting([&] { fixture.frontEnd->AddPerformanceClient(&fixture.other, true); });
  isRunning.get_future().wait();
  fixture.frontEnd->DetachDevice(&fixture.device);
  isDetached.set_value();
  waiting.join();
  EXPECT_EQ(fixture.TakeCalls(), (Calls{"power 1", "register 1", "registered 1", "add 1"}));
}

TEST(CapEventFrontEnd, StartsNoEventWhilePaused) {
  FrontEndFixture fixture(true);
  fixture.frontEnd->AddPerformanceClient(&fixture.device, true);
  fixture.log.Take();
  fixture.frontEnd->PauseEvents();
  fixture.frontEnd->NotifyPowerEvent(&fixture.device);
  EXPECT_TRUE(fixture.log.Take().empty());
  fixture.frontEnd->ResumeEvents();
  EXPECT_EQ(fixture.TakeCalls(), (Calls{"power 0"}));
}

// Pictures are drawn with what follows from their description, and from all that came before.
TEST(CapEventFrontEnd, DescribesStreamsAtOnce) {
  alignas(8) char unread[8] = {};  // only the manager looks at the processor
  auto& processor = reinterpret_cast<Dx11VideoProcessor&>(unread);
  for (const bool isQueueing : {false, true}) {
    FrontEndFixture fixture(isQueueing);
    StreamDesc request;
    EXPECT_EQ(fixture.frontEnd->SetStreamInfoDX9(&fixture.device, request, nullptr), kResultOk);
    EXPECT_EQ(fixture.frontEnd->SetStreamInfoPCOM(&fixture.device, {}), kResultOk);
    EXPECT_EQ(fixture.log.Take(), (Calls{"set", "set"}));
    fixture.frontEnd->NotifyPowerEvent(&fixture.device);
    EXPECT_EQ(fixture.frontEnd->SetStreamInfoDX11(&fixture.device, processor), kResultOk);
    EXPECT_EQ(fixture.log.Take(), (Calls{"power 0", "set"}));
  }
}

TEST(CapEventFrontEnd, TossPointDropsOnlyWhatIsQueued) {
  FrontEndFixture fixture(true);
  fixture.device.SetSetting(kSetting_CmStrategyTossPoint, 1);
  fixture.frontEnd->AddPerformanceClient(&fixture.device, true);
  fixture.frontEnd->SetStreamInfoPCOM(&fixture.device, {});
  EXPECT_EQ(fixture.TakeCalls(), (Calls{"set"}));
}

// Notices that come from timers run on the queue, also beside a plain front end.
TEST(CapEventFrontEnd, NeverLetsTwoThreadsIntoTheManager) {
  for (const bool isQueueing : {false, true}) {
    FrontEndFixture fixture(isQueueing);
    const auto work = [&](VideoDevice* device) {
      for (u32 i = 0; i < 200; ++i) {
        fixture.frontEnd->PostPowerEvent(device);
        fixture.frontEnd->PostEngineStateChange(device);
        fixture.frontEnd->AddPerformanceClient(device, true);
      }
    };
    std::thread second([&] { work(&fixture.other); });
    work(&fixture.device);
    second.join();
    EXPECT_EQ(fixture.TakeCalls().size(), 1200u);
    EXPECT_FALSE(fixture.log.HasOverlap());
  }
}

TEST(CapEventFrontEnd, HearsOfTheUnderlayOfAttachedDevices) {
  FrontEndFixture fixture(false);
  DeviceNotification notification = {.kind = kNotifyUnderlayState, .target = &fixture.device};
  fixture.frontEnd->AttachDevice(&fixture.device);
  PostDeviceRequest(notification);
  EXPECT_EQ(fixture.log.Take(), (Calls{"underlay 0"}));
  fixture.frontEnd->DetachDevice(&fixture.device);
  PostDeviceRequest(notification);
  EXPECT_TRUE(fixture.log.Take().empty());
}

TEST(CapEventFrontEnd, ComesInTheFormThatSettingsWant) {
  struct Case {
    u32 setting, asked, made;
  };
  for (const Case& row :
       {Case{kSettingUnset, 2, 2}, Case{kSettingUnset, 3, 3}, Case{2, 3, 2}, Case{5, 2, 3}}) {
    DriverSettings settings;
    settings.values[kSetting_CmStrategyDecision] = row.setting;
    u32 kind = row.asked;
    EXPECT_NE(CreateCapEventFrontEnd(settings, &kind), nullptr);
    EXPECT_EQ(kind, row.made) << row.setting << " " << row.asked;
  }
}

}  // namespace
}  // namespace roz
