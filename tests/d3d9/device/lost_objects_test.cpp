#include <gtest/gtest.h>

#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "platform/host/hresults.h"
#include "tests/d3d9/decode/decoding9.h"

namespace roz {
namespace {

// A decoder, a processor and an overlay, and every call that takes one of them.
struct Calls {
  struct Case {
    u32 entry;
    void* arguments;
    HResult error;
  };

  explicit Calls(void* decoder, void* processor, Overlay9* overlay)
      : setTarget{decoder, 1, 0},
        frame{decoder},
        execute{decoder, 0, nullptr},
        extension{.decoder = decoder, .function = 1},
        endProcessing{processor},
        setProcessingTarget{processor, 1, 0},
        blt{.processor = processor},
        update{.overlay = overlay},
        flip{.overlay = overlay},
        destroy{overlay},
        colors{.overlay = overlay},
        cases{{70, decoder, kHrFail},
              {71, &setTarget, kHrFail},
              {72, &frame, kHrFail},
              {73, &frame, kHrFail},
              {74, &execute, kHrFail},
              {75, &extension, kHrFail},
              {77, processor, kHrInvalidArgument},
              {78, processor, kHrInvalidArgument},
              {79, &endProcessing, kHrInvalidArgument},
              {80, &setProcessingTarget, kHrInvalidArgument},
              {81, &blt, kHrInvalidArgument},
              {86, &update, kHrInvalidArgument},
              {87, &flip, kHrInvalidArgument},
              {88, &colors, kHrInvalidArgument},
              {89, &colors, kHrInvalidArgument},
              {90, &destroy, kHrInvalidArgument}} {}

  void ExpectErrors(Dx9Host& host) const {
    for (const Case& call : cases)
      EXPECT_EQ(host.Call(call.entry, call.arguments), call.error) << call.entry;
  }

  D3DDDIARG_SETDECODERENDERTARGET setTarget;
  D3DDDIARG_DECODEFRAME frame;
  D3DDDIARG_DECODEEXECUTE execute;
  D3DDDIARG_DECODEEXTENSIONEXECUTE extension;
  D3DDDIARG_VIDEOPROCESSENDFRAME endProcessing;
  D3DDDIARG_SETVIDEOPROCESSRENDERTARGET setProcessingTarget;
  D3DDDIARG_VIDEOPROCESSBLT blt;
  D3DDDIARG_UPDATEOVERLAY update;
  D3DDDIARG_FLIPOVERLAY flip;
  D3DDDIARG_DESTROYOVERLAY destroy;
  D3DDDIARG_OVERLAYCOLORCONTROLS colors;
  const std::vector<Case> cases;
};

TEST(LostObjects, GetTheirErrorsAndAreLeftAlone) {
  Decoding9 decoding;
  Dx9Host& host = decoding.host;
  ASSERT_TRUE(decoding.player->Open());

  D3DDDIARG_CREATEVIDEOPROCESSDEVICE processor = {
      .guid = &kProcessorGuids[0],
      .video = {64, 32, 2, MakeFourCc("NV12"), {30, 1}, {30, 1}},
      .targetFormat = kD3dX8R8G8B8};
  ASSERT_EQ(host.Call(76, &processor), kHrOk);
  D3DDDIARG_CREATEOVERLAY overlay = {
      .info = {.hostResource = host.CreateResource(kD3dX8R8G8B8, 64, 32, kResourceOverlay),
               .target = {0, 0, 64, 32},
               .source = {0, 0, 64, 32}}};
  ASSERT_EQ(host.Call(85, &overlay), kHrOk);

  // The device is gone; whatever belonged to it must not be touched.
  VideoDevice* const device = std::exchange(host.device, nullptr);
  Calls(decoding.player->decoder, processor.processor, overlay.overlay).ExpectErrors(host);
  void* const kept = std::exchange(processor.processor, nullptr);
  EXPECT_EQ(host.Call(76, &processor), kHrInvalidArgument);
  EXPECT_EQ(host.Call(85, &overlay), kHrInvalidArgument);
  processor.processor = kept;
  const i32 rect[4] = {0, 0, 8, 8};
  const HostFillArguments fill = {sizeof(fill), rect, decoding.player->target, 0, 0};
  VideoResource* const target = host.GetWrapper(decoding.player->target);
  const HostBltArguments blt = {.size = sizeof(blt), .from = target, .to = target};
  HostRequestStatus status;
  EXPECT_EQ(host.library.colorFill(nullptr, &fill, &status), 1u) << "left to the host";
  EXPECT_EQ(host.library.blt(nullptr, &blt, &status), 1u);
  D3DDDIARG_LOCK lock = {};
  EXPECT_EQ(host.library.lockResource(nullptr, target, &lock), kHrFail);

  // The device is there, but not what is asked of it.
  host.device = device;
  Calls(nullptr, nullptr, nullptr).ExpectErrors(host);
  EXPECT_EQ(host.library.lockResource(device, nullptr, &lock), kHrFail);
  const HostBltArguments lost = {.size = sizeof(lost), .from = target};
  EXPECT_EQ(host.library.blt(device, &lost, &status), 1u);

  EXPECT_TRUE(decoding.player->Play(1));
  EXPECT_EQ(host.Call(77, processor.processor), kHrOk);
  D3DDDIARG_DESTROYOVERLAY destroy = {overlay.overlay};
  EXPECT_EQ(host.Call(90, &destroy), kHrOk);
}

// Applications may destroy what they told a decoder or a processor to draw into.
TEST(LostObjects, FailWhatWouldDrawIntoThem) {
  constexpr u32 kWidth = Dx9Player::kWidth, kHeight = Dx9Player::kHeight;
  constexpr i32 kOne = 0x10000;
  Decoding9 decoding;
  Dx9Host& host = decoding.host;
  Dx9Player& player = *decoding.player;
  ASSERT_TRUE(player.Open());
  ASSERT_TRUE(player.Play(0));

  D3DDDIARG_CREATEVIDEOPROCESSDEVICE processor = {
      .guid = &kProcessorGuids[0],
      .video = {kWidth, kHeight, 2, MakeFourCc("NV12"), {30, 1}, {30, 1}},
      .targetFormat = kD3dX8R8G8B8};
  ASSERT_EQ(host.Call(76, &processor), kHrOk);
  const u32 screen = host.CreateResource(kD3dX8R8G8B8, kWidth, kHeight, 0);
  const DxvaVideoSample sample = {.start = 1,
                                  .end = 2,
                                  .format = 2,
                                  .hostResource = player.target,
                                  .source = {0, 0, kWidth, kHeight},
                                  .destination = {0, 0, kWidth, kHeight},
                                  .planarAlpha = kOne};
  D3DDDIARG_SETVIDEOPROCESSRENDERTARGET target = {processor.processor, screen, 0};
  D3DDDIARG_VIDEOPROCESSBLT blt = {.targetFrame = 1,
                                   .processor = processor.processor,
                                   .target = {0, 0, kWidth, kHeight},
                                   .procAmp = {0, kOne, 0, kOne},
                                   .alpha = kOne,
                                   .samples = &sample,
                                   .sampleCount = 1};
  ASSERT_EQ(host.Call(80, &target), kHrOk);
  ASSERT_EQ(host.Call(81, &blt), kHrOk);
  host.DestroyResource(screen);
  EXPECT_EQ(host.Call(81, &blt), kHrFail);
  EXPECT_EQ(host.Call(77, processor.processor), kHrOk);

  ASSERT_EQ(player.Begin(), kHrOk);
  ASSERT_EQ(player.Submit(1), kHrOk);
  host.DestroyResource(player.target);
  EXPECT_NE(player.End(), kHrOk);
  player.target = host.CreateResource(MakeFourCc("NV12"), kWidth, kHeight, kResourceDecodeTarget);
  EXPECT_TRUE(player.Play(1));
}

}  // namespace
}  // namespace roz
