#include "d3d9/video/dx9_blt_params.h"

#include <gtest/gtest.h>

#include <vector>

#include "capability/featurestate/feature_state.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "d3d9/video/processing_descriptors.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr u32 kNv12 = MakeFourCc("NV12");

TEST(ProcessingDescriptors, TranslateWhatTheHostSays) {
  // The value is signed 16.16 fixed point: 0x00018000 is 98304, and 98304 / 65536 = 1.5. The
  // second case checks that the sign survives, as -32768 / 65536 = -0.5.
  EXPECT_EQ(FixedToFloat(0x00018000), 1.5f);
  EXPECT_EQ(FixedToFloat(i32(0xFFFF8000)), -0.5f);

  // The sample format sits in the low bits, the range starts at bit 12 and the matrix at bit 15.
  // Here they are 4, 2 and 1; the second record uses 3 for both colour fields, which must come out
  // as Unknown.
  const ExtendedFormatRecord known = DescribeExtendedFormat(4 | 2 << 12 | 1 << 15);
  EXPECT_EQ(known.sampleFormat, 4u);
  EXPECT_EQ(known.color.range, ColorRange::Studio);
  EXPECT_EQ(known.color.matrix, YuvMatrix::Bt709);
  const ExtendedFormatRecord unknown = DescribeExtendedFormat(3 << 12 | 3 << 15);
  EXPECT_EQ(unknown.color.range, ColorRange::Unknown);
  EXPECT_EQ(unknown.color.matrix, YuvMatrix::Unknown);

  const ProcessorQueryInfo video = DescribeProcessor({.video = {.format = kNv12}});
  EXPECT_EQ(video.format, ResourceFormat::NV12);
}

// Returns 11 to 14, which differ from the 1 to 4 that Build puts in the request, so a result tells
// which source won.
class UserColors : public FeatureState {
 public:
  f32 GetBrightness() const override { return 11; }
  f32 GetContrast() const override { return 12; }
  f32 GetHue() const override { return 13; }
  f32 GetSaturation() const override { return 14; }
  UserChoices GetChoices() const override { return {.colorOverride = true}; }
};

class BltParams : public testing::Test {
 protected:
  void SetUp() override {
    // The machine is reached through a global accessor, so the adapter's key is emptied before the
    // device is created; values left there by another test must not carry over.
    GetMachine().registry[kAdapterRegistryPath] = {};
    ASSERT_TRUE(host.CreateDevice());
    picture = host.CreateResource(kNv12, 64, 32, kResourceProcessorTarget);
    ASSERT_NE(picture, 0u);
  }
  void TearDown() override { host.DestroyDevice(); }

  Result Build(Dx9BltParams& parameters, const std::vector<DxvaVideoSample>& samples,
               u32 targetFormat = kNv12) {
    const u32 target = host.CreateResource(targetFormat, 64, 32, kResourceProcessorTarget);
    // The procAmp entries are 16.16 fixed point and stand for 1, 2, 3 and 4. The request borrows
    // the samples, so the vector must live until Build returns.
    const D3DDDIARG_VIDEOPROCESSBLT blt = {.targetFrame = 700,
                                           .target = {0, 0, 64, 32},
                                           .background = {1, 2, 3, 4},
                                           .flags = 0x00050003,
                                           .procAmp = {0x10000, 0x20000, 0x30000, 0x40000},
                                           .samples = samples.data(),
                                           .sampleCount = u32(samples.size())};
    return parameters.Build(host.device, 1, blt, host.GetWrapper(target));
  }

  Dx9Host host{mmdllInitUMDFuncs, GpuVariant::k130c};
  u32 picture = 0;
};

TEST_F(BltParams, DescribeTheRequestAndItsSamples) {
  DxvaVideoSample sample = {.start = 600, .end = 800, .format = 2, .flags = 0x000700FF};
  sample.hostResource = picture;
  sample.source[2] = 64;
  sample.destination[3] = 32;
  sample.planarAlpha = 0x8000;
  for (u8 i = 0; i < 4; ++i) sample.palette[15][i] = u8(10 + i);

  Dx9BltParams parameters;
  ASSERT_EQ(Build(parameters, {sample}), kResultOk);
  EXPECT_EQ(parameters.targetTime, 700);
  EXPECT_EQ(parameters.targetRect.right, 64);
  // The request's bytes 1, 2, 3, 4 come out as fourth, third, first, second. The palette check
  // below expects the same reordering.
  const u16 background[] = {4, 3, 1, 2};
  EXPECT_TRUE(std::equal(background, background + 4, parameters.backgroundColor));
  EXPECT_EQ(parameters.procAmp[3], 4);

  ASSERT_EQ(parameters.streamCount, 1u);
  const SampleDesc& main = *parameters.streams[0];
  EXPECT_EQ(main.surface, host.GetWrapper(picture));
  // The sample sets its low eight flag bits and bits 16 to 18, yet just the five lowest may be set
  // in the result.
  EXPECT_EQ(main.flags, 0x1Fu);
  EXPECT_EQ(main.source2.right, 64);
  EXPECT_EQ(main.destination.bottom, 32);
  EXPECT_EQ(main.planarAlpha, 0.5f);
  const u8 color[] = {13, 12, 10, 11};  // alpha, Y, Cr, Cb
  EXPECT_TRUE(std::equal(color, color + 4, main.palette[15]));
}

TEST_F(BltParams, RefuseWhatTheyCannotHold) {
  DxvaVideoSample known = {};
  known.format = 2;
  known.hostResource = picture;
  DxvaVideoSample unknown = known;
  unknown.hostResource = 0x7777;

  Dx9BltParams none, tooMany, broken, full;
  EXPECT_EQ(Build(none, {}), kResultFailed);
  // Sixteen samples are the most that fit; seventeen are refused. The parentheses matter, since
  // braces would ask for a list of elements instead of sixteen copies.
  EXPECT_EQ(Build(full, std::vector(16, known)), kResultOk);
  EXPECT_EQ(Build(tooMany, std::vector(17, known)), kResultOutOfMemory);
  // The first sample is good and the second has an unknown handle, so the failure comes partway.
  // The input count must still end at zero.
  EXPECT_EQ(Build(broken, {known, unknown}), kResultOutOfMemory);
  EXPECT_EQ(broken.inputCount, 0u);
}

TEST_F(BltParams, TakeTheUsersColorsForPlainVideoOnly) {
  DxvaVideoSample sample = {};
  sample.format = 2;
  sample.hostResource = picture;
  host.shell->featureState = std::make_unique<UserColors>();

  Dx9BltParams video, desktop;
  ASSERT_EQ(Build(video, {sample}), kResultOk);
  EXPECT_EQ(video.procAmp[0], 11);
  EXPECT_EQ(video.procAmp[2], 13);
  // Same sample and same user colours, but an RGB target: the request's own 1 must stay instead of
  // the user's 11.
  ASSERT_EQ(Build(desktop, {sample}, kD3dX8R8G8B8), kResultOk);
  EXPECT_EQ(desktop.procAmp[0], 1);
}

TEST_F(BltParams, DescribeCopiesAsTheyAre) {
  const CopySource source = {host.GetWrapper(picture), {1, 2, 3, 4}, {5, 6, 7, 8}};
  Dx9BltParams parameters;
  ASSERT_EQ(parameters.BuildCopy(host.device, 0, {&source, 1}, {5, 6, 7, 8}), kResultOk);
  ASSERT_EQ(parameters.streamCount, 1u);
  EXPECT_EQ(parameters.streams[0]->flags, 0xEu);
  EXPECT_EQ(parameters.streams[0]->source.left, 1);
  EXPECT_EQ(parameters.streams[0]->destination.left, 5);

  // A copy source without a surface gives the same error as an unknown handle does in Build.
  const CopySource missing = {};
  Dx9BltParams broken;
  EXPECT_EQ(broken.BuildCopy(host.device, 0, {&missing, 1}, {}), kResultOutOfMemory);
}

}  // namespace
}  // namespace roz
