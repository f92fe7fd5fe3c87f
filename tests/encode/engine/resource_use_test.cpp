#include "encode/engine/resource_use.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "core/video/surface_blitter.h"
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

// Padding makes it larger than pictures of standard definition are.
TEST_F(ResourceUseTest, RgbBecomesTheYuvOfThePicturesOwnSize) {
  struct Blitter : SurfaceBlitter {
    Result BltWithFormats(VideoDevice*, VideoResource*, VideoResource*, const FloatRect*,
                          const FloatRect*, const BlitParams& params) override {
      matrixId = params.matrix != nullptr ? i32(params.matrix->matrixId) : -1;
      return kResultOk;
    }
    Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                       const FloatRect&, const BlitParams&) override {
      return kResultFailed;
    }
    Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
      return kResultFailed;
    }
    i32 matrixId = 0;
  };
  auto owned = std::make_unique<Blitter>();
  const Blitter& blitter = *owned;
  device.surfaceBlitter = std::move(owned);
  const auto copy = [&](u32 width, u32 height) {
    const FloatRect rect = FloatRect::FromSize(width, height);
    EXPECT_EQ(EncoderCopy(&device, own, theirs).Copy(rect, rect), kResultOk);
    return blitter.matrixId;
  };
  EXPECT_EQ(copy(960, 450), -1);
  theirs->format = ResourceFormat::ARGB8888;
  EXPECT_EQ(copy(960, 450), i32(kMatrixToBt601));
  EXPECT_EQ(copy(960, 464), i32(kMatrixToBt709));
  theirs->format = ResourceFormat::NV12;
}

TEST_F(ResourceUseTest, BlackIsBlackInEachFormat) {
  struct Blitter : SurfaceBlitter {
    Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                       const FloatRect&, const BlitParams&) override {
      return kResultFailed;
    }
    Result ColorFillImpl(VideoDevice*, VideoResource*, u32 value, const FloatRect&) override {
      color = value;
      return kResultOk;
    }
    u32 color = 1;
  };
  auto owned = std::make_unique<Blitter>();
  const Blitter& blitter = *owned;
  device.surfaceBlitter = std::move(owned);
  using enum ResourceFormat;
  for (const auto& [format, color] : {std::pair{NV12, 0x108080u},
                                      {NV12Tiled, 0x108080u},
                                      {P010, 0x108080u},
                                      {ARGB8888, 0u},
                                      {ABGR8888, 0u},
                                      {R16G16B16A16F, 0u}}) {
    own->format = format;
    FillWithBlack(&device, own);
    EXPECT_EQ(blitter.color, color) << u32(format);
  }
  own->format = NV12;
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
