#include "core/resource/underlay_registration.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/adapter/platform_info.h"
#include "core/registry/service_registry.h"
#include "core/resource/surface_notifier.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

class RecordingNotifier : public SurfaceNotifier {
 public:
  Result NotifySurface(VideoDevice*, VideoResource*, u32 value) override {
    if (fails) return kResultFailed;
    states.push_back(value);
    return kResultOk;
  }
  bool fails = false;
  std::vector<u32> states;
};

class Underlay : public testing::Test {
 protected:
  Underlay() {
    device.shell->gpu = &GetGpu(GpuVariant::k135c);
    device.shell->platform->adapter.hasUnderlay = 1;
    device.shell->surfaceNotifier = std::make_unique<RecordingNotifier>();
    resource = Create(ResourceFormat::NV12);
  }
  ~Underlay() override {
    resource->ReleaseResources(&device);
    device.DestroyResource(resource);
  }

  VideoResource* Create(ResourceFormat format) {
    VideoResource* created = nullptr;
    device.CreateDefaultResource(&created, 32, 16, format);
    created->underlayCandidateA = created->underlayCandidateB = true;
    return created;
  }
  void Post(NotificationKind kind, u32 state) {
    DeviceNotification notification = {.kind = kind, .value = state};
    PostDeviceRequest(notification);
  }
  RecordingNotifier& GetNotifier() {
    return static_cast<RecordingNotifier&>(*device.shell->surfaceNotifier);
  }

  FakeVideoDevice device;
  VideoResource* resource = nullptr;
};

TEST_F(Underlay, ReportsEachStateOnce) {
  ASSERT_EQ(resource->EnsureUnderlayRegistration(&device), kResultOk);
  EXPECT_EQ(resource->EnsureUnderlayRegistration(&device), kResultFailed);
  ASSERT_NE(resource->GetUnderlayRegistration(), nullptr);
  EXPECT_EQ(resource->GetUnderlayRegistration()->GetState(), kUnderlayRefused);  // nobody permits

  GetNotifier().fails = true;
  resource->UpdateUnderlay(&device, false);
  GetNotifier().fails = false;
  for (u32 i = 0; i < 2; ++i) resource->UpdateUnderlay(&device, false);
  Post(kNotifyUnderlayState, kUnderlayPermitted);
  resource->UpdateUnderlay(&device, false);
  Post(kNotifyUnderlayReset, 5);
  resource->UpdateUnderlay(&device, false);
  resource->UpdateUnderlay(&device, true);
  EXPECT_EQ(GetNotifier().states, (std::vector<u32>{kUnderlayRefused, kUnderlayPermitted, 5}));
}

TEST_F(Underlay, OnlyWhereItCanBeShown) {
  resource->underlayCandidateB = false;
  EXPECT_EQ(resource->EnsureUnderlayRegistration(&device), kResultOk);
  EXPECT_EQ(resource->GetUnderlayRegistration(), nullptr);
  resource->underlayCandidateB = true;
  device.SetSetting(kSetting_UnderlayHWSupport, 0);
  EXPECT_EQ(resource->EnsureUnderlayRegistration(&device), kResultOk);
  EXPECT_EQ(resource->GetUnderlayRegistration(), nullptr);

  device.SetSetting(kSetting_UnderlayHWSupport, 1);
  VideoResource* const planar = Create(ResourceFormat::YV12);
  ASSERT_EQ(planar->EnsureUnderlayRegistration(&device), kResultOk);
  planar->UpdateUnderlay(&device, true);
  EXPECT_TRUE(GetNotifier().states.empty());
  planar->ReleaseResources(&device);
  device.DestroyResource(planar);
}

TEST_F(Underlay, HearsNothingWhenNotificationsAreOff) {
  device.SetSetting(kSetting_EnableUnderlayEvents, 0);
  ASSERT_EQ(resource->EnsureUnderlayRegistration(&device), kResultOk);
  Post(kNotifyUnderlayState, 5);
  EXPECT_EQ(resource->GetUnderlayRegistration()->GetState(), kUnderlayRefused);
}

TEST_F(Underlay, HearsNothingAfterItsEnd) {
  ASSERT_EQ(resource->EnsureUnderlayRegistration(&device), kResultOk);
  UnderlayRegistration* const registration = resource->GetUnderlayRegistration();
  registration->Unregister(&device);
  Post(kNotifyUnderlayState, 5);
  EXPECT_EQ(registration->GetState(), kUnderlayRefused);
}

}  // namespace
}  // namespace roz
