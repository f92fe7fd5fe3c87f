#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "compute/compute_device.h"
#include "compute/context.h"
#include "compute/memory_object.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/registry/service_registry.h"
#include "core/settings/driver_settings.h"
#include "d3d11/decoder/dx11_decoder_object.h"
#include "d3d11/device/device_creation.h"
#include "frontend/compute_requests.h"
#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_decoder.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"
#include "standin/decoder_block.h"
#include "standin/dx11_player.h"
#include "standin/machine.h"
#include "tests/vp/observed_device.h"

namespace roz {
namespace {

constexpr u32 kNv12 = 103;

// A device whose decoder block works.
struct Decoding {
  explicit Decoding(GpuVariant variant)
      : host(RozDxxCreateDevice, variant), block(host.memory, variant) {
    GetMachine().registry[kAdapterRegistryPath] = {};
    EXPECT_TRUE(host.CreateDevice());
    const DecodeFamilyTraits& traits = host.device->shell->familyCaps->traits;
    host.gpu.SetHandler(traits.GetDecodeEngine(), std::ref(block));
  }
  ~Decoding() {
    player.Close();
    EXPECT_EQ(host.openAccessCount, 0);
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
    EXPECT_TRUE(block.sessions.empty());
    EXPECT_EQ(block.mistakes, std::vector<std::string>());
  }

  HResult Create(const DecoderDescription11& description) {
    const DecoderCreate11 create = {.description = description};
    return host.CallVideo(8, &create, &player.decoder, 0u);
  }
  void Set(SettingId id, u32 value) { host.device->shell->settings->values[id] = value; }

  Dx11Host host;
  DecoderBlock block;
  Dx11Player player{host};
};

TEST(Dx11Decoder, PicturesReachTheirTargets) {
  for (const GpuVariant variant : {GpuVariant::k130a, GpuVariant::k130c}) {
    for (const u32 threaded : {0u, 1u}) {
      SCOPED_TRACE(testing::Message() << u32(variant) << ", threaded " << threaded);
      Decoding decoding(variant);
      decoding.Set(kSetting_EnableMTDecoder, threaded);
      ASSERT_TRUE(decoding.player.Open());
      std::vector<u8> shades;
      for (const u8 content : {1, 2, 1}) {
        ASSERT_TRUE(decoding.player.Play(content));
        shades.push_back(*decoding.host.GetPixels(decoding.player.target));
      }
      EXPECT_EQ(decoding.block.pictureCount, 3u);
      EXPECT_NE(shades[0], shades[1]);
      EXPECT_EQ(shades[0], shades[2]);
    }
  }
}

TEST(Dx11Decoder, BigBuffersAreMadeOfPiecesWhereAsked) {
  for (const u32 isAsked : {0u, 1u}) {
    Decoding decoding(GpuVariant::k130c);
    decoding.Set(kSetting_EnableDynamicMapping, isAsked);
    ASSERT_TRUE(decoding.player.Open());
    EXPECT_TRUE(decoding.player.Play(1));
    EXPECT_EQ(decoding.host.mappingCount != 0, isAsked != 0);
  }
}

TEST(Dx11Decoder, ObjectsSayWhatTheyDecode) {
  Decoding decoding(GpuVariant::k130c);
  ASSERT_TRUE(decoding.player.Open());
  const auto& decoder = *decoding.player.decoder.Get<Dx11DecoderObject>();
  EXPECT_EQ(std::memcmp(&decoder.GetGuid(), &kH264Decoder, sizeof(Guid)), 0);
  EXPECT_EQ(decoder.GetCodec(), u32(kCodecH264));
  const u32 before = decoder.GetDecoderState();
  for (const u8 content : {1, 2}) ASSERT_TRUE(decoding.player.Play(content));
  EXPECT_EQ(decoder.GetDecoderState(), before + 2);
}

TEST(Dx11Decoder, IncompletePicturesAreBlack) {
  Decoding decoding(GpuVariant::k130c);
  Dx11Host& host = decoding.host;
  Dx11Player& player = decoding.player;
  ASSERT_TRUE(player.Open());
  ASSERT_TRUE(player.Play(1));
  EXPECT_NE(*host.GetPixels(player.target), 0);

  const DecoderBeginFrame11 begin = {.view = &player.view};
  void* const beginWithHistograms = host.functions.laterFunctionsB[2];
  ASSERT_EQ(host.Call(beginWithHistograms, &player.decoder, &begin), kHrOk);
  const DecoderBuffer11 parameters[] = {player.buffers[0], {.type = 7}};
  ASSERT_EQ(host.CallVideo(13, &player.decoder, 2u, parameters), kHrOk) << "one is absent";
  host.CallVideo(12, &player.decoder);
  const u8* const luma = host.GetPixels(player.target);
  EXPECT_EQ(luma[0], 0);
  EXPECT_EQ(luma[host.GetPicture(player.target).planes[1].offset], 0x80);
  EXPECT_TRUE(player.Play(1));
  EXPECT_NE(*host.GetPixels(player.target), 0);
}

// 64 bins of 4 bytes.
TEST(Dx11Decoder, HistogramsLieInTheirBuffers) {
  Decoding decoding(GpuVariant::k142a);
  Dx11Host& host = decoding.host;
  Dx11Player& player = decoding.player;
  ASSERT_TRUE(player.Open());
  constexpr u32 kR8 = 61;
  Dx11Resource* const buffer = host.CreateResource(kR8, 1024, 1);
  ASSERT_NE(buffer, nullptr);
  for (const u32 offset : {0u, 768u, 769u, 1024u, ~0u}) {
    SCOPED_TRACE(offset);
    const DecoderBeginFrame11 begin = {.view = &player.view, .histograms = {{offset, buffer}}};
    EXPECT_EQ(host.Call(host.functions.laterFunctionsB[2], &player.decoder, &begin) == kHrOk,
              offset <= 768);
    EXPECT_TRUE(player.Play(1));
    constexpr u32 kHistogram = 0x403;
    EXPECT_FALSE(decoding.block.buffers.contains(kHistogram)) << "that of a picture without end";
  }
  host.DestroyResource(buffer);
}

TEST(Dx11Decoder, H264PicturesMayFillTheBuffersThatHostsBring) {
  const SampleStream& stream = GetH264Stream();
  for (const GpuVariant variant : {GpuVariant::k110b, GpuVariant::k130c, GpuVariant::k146}) {
    SCOPED_TRACE(u32(variant));
    Decoding decoding(variant);
    Dx11Host& host = decoding.host;
    Dx11Player& player = decoding.player;
    ASSERT_TRUE(player.Open() && player.Play(7));
    for (u32 i = 0; i < player.buffers.size(); ++i) {
      std::vector<u8> bytes = stream.MakeBuffer(player.buffers[i].type, 7);
      const auto whole =
          std::ranges::find(player.buffers, u32(kDxvaBitstream), &DecoderBuffer11::type);
      const u32 room = host.GetPicture(whole->resource).GetBytes();
      if (player.buffers[i].type == kDxvaBitstream) bytes.resize(room);
      if (player.buffers[i].type == kDxvaSlices) {
        std::memcpy(&bytes[stream.sliceLength], &room, sizeof(room));
      }
      player.Fill(i, bytes);
    }
    const DecoderBeginFrame11 begin = {.view = &player.view};
    ASSERT_EQ(host.CallVideo(11, &player.decoder, &begin), kHrOk);
    EXPECT_EQ(
        host.CallVideo(13, &player.decoder, u32(player.buffers.size()), player.buffers.data()),
        kHrOk);
    host.CallVideo(12, &player.decoder);
    host.engines.FinishAll();
    EXPECT_EQ(decoding.block.pictureCount, 2u);
  }
}

// Each film of a session has its own memory.
TEST(Dx11Decoder, WhatItKeepsIsAsProtectedAsItsPictures) {
  struct Created : ProgramObserver {
    void Begin(VideoResource& resource) override {
      protections.push_back(resource.protectedContent);
    }
    std::vector<bool> protections;
  };
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    Created created;
    Decoding decoding{GpuVariant(variant)};
    Dx11Host& host = decoding.host;
    const ObservedPictures observed(*host.device, created);
    u32 profileCount = 0;
    host.CallVideo(0, &profileCount);
    for (u32 i = 0; i < profileCount; ++i) {
      Guid guid;
      host.CallVideo(1, i, &guid);
      const SampleStream* const stream = FindSampleStream(guid);
      if (stream == nullptr) continue;
      SCOPED_TRACE(testing::Message() << variant << ", " << stream->name);
      Dx11Player player(host, guid, *stream);
      ASSERT_TRUE(player.Open() && player.Play(7));
      const u8 shade = *host.GetPixels(player.target);
      for (const bool isProtected : {true, false}) {
        host.CallVideo(50, &player.view);
        host.DestroyResource(player.target);
        player.target = host.CreateResource(
            kNv12, 64, 32,
            {.usage = kUsageDecodeOutput11, .bind = isProtected ? u32(kBindProtected11) : 0});
        const DecoderViewCreate11 view = {.resource = player.target, .profile = guid};
        ASSERT_EQ(host.CallVideo(49, &view, &player.view, 0u), kHrOk);
        created.protections.clear();
        ASSERT_TRUE(player.Play(7));
        EXPECT_EQ(*host.GetPixels(player.target), shade);
        EXPECT_FALSE(created.protections.empty());
        EXPECT_EQ(std::ranges::count(created.protections, !isProtected), 0);
      }
      player.Close();
    }
  }
}

TEST(Dx11Decoder, WhateverIsOfferedCanBeCreated) {
  constexpr u32 kChannels = kChannelEncode | kChannelCompute | kChannelShaderTest;
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    Decoding decoding{GpuVariant(variant)};
    u32 profileCount = 0;
    decoding.host.CallVideo(0, &profileCount);
    EXPECT_GT(profileCount, 6u);
    for (u32 i = 0; i < profileCount; ++i) {
      DecoderCreate11 create = {.description = {{}, 1920, 1088, kNv12}};
      decoding.host.CallVideo(1, i, &create.description.profile);
      const u32 codec = FindDecoderCodec(create.description.profile, VideoApi::Direct3D11);
      if ((codec & kChannels) != 0) continue;
      SCOPED_TRACE(testing::Message() << variant << ", " << std::hex << codec);
      u32 configCount = 0;
      decoding.host.CallVideo(3, &create.description, &configCount);
      EXPECT_NE(configCount, 0u);
      decoding.host.CallVideo(4, &create.description, 0u, &create.config);
      HostObject11 decoder;
      EXPECT_EQ(decoding.host.CallVideo(8, &create, &decoder, 0u), kHrOk);
      decoding.host.CallVideo(9, &decoder);
    }
  }
}

TEST(Dx11Decoder, RefusalsLeaveNothing) {
  struct Case {
    const char* name;
    DecoderDescription11 description;
    HResult result;
  };
  const Guid mpeg2 = MakeGuid("EE27417F-5E28-4E65-BEEA-1D26B508ADC9");
  const Case cases[] = {
      {"unknown", {{}, 64, 32, kNv12}, kHrInvalidArgument},
      {"offered only by name",
       {MakeGuid("BB0796AE-2ED4-468D-A182-38F2CEADECF8"), 64, 32, kNv12},
       kHrInvalidArgument},
      {"too large", {kH264Decoder, 99'999, 32, kNv12}, kHrFail},
      {"not on this GPU",
       {MakeGuid("B8BE4CCB-CF53-46BA-8D59-D6B8A6DA5D2A"), 64, 32, kNv12},
       kHrFail},
      {"MPEG-2 beyond its limit", {mpeg2, 1920, 1080, kNv12}, kHrOutOfMemory},
      {"no such encoder", {kEncodeGuid, 100, 0, 0}, kHrFail},
  };
  Decoding decoding(GpuVariant::k130c);
  decoding.host.device->shell->familyCaps->mpeg2SdOnly = true;
  const u32 objects = decoding.host.CountObjects();
  for (const Case& row : cases) {
    SCOPED_TRACE(row.name);
    EXPECT_EQ(decoding.Create(row.description), row.result);
    EXPECT_EQ(decoding.player.decoder.object, nullptr);
    EXPECT_EQ(decoding.host.CountObjects(), objects);
    // A listener that was left behind would be called here.
    DeviceNotification notice = {.kind = kNotifyDecodeCreate, .target = decoding.host.device};
    PostDeviceRequest(notice);
  }
  EXPECT_EQ(decoding.Create({mpeg2, 720, 576, kNv12}), kHrOk);
}

TEST(Dx11Decoder, FramesNeedADecoderAndItsBuffers) {
  Decoding decoding(GpuVariant::k130c);
  Dx11Host& host = decoding.host;
  Dx11Player& player = decoding.player;
  const DecoderBeginFrame11 begin = {.view = &player.view};
  EXPECT_EQ(host.CallVideo(11, &player.decoder, &begin), kHrInvalidArgument) << "none yet";
  ASSERT_TRUE(player.Open());

  const LastDecoderBuffer11 many[11] = {};
  void* const submitLast = host.functions.laterFunctionsB[3];
  EXPECT_EQ(host.Call(submitLast, &player.decoder, 11u, many), kHrInvalidArgument);

  const DecoderBeginFrame11 nowhere = {};
  EXPECT_EQ(host.CallVideo(11, &player.decoder, &nowhere), kHrInvalidArgument);

  void* const downsample = host.functions.laterFunctionsA[3];
  const DecoderDescription11 output = {{}, 32, 16, kNv12};
  EXPECT_EQ(host.Call(downsample, &player.decoder, 0u, &output, 10u, 0u), kHrFail);

  DecoderExtension11 call = {.function = 8};
  EXPECT_EQ(host.CallVideo(10, &player.decoder, &call), kHrUnexpected);

  void* first = nullptr;
  EXPECT_EQ(host.CallVideo(77, &player.decoder, &first), kHrOk);
  EXPECT_EQ(first, player.decoder.object);
  EXPECT_TRUE(player.Play(1)) << "after all that";
}

TEST(Dx11Decoder, ComputeChannelAnswersForTheDevice) {
  struct Case {
    const char* name;
    u32 platform, type, entryCount;
    bool wantsDevice, wantsCount;
    i32 error;
  };
  constexpr Case kCases[] = {
      {"count", 1, 4, 0, false, true, 0},      {"device", 1, 1, 1, true, true, 0},
      {"nothing", 1, 4, 1, false, false, -30}, {"no room", 1, 4, 0, true, true, -30},
      {"platform", 2, 4, 1, true, true, -32},  {"processor", 1, 2, 1, true, true, -31}};
  Decoding decoding(GpuVariant::k130c);
  ASSERT_EQ(decoding.Create({kComputeGuid, 64, 32, kNv12}), kHrOk);
  for (const Case& row : kCases) {
    SCOPED_TRACE(row.name);
    KnvDevice* device = nullptr;
    u32 count = 0;
    ComputeDevicesByType request = {.error = 7,
                                    .platform = row.platform,
                                    .type = row.type,
                                    .entryCount = row.entryCount,
                                    .device = row.wantsDevice ? &device : nullptr,
                                    .deviceCount = row.wantsCount ? &count : nullptr};
    DecoderExtension11 call = {
        .function = kComputeDevicesByType, .out = &request, .outBytes = sizeof(request)};
    EXPECT_EQ(decoding.host.CallVideo(10, &decoding.player.decoder, &call), kHrOk);
    EXPECT_EQ(request.error, row.error);
    EXPECT_EQ(device != nullptr, row.wantsDevice && row.error == 0);
    if (device != nullptr) KnvReleaseObject(device);
    call.outBytes = 8;
    EXPECT_EQ(decoding.host.CallVideo(10, &decoding.player.decoder, &call), kHrInvalidArgument);
  }
}

TEST(Dx11Decoder, TheTestChannelCopiesNoProtectedTextures) {
  constexpr u32 kCopyPlane = 72;
  Decoding decoding(GpuVariant::k130c);
  Dx11Host& host = decoding.host;
  ASSERT_EQ(decoding.Create({kShaderTestGuid, 64, 32, kNv12}), kHrOk);
  for (const bool isProtected : {false, true}) {
    Dx11Resource* const textures[] = {
        host.CreateResource(kNv12, 64, 32),
        host.CreateResource(kNv12, 64, 32, {.bind = isProtected ? kBindProtected11 : 0u})};
    const DecoderExtension11 call = {
        .function = kCopyPlane, .resourceCount = std::size(textures), .resources = textures};
    EXPECT_EQ(host.CallVideo(10, &decoding.player.decoder, &call), isProtected ? kHrFail : kHrOk);
  }
}

TEST(Dx11Decoder, ProtectedTexturesAreNoImages) {
  constexpr u32 kImageFromTexture = 0x3E80003, kHandle = 5;
  Decoding decoding(GpuVariant::k130c);
  ASSERT_EQ(decoding.Create({kComputeGuid, 64, 32, kNv12}), kHrOk);
  KnvDevice* device = nullptr;
  ComputeDevicesByType devices = {.platform = 1, .type = 1, .entryCount = 1, .device = &device};
  DecoderExtension11 call = {
      .function = kComputeDevicesByType, .out = &devices, .outBytes = sizeof(devices)};
  decoding.host.CallVideo(10, &decoding.player.decoder, &call);
  ASSERT_NE(device, nullptr);
  auto* const context = new KnvContext(device);
  for (const bool isProtected : {false, true}) {
    Dx11Resource* const texture =
        decoding.host.CreateResource(kNv12, 64, 32, {.bind = isProtected ? kBindProtected11 : 0u});
    i32 error = 0;
    u32 request[] = {0, reinterpret_cast<u32>(context), 0, 0, kHandle,
                     0, reinterpret_cast<u32>(&error)};
    call = {.function = kImageFromTexture,
            .out = request,
            .outBytes = sizeof(request),
            .resourceCount = 1,
            .resources = &texture};
    EXPECT_EQ(decoding.host.CallVideo(10, &decoding.player.decoder, &call),
              isProtected ? kHrFail : kHrOk);
    EXPECT_EQ(error, isProtected ? -1007 : 0);
    EXPECT_EQ(request[0] != 0, !isProtected);
    if (request[0] != 0) KnvReleaseObject(reinterpret_cast<KnvMemObject*>(request[0]));
  }
  KnvReleaseObject(context);
  KnvReleaseObject(device);
}

TEST(Dx11Decoder, EncodeChannelPassesCommandsWithTheirResources) {
  constexpr u32 kRawInterface = 104, kUnknownCommand = 9999;
  Decoding decoding(GpuVariant::k130c);
  ASSERT_EQ(decoding.Create({kEncodeGuid, kRawInterface, 0, 0}), kHrOk);
  Dx11Resource* const picture = decoding.host.CreateResource(kNv12, 64, 32);
  u32 block[16] = {kUnknownCommand}, slice = 0;
  struct {
    void* block;
    const u32* slices;
  } input = {block, &slice};
  DecoderExtension11 call = {
      .in = &input, .inBytes = sizeof(input), .resourceCount = 1, .resources = &picture};
  const auto send = [&] { return decoding.host.CallVideo(10, &decoding.player.decoder, &call); };
  EXPECT_EQ(send(), kHrFail);
  EXPECT_EQ(block[2], 0x80000003) << "the interface has answered";

  block[2] = 0;
  slice = 5;
  EXPECT_EQ(send(), kHrInvalidArgument) << "the picture has no such slice";
  call.inBytes = 4;
  EXPECT_EQ(send(), kHrUnexpected);
  EXPECT_EQ(block[2], 0u);
}

}  // namespace
}  // namespace roz
