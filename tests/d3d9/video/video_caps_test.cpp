#include "d3d9/video/video_caps.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/driver_settings.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr u32 kNv12 = MakeFourCc("NV12");
// Used as a sample format. It adds three service GUIDs to the end of the processor list, as the
// last test checks.
constexpr u32 kPrivateMarker = 100;
constexpr u32 kVideoFormats[] = {kNv12,
                                 MakeFourCc("YV12"),
                                 MakeFourCc("YUY2"),
                                 MakeFourCc("UYVY"),
                                 MakeFourCc("P010"),
                                 MakeFourCc("AYUV"),
                                 kD3dX8R8G8B8};
// The base description that tests copy and then alter: size for decoders, sample format and pixel
// format for processors.
constexpr D3DDDI_VIDEODESC kVideo = {.width = 1920,
                                     .height = 1080,
                                     .sampleFormat = 3,
                                     .format = kNv12,
                                     .inputRate = {30, 1},
                                     .outputRate = {60, 1}};

// An application: asks first, then uses what it was told.
struct Application {
  explicit Application(GpuVariant variant) : host(mmdllInitUMDFuncs, variant) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    // This is EXPECT because the ASSERT macros return from the function they are in, which a
    // constructor does not allow. A failed creation is therefore reported, but the test carries
    // on.
    EXPECT_TRUE(host.CreateDevice());
  }
  ~Application() {
    host.DestroyDevice();
    // Counted after the device is gone, so an object that outlives its device fails the test that
    // made it.
    EXPECT_EQ(host.CountObjects(), 0u);
  }

  HResult Ask(u32 type, const void* in, void* out) {
    const VideoCapsRequest request = {type, in, out, 0};
    return host.library.queryShellVideoCaps(host.shell, &request);
  }

  // The answer to a question for a list, after the one for its length.
  template <typename Item>
  std::vector<Item> List(u32 countType, const void* in) {
    // Relies on each list question being numbered one above its count question, which is why
    // callers pass just the count type.
    u32 count = 0;
    EXPECT_EQ(Ask(countType, in, &count), kHrOk) << countType;
    // One spare item past the count serves as a guard. With a count of 3 there are four items, and
    // items[3] is filled with 0xEE bytes; if the driver writes a fourth item, those bytes change.
    // The spare also gives an empty list a valid address to pass. It is compared as bytes so that
    // Item needs no equality operator, and removed before returning.
    std::vector<Item> items(count + 1);
    std::vector<u8> untouched(sizeof(Item), 0xEE);
    std::copy(untouched.begin(), untouched.end(), reinterpret_cast<u8*>(&items[count]));
    EXPECT_EQ(Ask(countType + 1, in, items.data()), kHrOk) << countType + 1;
    EXPECT_TRUE(
        std::equal(untouched.begin(), untouched.end(), reinterpret_cast<const u8*>(&items[count])))
        << "more than " << count << " of " << countType;
    items.pop_back();
    return items;
  }

  void UseDecoder(const Guid& guid);
  void OpenDecoder(const DxvaDecodeInput& input);
  void UseProcessor(const Guid& guid, const D3DDDI_VIDEODESC& video);

  Dx9Host host;
};

// Private channels are decoders in name only: whoever finds them opens them as a processor.
bool IsChannel(const Guid& guid) {
  constexpr u32 kChannels = kChannelEncode | kChannelCompute | kChannelPrivate;
  return (FindDecoderCodec(guid, VideoApi::Direct3D9) & kChannels) != 0;
}

// Tries eight sizes, from zero up to 8192 by 4352, and holds the driver to its answer both ways.
// Where configurations are offered, each listed format is opened at that size; where they are not,
// creating the decoder must fail. At least three sizes have to be accepted, so a decoder that
// refuses nearly everything does not pass.
void Application::UseDecoder(const Guid& guid) {
  constexpr u32 kSizes[][2] = {{0, 0},       {64, 32},     {720, 576},   {1920, 1088},
                               {2048, 1536}, {2304, 1296}, {4096, 2304}, {8192, 4352}};
  const std::vector<u32> formats = List<u32>(kCapsDecoderFormatCount, &guid);
  ASSERT_FALSE(formats.empty());
  u32 sizeCount = 0;
  for (const auto& [width, height] : kSizes) {
    SCOPED_TRACE(width);
    // Built anew for each size, because the loop over formats below overwrites the format. The
    // configuration question is thus asked with NV12 each time.
    DxvaDecodeInput input = {&guid, kVideo};
    input.video.width = width;
    input.video.height = height;
    u32 configCount = 0;
    if (Ask(kCapsDecoderConfigCount, &input, &configCount) == kHrOk) {
      ++sizeCount;
      for (const u32 format : formats) {
        input.video.format = format;
        // A fatal failure inside OpenDecoder leaves that method alone; the remaining formats and
        // sizes are still tried.
        OpenDecoder(input);
      }
    } else {
      const DxvaDecodeConfig config = {};
      D3DDDIARG_CREATEDECODEDEVICE create = {&guid, input.video, &config, nullptr};
      EXPECT_NE(host.Call(69, &create), kHrOk) << "though no configuration is offered";
    }
  }
  EXPECT_GE(sizeCount, 3u);
}

void Application::OpenDecoder(const DxvaDecodeInput& input) {
  const auto buffers = List<DxvaDecodeBuffer>(kCapsDecoderBufferCount, &input);
  ASSERT_FALSE(buffers.empty());
  // Each buffer the driver describes must be creatable with exactly the format and size it gave.
  // It is released at once, as the test needs no contents.
  for (const DxvaDecodeBuffer& buffer : buffers) {
    const u32 resource =
        host.CreateResource(buffer.format, buffer.width, buffer.height, kResourceCompressedBuffer);
    EXPECT_NE(resource, 0u) << buffer.format;
    host.DestroyResource(resource);
  }
  const auto configs = List<DxvaDecodeConfig>(kCapsDecoderConfigCount, &input);
  ASSERT_FALSE(configs.empty());
  for (const DxvaDecodeConfig& config : configs) {
    D3DDDIARG_CREATEDECODEDEVICE create = {input.guid, input.video, &config, nullptr};
    ASSERT_EQ(host.Call(69, &create), kHrOk);
    ASSERT_NE(create.decoder, nullptr);
    // Names the decoder and leaves the other fields zero; the driver has to accept a frame without
    // them.
    D3DDDIARG_DECODEFRAME frame = {create.decoder};
    EXPECT_EQ(host.Call(72, &frame), kHrOk) << "an empty handle";
    EXPECT_EQ(host.Call(70, create.decoder), kHrOk);
  }
}

// Walks the target formats offered for this processor and video. For each one it checks the
// capabilities and the range of each control they announce, then creates and destroys the
// processor.
void Application::UseProcessor(const Guid& guid, const D3DDDI_VIDEODESC& video) {
  DxvaProcessorInput input = {&guid, video, kNv12, 0};
  const std::vector<u32> targets = List<u32>(kCapsProcessorTargetFormatCount, &input);
  EXPECT_FALSE(targets.empty());
  for (const u32 target : targets) {
    input.targetFormat = target;
    u32 subStreamFormatCount = 0;
    EXPECT_EQ(Ask(kCapsProcessorSubStreamFormatCount, &input, &subStreamFormatCount), kHrOk);
    // A count of zero is a valid answer, and the list is then not asked for.
    if (subStreamFormatCount != 0) List<u32>(kCapsProcessorSubStreamFormatCount, &input);
    DxvaProcessorCaps caps = {};
    EXPECT_EQ(Ask(kCapsProcessorCaps, &input, &caps), kHrOk);
    EXPECT_EQ(caps.outputFormat, target);
    // Visits the bits 1, 2, 4 and 8. If procAmpControls is 5, ranges are asked for 1 and 4 and the
    // other two are skipped.
    for (u32 control = 1; control <= 8; control *= 2) {
      if ((caps.procAmpControls & control) == 0) continue;
      DxvaProcessorInput ranged = input;
      // The range question has no field of its own for the control, so its bit travels in
      // subStreamCount. That is why a copy is changed: the original goes on to serve the next
      // target with a count of zero.
      ranged.subStreamCount = control;
      DxvaValueRange range = {};
      EXPECT_EQ(Ask(kCapsProcAmpRange, &ranged, &range), kHrOk);
      EXPECT_LT(range.minimum, range.maximum);
      EXPECT_LE(range.minimum, range.defaultValue);
      EXPECT_LE(range.defaultValue, range.maximum);
    }
    D3DDDIARG_CREATEVIDEOPROCESSDEVICE create = {&guid, video, target, 0, nullptr};
    ASSERT_EQ(host.Call(76, &create), kHrOk);
    ASSERT_NE(create.processor, nullptr);
    EXPECT_EQ(host.Call(77, create.processor), kHrOk);
  }
}

TEST(VideoCaps, WhateverIsOfferedCanBeCreated) {
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    SCOPED_TRACE(variant);
    Application application{GpuVariant(variant)};
    const auto decoders = application.List<Guid>(kCapsDecoderCount, nullptr);
    EXPECT_GT(decoders.size(), 6u);
    for (const Guid& decoder : decoders) {
      SCOPED_TRACE(testing::Message() << std::hex << decoder.data1);
      if (IsChannel(decoder)) continue;
      application.UseDecoder(decoder);
    }

    // Three sample formats times seven pixel formats give 21 descriptions for each variant.
    for (const u32 sampleFormat : {2u, 3u, kPrivateMarker}) {
      for (const u32 format : kVideoFormats) {
        SCOPED_TRACE(format);
        D3DDDI_VIDEODESC video = kVideo;
        video.sampleFormat = sampleFormat;
        video.format = format;
        u32 count = 0;
        const bool isOffered = application.Ask(kCapsProcessorCount, &video, &count) == kHrOk;
        // NV12 must be offered with each sample format. The other formats may be refused, and are
        // then skipped.
        EXPECT_TRUE(isOffered || video.format != kNv12);
        if (!isOffered) continue;
        for (const Guid& processor : application.List<Guid>(kCapsProcessorCount, &video)) {
          SCOPED_TRACE(testing::Message() << std::hex << processor.data1);
          application.UseProcessor(processor, video);
        }
      }
    }

    HostOverlayCaps overlay = {};
    EXPECT_EQ(application.Ask(kCapsOverlay, nullptr, &overlay), kHrOk);
    EXPECT_EQ(application.List<Guid>(kCapsExtensionCount, nullptr).size(), 0u);
  }
}

TEST(VideoCaps, SmallMpeg2IsAllThatIsOfferedWhereTheSettingsSaySo) {
  constexpr Guid kMpeg2 = MakeGuid("EE27417F-5E28-4E65-BEEA-1D26B508ADC9");
  Application application(GpuVariant::k130c);
  // Changed after the device exists, so the answers have to come from the current value.
  // UseDecoder still needs three accepted sizes, while 1920 by 1080 must be refused.
  application.host.shell->familyCaps->mpeg2SdOnly = true;
  application.UseDecoder(kMpeg2);
  const DxvaDecodeInput input = {&kMpeg2, kVideo};
  u32 count = 0;
  EXPECT_EQ(application.Ask(kCapsDecoderConfigCount, &input, &count), kHrInvalidArgument);
}

TEST(VideoCaps, CountOfDecodersIsTheLengthOfTheirList) {
  Application application(GpuVariant::k142a);
  GpuFamilyCaps& caps = *application.host.shell->familyCaps;
  u32 mask = 1;
  for (u32 i = 0; i < 300; ++i) {
    // A fixed generator whose unsigned arithmetic wraps, so each run sees the same masks. The
    // first 32 rounds use a single codec bit each instead, and mpeg2SdOnly is on in odd rounds.
    mask = mask * 1'664'525 + 1'013'904'223;
    caps.codecMask = i < 32 ? 1u << i : mask;
    caps.mpeg2SdOnly = i % 2 != 0;
    SCOPED_TRACE(caps.codecMask);
    // The main check is inside List, where a list longer than its count damages the guard item.
    const auto decoders = application.List<Guid>(kCapsDecoderCount, nullptr);
    EXPECT_GE(decoders.size(), (caps.codecMask & kCodecH264) != 0 ? 3u : 0u);
  }
}

TEST(VideoCaps, HevcIsShownWhereTheSettingsAllowIt) {
  struct Case {
    u32 force, maker;
    bool isShown;
  };
  // An unset force value shows HEVC. With force at 0 the second setting decides: 1 shows it, 0 and
  // 2 do not.
  constexpr Case kCases[] = {{kSettingUnset, 0, true}, {0, 0, false}, {0, 1, true}, {0, 2, false}};
  Application application(GpuVariant::k130b);
  auto& settings = application.host.shell->settings->values;
  for (const Case& row : kCases) {
    settings[kSetting_VForceKDXH265] = row.force;
    settings[kSetting_VForceKDXH265ISV] = row.maker;
    const auto decoders = application.List<Guid>(kCapsDecoderCount, nullptr);
    // The flag converts to 1 or 0, so a GUID listed twice fails as well. The rows share one
    // device, which means the list must follow the settings as they are when asked.
    EXPECT_EQ(std::count(decoders.begin(), decoders.end(), kDecodeHevcMain), row.isShown)
        << row.force << ", " << row.maker;
  }
}

TEST(VideoCaps, WrongQuestionsGetTheirErrors) {
  constexpr Guid kUnknown = MakeGuid("00000000-1111-2222-3333-444444444444");
  constexpr Guid kH264 = MakeGuid("1B81BE68-A0C7-11D3-B984-00C04F2E73C5");
  DxvaDecodeInput unknown = {&kUnknown, kVideo}, huge = {&kH264, kVideo}, empty = {};
  huge.video.width = 100'000;
  const DxvaProcessorInput strange = {&kUnknown, kVideo, kNv12, 0};
  const DxvaProcessorInput bob = {&kProcessorGuids[1], kVideo, kNv12, 3};

  struct Case {
    u32 type;
    const void* in;
    HResult result;
  };
  // The expected errors are not uniform. For an unknown decoder the buffer count fails with
  // kHrFail and the buffer list with kHrInvalidArgument, while for configurations it is the other
  // way round.
  const Case cases[] = {
      {kCapsDecoderFormatCount, &kUnknown, kHrInvalidArgument},
      {kCapsDecoderFormats, &kUnknown, kHrInvalidArgument},
      {kCapsDecoderBufferCount, &unknown, kHrFail},
      {kCapsDecoderBuffers, &unknown, kHrInvalidArgument},
      {kCapsDecoderConfigCount, &unknown, kHrInvalidArgument},
      {kCapsDecoderConfigs, &unknown, kHrFail},
      {kCapsDecoderConfigCount, &huge, kHrInvalidArgument},
      {kCapsDecoderConfigs, &huge, kHrFail},
      {kCapsDecoderConfigCount, &empty, kHrInvalidArgument},
      {kCapsDecoderFormats, nullptr, kHrInvalidArgument},
      {kCapsProcessorCaps, &strange, kHrNotImplemented},
      {kCapsProcAmpRange, &bob, kHrInvalidArgument},
      {kCapsFilterRange, &bob, kHrInvalidArgument},
      {kCapsExtensions + 1, &bob, kHrInvalidArgument},
      {0, &bob, kHrInvalidArgument},
  };
  Application application(GpuVariant::k130c);
  // Scratch space shared by the rows, where just the result code is checked.
  u32 out[200];
  for (const Case& row : cases) {
    EXPECT_EQ(application.Ask(row.type, row.in, out), row.result) << row.type;
  }
  EXPECT_EQ(application.Ask(kCapsDecoderCount, nullptr, nullptr), kHrInvalidArgument);
  // The extension list is empty, so it succeeds even with nowhere to write. The decoder count
  // above always has a number to return and must refuse a null output.
  EXPECT_EQ(application.Ask(kCapsExtensions, nullptr, nullptr), kHrOk);
  // Called directly because Ask always supplies a request. With both arguments null the result is
  // the one for the missing shell, so that check takes precedence over the missing request.
  EXPECT_EQ(QueryShellVideoCaps(application.host.shell, nullptr), kHrFail);
  EXPECT_EQ(QueryShellVideoCaps(nullptr, nullptr), kHrInvalidCall);
}

TEST(VideoCaps, PrivateMarkerShowsTheServices) {
  Application application(GpuVariant::k130c);
  D3DDDI_VIDEODESC video = kVideo;
  const auto plain = application.List<Guid>(kCapsProcessorCount, &video);
  EXPECT_EQ(plain.back(), kProcessorGuids[0]);
  video.sampleFormat = kPrivateMarker;
  auto marked = application.List<Guid>(kCapsProcessorCount, &video);
  // Fatal on purpose: the comparisons below step through marked by the length of plain and back
  // three from its end, which needs this exact size.
  ASSERT_EQ(marked.size(), plain.size() + 3);
  EXPECT_TRUE(std::equal(plain.begin(), plain.end(), marked.begin()));
  const Guid services[] = {kCompositionGuid, kFeatureStateGuid, kComputeGuid};
  EXPECT_TRUE(std::equal(marked.end() - 3, marked.end(), services));
}

}  // namespace
}  // namespace roz
