#include "encode/engine/resource_use.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// A host that counts what is open, and may refuse.
struct CountedAccess : ResourceAccess {
  Result BeginAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                     u32 count) override {
    last.assign(entries, entries + count);
    openCount += !refuses;
    return refuses ? kResultFailed : kResultOk;
  }
  Result EndAccess(VideoDevice*, EngineKind, const ResourceAccessEntry*, u32) override {
    --openCount;
    return kResultOk;
  }
  bool refuses = false;
  i32 openCount = 0;
  std::vector<ResourceAccessEntry> last;
};

struct ProtectedContext : FakeDeviceContext {
  using FakeDeviceContext::FakeDeviceContext;
  void SetProtectedMode(bool on) override { isProtected = on; }
  bool isProtected = false;
};

struct ResourceUseTest : testing::Test {
  ResourceUseTest() {
    auto owned = std::make_unique<ProtectedContext>(device, kEngineMain);
    context = owned.get();
    device.GetWriter(kEngineMain)->context = std::move(owned);
    device.resourceAccess = std::make_unique<CountedAccess>();
    access = static_cast<CountedAccess*>(device.resourceAccess.get());
    for (VideoResource** const picture : {&own, &theirs}) {
      device.CreateDefaultResource(picture, 64, 32, ResourceFormat::NV12);
    }
  }
  ~ResourceUseTest() override {
    for (VideoResource* const picture : {own, theirs}) device.DestroyResource(picture);
  }

  FakeVideoDevice device;
  ProtectedContext* context = nullptr;
  CountedAccess* access = nullptr;
  VideoResource *own = nullptr, *theirs = nullptr;
};

TEST_F(ResourceUseTest, ACopyWaitsForOthersAndTheyForIt) {
  for (const bool isProtected : {false, true}) {
    device.fences.clear();
    own->protectedContent = theirs->protectedContent = isProtected;
    {
      const EncoderCopy copy(&device, own, theirs);
      EXPECT_EQ(context->isProtected, isProtected);
      EXPECT_EQ(access->openCount, 1);
      ASSERT_EQ(access->last.size(), 2u);
      for (const ResourceAccessEntry& entry : access->last) {
        EXPECT_EQ(entry.read, entry.resource == theirs);
      }
      ASSERT_EQ(device.fences.size(), 2u);
      EXPECT_EQ(device.fences[0].kind, FenceEvent::kWaitToRead);
      EXPECT_EQ(device.fences[0].resource, theirs);
      EXPECT_EQ(device.fences[1].kind, FenceEvent::kWaitToWrite);
      EXPECT_EQ(device.fences[1].resource, own);
    }
    ASSERT_EQ(device.fences.size(), 4u);
    EXPECT_EQ(device.fences[2].kind, FenceEvent::kRead);
    EXPECT_EQ(device.fences[3].kind, FenceEvent::kWritten);
    EXPECT_FALSE(context->isProtected);
    EXPECT_EQ(access->openCount, 0);
  }
}

TEST_F(ResourceUseTest, TheHostHearsOfNoEndThatItRefusedToBegin) {
  access->refuses = true;
  const ResourceAccessEntry entries[] = {{.resource = theirs, .read = true}};
  { const ResourceUse use(&device, *context, entries); }
  EXPECT_EQ(access->openCount, 0);
  EXPECT_EQ(device.fences.size(), 2u);
}

}  // namespace
}  // namespace roz
