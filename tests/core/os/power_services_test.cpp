#include "core/os/power_services.h"

#include <gtest/gtest.h>

#include "core/os/job_queues.h"
#include "core/os/system_event_listener.h"
#include "core/registry/notification_receiver.h"
#include "core/registry/service_registry.h"
#include "core/settings/driver_settings.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr Guid kSource = {
    0x5D3E9A59, 0xE9D5, 0x4B00, {0xA6, 0xBD, 0xFF, 0x34, 0xFF, 0x51, 0x65, 0x48}};
constexpr Guid kBattery = {
    0xA7AD8041, 0xB45A, 0x4CAE, {0x87, 0xA3, 0xEE, 0xCB, 0xB4, 0x68, 0xA9, 0xE1}};
constexpr Guid kAwayMode = {
    0x98A7F580, 0x01F7, 0x48AA, {0x9C, 0x0F, 0x44, 0x35, 0x2C, 0x29, 0xE5, 0xC0}};
constexpr Guid kPlayback = {
    0x34C7B99F, 0x9A6D, 0x4B3C, {0x8D, 0xC7, 0xB6, 0x69, 0x3B, 0x78, 0xCE, 0xF4}};
constexpr Guid kPlaybackQuality = {
    0x5C67A112, 0xA4C9, 0x483F, {0xB4, 0xA7, 0x1D, 0x47, 0x3B, 0xEC, 0xAF, 0xDC}};
constexpr Guid kPersonality = {
    0x245D8541, 0x3943, 0x4422, {0xB0, 0x25, 0x13, 0xA7, 0x84, 0xF6, 0x79, 0xB7}};
constexpr Guid kPowerSaver = {
    0xA1841308, 0x3541, 0x4FAB, {0xBC, 0x81, 0xF7, 0x15, 0x56, 0xF2, 0x0B, 0x4A}};
constexpr Guid kMultimedia = {
    0x9596FB26, 0x9850, 0x41FD, {0xAC, 0x3E, 0xF7, 0xC3, 0xC0, 0x0A, 0xFD, 0x4B}};

// Keeps what a device would hear.
struct Receiver : NotificationReceiver {
  Receiver() { AttachObject(this, nullptr, kNotifyPower); }
  ~Receiver() override { DetachObject(this, nullptr, kNotifyPower); }
  void HandleNotification(DeviceNotification& notification) override {
    ++count;
    last = *notification.power;
  }
  u32 count = 0;
  PowerStateRecord last;
};

class PowerServicesTest : public testing::Test {
 protected:
  PowerServicesTest() {
    settings.values[kSetting_EnabledPowerServices] = 0xFF;
    settings.values[kSetting_EnableROZQueues] = 1;
  }
  ~PowerServicesTest() override {
    Machine& machine = GetMachine();
    machine.hasPowerNotifications = true;
    machine.power = {};
    machine.powerScheme = {};
    machine.powerSettings = {};
  }

  DriverSettings settings;
  Receiver receiver;
};

TEST_F(PowerServicesTest, EachChangeReachesTheDevices) {
  const u32 onBattery = 1, percent = 40;
  const struct {
    const char* name;
    Guid setting;
    const void* data;
    u32 bytes;
    i32 PowerStateRecord::*field;
    i32 expected;
  } cases[] = {
      {"power source", kSource, &onBattery, 4, &PowerStateRecord::onAcPower, 0},
      {"battery", kBattery, &percent, 4, &PowerStateRecord::batteryPercent, 40},
      {"battery, value cut off", kBattery, &onBattery, 1, &PowerStateRecord::batteryPercent, 40},
      {"playback", kPlayback, &kPlaybackQuality, 16, &PowerStateRecord::videoPlaybackMode, 3},
      {"unknown playback", kPlayback, &kSource, 16, &PowerStateRecord::videoPlaybackMode, 3},
      {"scheme", kPersonality, &kPowerSaver, 16, &PowerStateRecord::schemeMode, 1},
      {"scheme, value cut off", kPersonality, &kSource, 15, &PowerStateRecord::schemeMode, 1},
      {"away mode", kAwayMode, &percent, 4, &PowerStateRecord::batteryPercent, 40},
  };
  PowerServices power;
  EXPECT_EQ(power.Register(settings), kResultOk);
  u32 heard = 0;
  for (const auto& change : cases) {
    EXPECT_EQ(SendPowerSetting(change.setting, change.data, change.bytes), 1u) << change.name;
    EXPECT_EQ(receiver.count, ++heard) << change.name;
    EXPECT_EQ(receiver.last.*change.field, change.expected) << change.name;
  }
  power.Unregister();
  EXPECT_EQ(CountPowerRegistrations(), 0u);
}

TEST_F(PowerServicesTest, ReadsTheValuesWhenTheSystemSendsNone) {
  Machine& machine = GetMachine();
  machine.hasPowerNotifications = false;
  machine.power = {.acLine = 0, .batteryPercent = 70};
  machine.powerScheme = kPowerSaver;
  machine.powerSettings = {{kMultimedia, kPlayback, 0, 2}};  // best quality on mains only

  PowerServices power;
  power.Register(settings);
  EXPECT_EQ(receiver.count, 1u);
  EXPECT_EQ(receiver.last.onAcPower, 0);
  EXPECT_EQ(receiver.last.batteryPercent, 70);
  EXPECT_EQ(receiver.last.videoPlaybackMode, 1);
  EXPECT_EQ(receiver.last.schemeMode, 1);
}

TEST_F(PowerServicesTest, ListenerHasWhatTheSettingsAllow) {
  settings.values[kSetting_EnabledPowerServices] = 160;
  {
    SystemEventListener listener;
    EXPECT_EQ(listener.Initialize(settings), kResultOk);
    EXPECT_NE(listener.queues, nullptr);
    EXPECT_EQ(CountPowerRegistrations(), 2u);
  }
  EXPECT_EQ(CountPowerRegistrations(), 0u);

  settings.values[kSetting_EnabledPowerServices] = 0;
  settings.values[kSetting_EnableROZQueues] = 0;
  SystemEventListener idle;
  EXPECT_EQ(idle.Initialize(settings), kResultOk);
  EXPECT_EQ(idle.queues, nullptr);
  EXPECT_EQ(idle.power, nullptr);
}

}  // namespace
}  // namespace roz
