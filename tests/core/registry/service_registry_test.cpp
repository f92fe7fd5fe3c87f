#include "core/registry/service_registry.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "core/os/os_thread.h"
#include "core/registry/handle_table.h"
#include "core/registry/scoped_device_guard.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

struct Receiver : NotificationReceiver {
  void HandleNotification(DeviceNotification& notification) override {
    targets.push_back(notification.target);
    if (onNotification) onNotification(notification);
  }
  std::vector<VideoDevice*> targets;
  std::function<void(DeviceNotification&)> onNotification;
};

using Targets = std::vector<VideoDevice*>;

TEST(HandleTable, ReusesNumbersOnlyAfterTheUnusedOnes) {
  HandleTable<int, 3> table;
  EXPECT_EQ(table.GetAt(0), nullptr);
  EXPECT_EQ(table.Add(10), 0u);
  EXPECT_EQ(table.Add(11), 1u);
  table.RemoveAt(1);
  table.RemoveAt(0);
  table.RemoveAt(0);
  EXPECT_TRUE(table.IsEmpty());
  for (const u32 expected : {2, 1, 0, 3, 4, 5, 6}) EXPECT_EQ(table.Add(20), expected);
  EXPECT_EQ(table.GetCapacity(), 12u);
  EXPECT_EQ(*table.GetAt(6), 20);
  EXPECT_EQ(table.GetAt(7), nullptr);
}

TEST(ServiceRegistry, DeliversToTheOwnersThatAreMeant) {
  FakeVideoDevice a, b;
  Receiver both, onlyB;
  AttachObject(&both, &a, kNotifyUnderlayState);
  AttachObject(&both, &b, kNotifyUnderlayState);
  AttachObject(&onlyB, &b, kNotifyUnderlayState);
  AttachObject(&onlyB, &b, kNotifyUnderlayReset);

  DeviceNotification everybody = {.kind = kNotifyUnderlayState};
  PostDeviceRequest(everybody);
  EXPECT_EQ(everybody.target, nullptr);
  EXPECT_EQ(both.targets, (Targets{&a, &b}));
  EXPECT_EQ(onlyB.targets, Targets{&b});

  DeviceNotification forA = {.kind = kNotifyUnderlayState, .target = &a};
  PostDeviceRequest(forA);
  EXPECT_EQ(both.targets, (Targets{&a, &b, &a}));
  EXPECT_EQ(onlyB.targets, Targets{&b});

  DetachObject(&both, &a, kNotifyUnderlayState);
  DetachObject(&both, &a, kNotifyUnderlayState);
  PostDeviceRequest(everybody);
  EXPECT_EQ(both.targets, (Targets{&a, &b, &a, &b}));

  DetachObject(&both, &b, kNotifyUnderlayState);
  EXPECT_EQ(both.GetSlot(kNotifyUnderlayState), kNoSlot);
  DetachObject(&onlyB, &b, kNotifyUnderlayState);
  DetachObject(&onlyB, &b, kNotifyUnderlayReset);
}

TEST(ServiceRegistry, ReceiversMayAttachAndDetach) {
  FakeVideoDevice device;
  Receiver first, second;
  std::vector<Receiver> added(120);  // the table grows meanwhile
  AttachObject(&first, &device, kNotifyUnderlayReset);
  AttachObject(&second, &device, kNotifyUnderlayReset);
  first.onNotification = [&](DeviceNotification&) {
    DetachObject(&first, &device, kNotifyUnderlayReset);
    DetachObject(&second, &device, kNotifyUnderlayReset);
    for (Receiver& object : added) AttachObject(&object, &device, kNotifyUnderlayReset);
  };
  DeviceNotification notification = {.kind = kNotifyUnderlayReset};
  PostDeviceRequest(notification);
  EXPECT_EQ(first.targets.size(), 1u);
  EXPECT_TRUE(second.targets.empty());
  for (Receiver& object : added) DetachObject(&object, &device, kNotifyUnderlayReset);
}

// Hands what it hears to the device, as decoders and processors do.
struct GuardedObject : Receiver {
  GuardedObject(VideoDevice* device, NotificationKind kind) : device(device), kind(kind) {
    onNotification = [device](DeviceNotification& heard) { device->SetEventState(heard); };
    AttachObject(this, device, kind);
  }
  ~GuardedObject() override { DetachObject(this, device, kind); }
  VideoDevice* const device;
  const NotificationKind kind;
};

TEST(ScopedDeviceGuard, OperationsOfOneKindNeverOverlap) {
  constexpr u32 kRounds = 200;
  FakeVideoDevice device;
  for (const NotificationKind kind : {kNotifyBlt, kNotifyDecodeEndFrame, kNotifyDecodeCreate}) {
    const GuardedObject filed(&device, kind);
    u32 inside = 0, overlaps = 0, done = 0;  // unguarded on purpose
    const auto work = [&] {
      for (u32 i = 0; i < kRounds; ++i) {
        // Objects come and go inside the operation.
        const ScopedDeviceGuard guard(&device, kind);
        const GuardedObject created(&device, kind);
        overlaps += inside++;
        os::Sleep(0);
        --inside;
        ++done;
      }
    };
    OsThread threads[3];
    for (OsThread& thread : threads) ASSERT_TRUE(thread.Start(work));
    for (OsThread& thread : threads) thread.WaitForExit();
    EXPECT_EQ(overlaps, 0u);
    EXPECT_EQ(done, 3 * kRounds);
  }
}

TEST(ScopedDeviceGuard, EndsAlsoWithoutTheObjectThatHeardItBegin) {
  FakeVideoDevice device;
  auto filed = std::make_unique<GuardedObject>(&device, kNotifyDecodeCreate);
  Receiver watcher;
  std::vector<bool> heard;
  watcher.onNotification = [&](DeviceNotification& now) { heard.push_back(now.busy); };
  AttachObject(&watcher, &device, kNotifyDecodeCreate);
  {
    const ScopedDeviceGuard guard(&device, kNotifyDecodeCreate);
    filed.reset();
    // The host comes back into the library before the operation has ended.
    const ScopedDeviceGuard nested(&device, kNotifyDecodeCreate);
    const ScopedDeviceGuard otherKind(&device, kNotifyBlt);
  }
  EXPECT_EQ(heard, (std::vector<bool>{true, false}));
  { const ScopedDeviceGuard next(&device, kNotifyDecodeCreate); }
  EXPECT_EQ(heard.size(), 4u);
  DetachObject(&watcher, &device, kNotifyDecodeCreate);
}

}  // namespace
}  // namespace roz
