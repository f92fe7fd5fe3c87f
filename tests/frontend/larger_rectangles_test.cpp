#include <gtest/gtest.h>

#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "d3d11/device/device_creation.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/complaints.h"
#include "standin/dx11_host.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

// Rectangles of applications may be larger than the pictures that they are
// about. The stand-in GPU sees whether anything is read or written beyond them.
namespace roz {
namespace {

// The tests pass the address of left as the start of four integers, so the order of the members
// and their being adjacent matter.
struct Rect {
  i32 left, top, right, bottom;
};

constexpr u32 kWidth = 64, kHeight = 32;
// The largest i32: adding anything to such an edge overflows, and a size taken from it is far
// beyond any picture.
constexpr i32 kFar = 0x7FFFFFFF;

constexpr Rect kWhole = {0, 0, kWidth, kHeight};
// The target limits what may be drawn, from is cut out of the source, and to is the place where it
// lands. Fills use target alone, copies use from and to.
struct Request {
  const char* name;
  Rect target, from, to;
};
// Cutting one rectangle has to cut its partner in proportion. In "place around the target" a
// source of 64 x 32 is spread over 192 x 96, three times its size, so the target's corner at 0, 0
// shows the source near 21, 11. In "source partly before the picture" just the lower right quarter
// of the source exists, which belongs to 32, 16 to 64, 32 of the place.
constexpr Request kRequests[] = {
    {"whole", kWhole, kWhole, kWhole},
    {"high target", {0, 0, 64, 4096}, kWhole, kWhole},
    {"high target and place", {0, 0, 64, 4096}, kWhole, {0, 0, 64, 4096}},
    {"endless target", {0, 0, kFar, kFar}, kWhole, {0, 0, kFar, kFar}},
    {"high place", kWhole, kWhole, {0, 0, 64, 128}},
    {"place beside the target", kWhole, kWhole, {100, 40, 164, 72}},
    {"place partly before the target", kWhole, kWhole, {-32, -16, 32, 16}},
    {"place around the target", {-64, -64, 512, 512}, kWhole, {-64, -32, 128, 64}},
    {"high source", kWhole, {0, 0, 64, 128}, kWhole},
    {"endless source", kWhole, {0, 0, kFar, kFar}, kWhole},
    {"source partly before the picture", kWhole, {-32, -16, 32, 16}, kWhole},
    {"source beside the picture", kWhole, {64, 0, 128, 32}, kWhole},
    {"all of them", {-5, -7, 300, 200}, {-9, 3, 90, 77}, {-50, 6, 500, 90}},
    {"no source", kWhole, {5, 5, 5, 5}, kWhole},
    {"nothing", {10, 10, 10, 10}, {5, 5, 5, 5}, {7, 7, 7, 7}},
    {"exchanged edges", {64, 32, 0, 0}, {64, 32, 0, 0}, {64, 32, 0, 0}}};

class OnEveryGpu : public testing::TestWithParam<u32> {
 protected:
  // Runs before the test body creates its host, so each variant starts without stored settings.
  OnEveryGpu() { GetMachine().registry[kAdapterRegistryPath] = {}; }
  const GpuVariant variant = GpuVariant(GetParam());
};

// --- Direct3D 9

constexpr u32 kNv12 = MakeFourCc("NV12"), kAyuv = MakeFourCc("AYUV");

TEST_P(OnEveryGpu, DrawsNothingBeyondPicturesOfDirect3D9) {
  // The numbers count up from 76 in the order of the host's function table. The order of use is
  // another: begin, set target, blt, end.
  enum Entry : u32 { kCreate = 76, kDestroy, kBegin, kEnd, kSetTarget, kBlt };
  Dx9Host host(mmdllInitUMDFuncs, variant);
  ASSERT_TRUE(host.CreateDevice());
  const D3DDDI_VIDEODESC video = {kWidth, kHeight, 2, kNv12, {30, 1}, {60, 1}};
  Guid guids[16];
  u32 offered = 0;
  // The first query gives the number of processors, the second their ids. The loop below indexes
  // guids up to that number, so it relies on there being at most 16.
  VideoCapsRequest caps = {kCapsProcessorCount, &video, &offered, sizeof(offered)};
  host.library.queryShellVideoCaps(host.shell, &caps);
  caps = {kCapsProcessorCount + 1, &video, guids, sizeof(guids)};
  host.library.queryShellVideoCaps(host.shell, &caps);

  const u32 from = host.CreateResource(kNv12, kWidth, kHeight, kResourceDecodeTarget);
  const u32 substream = host.CreateResource(kAyuv, kWidth, kHeight, 0);
  for (const u32 format : {u32(kD3dX8R8G8B8), kNv12}) {
    const u32 to = host.CreateResource(format, kWidth, kHeight, kResourceProcessorTarget);
    for (u32 i = 0; i < offered; ++i) {
      D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {
          .guid = &guids[i], .video = video, .targetFormat = format, .subStreamCount = 1};
      // Not every processor takes every target format. A refused combination is skipped and has
      // nothing to destroy.
      if (host.Call(kCreate, &create) != 0) continue;
      i64 time = 0;
      for (const Request& request : kRequests) {
        for (const u32 count : {1u, 2u}) {
          SCOPED_TRACE(testing::Message() << request.name << ", processor " << i << ", samples "
                                          << count << ", format " << format);
          // 1.0 in fixed point with 16 fractional bits, which makes the samples fully opaque.
          constexpr i32 kOne = 0x10000;
          const auto& [name, target, source, place] = request;
          // Both samples are always filled in and sampleCount decides whether the second, the AYUV
          // substream, is used. It gets the same rectangles, so both paths meet the same edges.
          const DxvaVideoSample samples[] = {
              {.start = time,
               .end = time + 1,
               .format = 2,
               .hostResource = from,
               .source = {source.left, source.top, source.right, source.bottom},
               .destination = {place.left, place.top, place.right, place.bottom},
               .planarAlpha = kOne},
              {.start = time,
               .end = time + 1,
               .format = 7,
               .hostResource = substream,
               .source = {source.left, source.top, source.right, source.bottom},
               .destination = {place.left, place.top, place.right, place.bottom},
               .planarAlpha = kOne}};
          const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET set = {create.processor, to, 0};
          const D3DDDIARG_VIDEOPROCESSBLT blt = {
              .targetFrame = time++,
              .processor = create.processor,
              .target = {target.left, target.top, target.right, target.bottom},
              .procAmp = {0, kOne, 0, kOne},
              .alpha = kOne,
              .samples = samples,
              .sampleCount = count};
          const D3DDDIARG_VIDEOPROCESSENDFRAME end = {create.processor};
          EXPECT_EQ(host.Call(kBegin, create.processor), 0);
          EXPECT_EQ(host.Call(kSetTarget, &set), 0);
          EXPECT_EQ(host.Call(kBlt, &blt), 0);
          EXPECT_EQ(host.Call(kEnd, &end), 0);
          // Accesses can be judged once the work has run, so the complaints are taken after this.
          // Doing so for every request keeps a failure under the trace that names it.
          host.engines.FinishAll();
          for (const std::string& complaint : TakeComplaints()) ADD_FAILURE() << complaint;
        }
      }
      host.Call(kDestroy, create.processor);
    }
  }
}

TEST_P(OnEveryGpu, CopiesAndFillsNothingBeyondPicturesOfTheHost) {
  Dx9Host host(mmdllInitUMDFuncs, variant);
  ASSERT_TRUE(host.CreateDevice());
  constexpr u32 kFormats[] = {kD3dX8R8G8B8, kNv12, MakeFourCc("YUY2"), MakeFourCc("YV12")};
  // Each format comes twice, in full size and one pixel smaller both ways: i = 3 is NV12 with 63 x
  // 31.
  for (u32 i = 0; i < 2 * std::size(kFormats); ++i) {
    const u32 toFormat = kFormats[i / 2], missing = i % 2;  // odd sizes leave no chroma at the end
    const u32 to = host.CreateResource(toFormat, kWidth - missing, kHeight - missing, 0);
    for (const Request& request : kRequests) {
      SCOPED_TRACE(testing::Message()
                   << request.name << ", format " << toFormat << ", missing " << missing);
      // The fill gets a pointer to the rectangle's four integers, not a copy of them.
      const HostFillArguments fill = {sizeof(fill), &request.target.left, to, 0, 0x808080};
      HostRequestStatus status = {};
      host.library.colorFill(host.device, &fill, &status);
      for (const u32 fromFormat : kFormats) {
        const u32 from = host.CreateResource(fromFormat, kWidth, kHeight, 0);
        HostBltArguments blt = {
            .size = sizeof(blt), .from = host.GetWrapper(from), .to = host.GetWrapper(to)};
        std::copy_n(&request.from.left, 4, blt.fromRect);
        std::copy_n(&request.to.left, 4, blt.toRect);
        // The status is not checked, so a copy between formats may also be declined. What counts
        // is that nothing outside the pictures is touched.
        host.library.blt(host.device, &blt, &status);
        host.engines.FinishAll();
        for (const std::string& complaint : TakeComplaints()) ADD_FAILURE() << complaint;
        // The source may go only after the engines have finished, as the copy reads from it until
        // then.
        host.DestroyResource(from);
      }
    }
  }
}

TEST_P(OnEveryGpu, ShowsOverlaysPartlyBesideTheScreen) {
  // These entries are not consecutive, so each has its own number.
  enum Entry : u32 { kCreate = 85, kFlip = 87, kDestroy = 90 };
  for (const u32 format : {u32(kD3dX8R8G8B8), kNv12}) {
    Dx9Host host(mmdllInitUMDFuncs, variant);
    ASSERT_TRUE(host.CreateDevice());
    const u32 source = host.CreateResource(format, 320, 180, kResourceOverlay);
    // The windows have the 320 x 180 of the source, except the one of 4000 x 3000, which also has
    // to be scaled up. Between them they cross the screen's origin, reach far to the right and lie
    // away from it.
    for (const HostRect& window : {HostRect{100, 50, 420, 230}, HostRect{-100, -50, 220, 130},
                                   HostRect{1800, 1000, 2120, 1180}, HostRect{0, 0, 4000, 3000},
                                   HostRect{3000, 0, 3320, 180}}) {
      SCOPED_TRACE(testing::Message() << "format " << format << ", from " << window.left);
      // The window goes in with the creation, and the handle that flips and destruction need comes
      // back in create.overlay.
      D3DDDIARG_CREATEOVERLAY create = {
          .info = {.hostResource = source, .target = window, .source = {0, 0, 320, 180}}};
      ASSERT_EQ(host.Call(kCreate, &create), 0);
      const D3DDDIARG_FLIPOVERLAY flip = {create.overlay, source, 0, 0};
      for (u32 i = 0; i < 3; ++i) EXPECT_EQ(host.Call(kFlip, &flip), 0);
      const D3DDDIARG_DESTROYOVERLAY destroy = {create.overlay};
      EXPECT_EQ(host.Call(kDestroy, &destroy), 0);
      host.engines.FinishAll();
      for (const std::string& complaint : TakeComplaints()) ADD_FAILURE() << complaint;
    }
  }
}

// --- Direct3D 11

TEST_P(OnEveryGpu, DrawsNothingBeyondPicturesOfDirect3D11) {
  // These are DXGI format numbers. This kNv12 hides the FourCC of the same name above, which
  // Direct3D 9 uses.
  constexpr u32 kBgra8 = 87, kNv12 = 103, kTurns = 4;
  Dx11Host host(RozDxxCreateDevice, variant);
  ASSERT_TRUE(host.CreateDevice());
  const ContentDescription11 content = {.inputRate = {60, 1},
                                        .inputWidth = kWidth,
                                        .inputHeight = kHeight,
                                        .outputRate = {60, 1},
                                        .outputWidth = kWidth,
                                        .outputHeight = kHeight};
  HostObject11 enumerator, processor;
  const ProcessorCreate11 create = {&enumerator, 0};
  // Functions are called by their index in the host's video table: 15 and 23 create the enumerator
  // and the processor, 16 and 24 destroy them at the end.
  ASSERT_EQ(host.CallVideo(15, &content, &enumerator), 0);
  ASSERT_EQ(host.CallVideo(23, &create, &processor, 0u), 0);
  for (const u32 fromFormat : {kNv12, kBgra8}) {
    for (const u32 toFormat : {kBgra8, kNv12}) {
      HostObject11 input, output;
      const InputViewCreate11 createInput = {
          .resource = host.CreateResource(fromFormat, kWidth, kHeight), .enumerator = &enumerator};
      const OutputViewCreate11 createOutput = {
          .resource = host.CreateResource(toFormat, kWidth, kHeight), .enumerator = &enumerator};
      ASSERT_EQ(host.CallVideo(52, &createInput, &input, 0u), 0);
      ASSERT_EQ(host.CallVideo(55, &createOutput, &output, 0u), 0);
      for (const Request& request : kRequests) {
        for (u32 turn = 0; turn < kTurns; ++turn) {
          SCOPED_TRACE(testing::Message() << request.name << ", turned " << turn << ", from "
                                          << fromFormat << " to " << toFormat);
          host.CallVideo(25, &processor, 1u, &request.target);
          // Rectangles and rotation are state of the processor, kept from one blt to the next.
          // Setting both streams anew for every request and turn leaves nothing from the case
          // before, and the second stream is ready when count becomes 2.
          for (u32 stream = 0; stream < 2; ++stream) {
            host.CallVideo(36, &processor, stream, 1u, &request.from);
            host.CallVideo(37, &processor, stream, 1u, &request.to);
            // Turns are quarter turns, with rotation switched off for 0. After an odd turn the
            // source's 64 columns run along the height of the place, so cutting the place at the
            // bottom has to cut the source at a side.
            host.CallVideo(79, &processor, stream, u32(turn != 0), turn);
          }
          for (const u32 count : {1u, 2u}) {
            // Both streams read the same view, so the second one is drawn over the first in the
            // same place.
            const BltStream11 streams[2] = {{.isEnabled = 1, .input = &input},
                                            {.isEnabled = 1, .input = &input}};
            EXPECT_EQ(host.CallVideo(47, &processor, &output, 0u, count, streams), 0);
            host.engines.FinishAll();
            for (const std::string& complaint : TakeComplaints()) ADD_FAILURE() << complaint;
          }
        }
      }
      // Views and processor were made from the enumerator, so it is destroyed last.
      host.CallVideo(53, &input);
      host.CallVideo(56, &output);
    }
  }
  host.CallVideo(24, &processor);
  host.CallVideo(16, &enumerator);
}

// Range leaves out its end, so the parameter runs from 0 to kGpuVariantCount - 1, and the fixture
// casts it to a GpuVariant. A new variant is covered as soon as the count includes it.
INSTANTIATE_TEST_SUITE_P(Gpus, OnEveryGpu, testing::Range(0u, kGpuVariantCount));

}  // namespace
}  // namespace roz
