/*
 * Checks what goes on around a copy into the encoder's picture and what the copy asks of the
 * blitter: host access, fences and protected mode, then colours, rectangles and sample positions.
 * The fixture puts a recording context and host into a fake device, and some tests add a blitter
 * that records the one call they look at. The last test has a device of its own and reads the
 * arguments written for the GPU.
 */
#include "encode/engine/resource_use.h"

#include <gtest/gtest.h>

#include <cstring>
#include <tuple>
#include <vector>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "core/video/surface_blitter.h"
#include "gpu/byte_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "tests/compute/compute_device.h"

namespace roz {
namespace {

// A host that counts what is open, and may refuse.
struct CountedAccess : ResourceAccess {
  Result BeginAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                     u32 count) override {
    last.assign(entries, entries + count);
    // A refused begin isn't counted, so an end that follows it all the same shows as -1.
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

// What a test doesn't expect fails.
struct RefusingBlitter : SurfaceBlitter {
  Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                     const FloatRect&, const BlitParams&) override {
    return kResultFailed;
  }
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
    return kResultFailed;
  }
};

struct ResourceUseTest : testing::Test {
  ResourceUseTest() {
    // The device owns both fakes; the raw pointers are for looking into them and hold only as long
    // as it lives.
    auto owned = std::make_unique<ProtectedContext>(device, kEngineMain);
    context = owned.get();
    device.GetWriter(kEngineMain)->context = std::move(owned);
    device.resourceAccess = std::make_unique<CountedAccess>();
    access = static_cast<CountedAccess*>(device.resourceAccess.get());
    for (VideoResource** const picture : {&own, &theirs}) {
      device.CreateDefaultResource(picture, 64, 32, ResourceFormat::NV12);
    }
  }
  // This body runs before the members go, so the device still exists when it takes the pictures
  // back.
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
      // The constructor begins the access and the destructor ends it, so the inner scope parts
      // what must hold during the copy from what comes after.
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
  struct Blitter : RefusingBlitter {
    Result BltWithFormats(VideoDevice*, VideoResource*, VideoResource*, const FloatRect*,
                          const FloatRect*, const BlitParams& params) override {
      matrixId = params.matrix != nullptr ? i32(params.matrix->matrixId) : -1;
      return kResultOk;
    }
    i32 matrixId = 0;
  };
  auto owned = std::make_unique<Blitter>();
  const Blitter& blitter = *owned;
  device.surfaceBlitter = std::move(owned);
  // Only the source's recorded size changes, not its memory, which will do because this blitter
  // touches no pixels. The size asked for stays 1920x1088, so a different matrix can come only
  // from the source.
  const auto copy = [&](u32 width, u32 height) {
    theirs->width = width;
    theirs->height = height;
    EXPECT_EQ(EncoderCopy(&device, own, theirs).Copy(1920, 1088), kResultOk);
    return blitter.matrixId;
  };
  // YUV to YUV needs no matrix. The -1 also shows that the blitter was called, as its matrixId
  // starts with 0.
  EXPECT_EQ(copy(960, 450), -1);
  theirs->format = ResourceFormat::ARGB8888;
  EXPECT_EQ(copy(960, 450), i32(kMatrixToBt601));
  EXPECT_EQ(copy(960, 464), i32(kMatrixToBt709));
  // The format goes back to the one the picture was created with before the fixture destroys it.
  theirs->format = ResourceFormat::NV12;
}

// Fields of 22 rows have five of chroma, which six would belong to.
TEST_F(ResourceUseTest, FieldsAreNotStretched) {
  struct Blitter : RefusingBlitter {
    Result ConvertSurfaceRect(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                              const FloatRect* toRect, const FloatRect* fromRect,
                              const BlitParams&) override {
      // Between two surfaces nothing may be scaled. Calls within one surface are let off, since
      // filling an edge stretches its last samples.
      if (to != from) {
        EXPECT_EQ(*toRect, *fromRect);
      }
      filled.push_back(*toRect);
      return kResultOk;
    }
    std::vector<FloatRect> filled;
  };
  auto owned = std::make_unique<Blitter>();
  const Blitter& blitter = *owned;
  device.surfaceBlitter = std::move(owned);
  device.DestroyResource(theirs);
  device.CreateDefaultResource(&theirs, 64, 22, ResourceFormat::NV12);
  EXPECT_EQ(EncoderCopy(&device, own, theirs).Copy(64, 22, kBottomField), kResultOk);
  // A rectangle is left, top, right and bottom. A field of 22 rows has 11 of luma and, as 11 / 2
  // rounds down, 5 of chroma; the rows below, up to the 32 and 16 of the target, take a second
  // call for each plane.
  EXPECT_EQ(blitter.filled, (std::vector<FloatRect>{
                                {0, 0, 64, 11}, {0, 11, 64, 32}, {0, 0, 32, 5}, {0, 5, 32, 16}}));
}

TEST_F(ResourceUseTest, BlackIsBlackInEachFormat) {
  struct Blitter : RefusingBlitter {
    Result ColorFillImpl(VideoDevice*, VideoResource*, u32 value, const FloatRect&) override {
      color = value;
      return kResultOk;
    }
    // No case expects 1, so the first can't pass without a fill.
    u32 color = 1;
  };
  auto owned = std::make_unique<Blitter>();
  const Blitter& blitter = *owned;
  device.surfaceBlitter = std::move(owned);
  using enum ResourceFormat;
  // Video black in YUV is 16 for luma and 128 for both chroma parts, here 0x10, 0x80 and 0x80, for
  // P010 too; in RGB it is 0.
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
  // The refusal doesn't keep the fences away: the one entry still brings its two events.
  EXPECT_EQ(device.fences.size(), 2u);
}

// The GPU, what is copied, and whether rows or columns are missing.
class EncoderCopyEdges
    : public testing::TestWithParam<std::tuple<GpuVariant, ResourceFormat, PlaneSetKind, bool>> {};
INSTANTIATE_TEST_SUITE_P(Copies, EncoderCopyEdges,
                         testing::Combine(testing::Values(GpuVariant::k142b, GpuVariant::k143a),
                                          testing::Values(ResourceFormat::NV12,
                                                          ResourceFormat::XRGB8888),
                                          testing::Values(kFrame, kBottomField), testing::Bool()));

// What enlarges a part mixes in what lies behind it, and that is what the memory held before.
TEST_P(EncoderCopyEdges, GoOnFromTheirLastSampleAlone) {
  const auto [variant, format, kind, isRow] = GetParam();
  // With isRow the picture has 22 rows for 32 and all its columns, else 60 columns for 64 and all
  // its rows. A bottom field comes from a picture twice as high, so that the field itself has
  // these rows.
  const u32 width = isRow ? 64 : 60, height = isRow ? 22 : 32, fields = kind == kFrame ? 1 : 2;
  ComputeDevice device(variant);
  device.blitsOnCpu = false;
  device.surfaceBlitter->CreateOperationTable(&device);
  VideoResource *own = nullptr, *theirs = nullptr;
  device.CreateDefaultResource(&own, 64, 32, ResourceFormat::NV12);
  device.CreateDefaultResource(&theirs, width, fields * height, format);
  {
    const EncoderCopy copy(&device, own, theirs);
    ASSERT_EQ(copy.Copy(64, fields * 32, kind), kResultOk);

    // Where the last pass, that for chroma, begins to read, and how far it goes.
    f32 begin = 0, length = 0, planeSize = isRow ? 16 : 32;
    if (variant == GpuVariant::k143a) {
      constexpr u32 kLength = 32, kBegin = 40, kNext = 4;  // words of the kernel's arguments
      const u8* const arguments = FindConstants(device, device.submissions.back(), 1);
      std::memcpy(&begin, arguments + 4 * (kBegin + kNext * isRow), sizeof(begin));
      length = f32(arguments[4 * (kLength + kNext * isRow)]);
    } else {
      f32 corners[4][4];  // the place, and that in the texture
      const RecycledBufferList& buffers = *device.GetWriter(kEngineMain)->buffers;
      // The corners take 4 * 4 * 4 = 64 bytes, but their block starts 256 before the end of what
      // is used.
      std::memcpy(corners, GetBufferSurface(buffers.current)->cpuAddress + buffers.usedBytes - 256,
                  sizeof(corners));
      begin = corners[0][2 + isRow];
      length = corners[2][2 + isRow] - begin;
      if (isRow) planeSize = 11;  // it sees no more of it
    }
    // Places are fractions of the plane. Of 60 columns chroma has 30, the last centred at 29.5, so
    // begin is 29.5 / 32 = 0.921875; of 22 rows it has 11, the last centred at 10.5. At a centre,
    // linear filtering mixes in no neighbour.
    EXPECT_FLOAT_EQ(begin * planeSize, isRow ? 10.5f : 29.5f);
    // With no length, every missing sample is read from that same place.
    EXPECT_NEAR(length, 0, 1e-6);
  }
  device.DestroyResource(own);
  device.DestroyResource(theirs);
}

}  // namespace
}  // namespace roz
