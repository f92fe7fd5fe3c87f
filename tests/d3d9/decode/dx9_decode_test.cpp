#include <algorithm>
#include <functional>

#include "core/adapter/platform_info.h"
#include "core/device/video_device.h"
#include "core/registry/service_registry.h"
#include "core/resource/video_resource.h"
#include "d3d9/decode/decode_frame.h"
#include "decode/submission/readback_record.h"
#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_decoder.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"
#include "platform/os.h"
#include "tests/counted_memory.h"
#include "tests/d3d9/decode/decoding9.h"

namespace roz {
namespace {

constexpr Guid kMpeg2 = MakeGuid("EE27417F-5E28-4E65-BEEA-1D26B508ADC9");

TEST(Dx9Decoder, PicturesReachTheirTargets) {
  for (const GpuVariant variant :
       {GpuVariant::k110b, GpuVariant::k130c, GpuVariant::k142a, GpuVariant::k143b}) {
    for (const u32 threaded : {0u, 1u}) {
      SCOPED_TRACE(testing::Message() << u32(variant) << ", threaded " << threaded);
      Decoding9 decoding(variant);
      Dx9Player& player = *decoding.player;
      decoding.Set(kSetting_EnableDx9MTDecoder, threaded);
      ASSERT_TRUE(player.Open());
      std::vector<u8> shades;
      for (const u8 content : {1, 2, 1}) {
        ASSERT_TRUE(player.Play(content));
        shades.push_back(player.GetShade());
      }
      EXPECT_EQ(player.block.pictureCount, 3u);
      EXPECT_NE(shades[0], shades[1]);
      EXPECT_EQ(shades[0], shades[2]);
    }
  }
}

// The host refuses engines that its adapter lacks.
TEST(Dx9Decoder, WorksOnTheNewerEngineThatIsThere) {
  constexpr u32 kFirst = 28, kSecond = 44, kOlder = 3;
  const struct {
    u32 engines, expected;
  } cases[] = {
      {kFirst | kSecond << 8, kFirst}, {kSecond, kSecond}, {kOlder | kSecond << 8, kSecond}};
  for (const auto& row : cases) {
    SCOPED_TRACE(row.engines);
    Decoding9 decoding(GpuVariant::k143b);
    Dx9Host& host = decoding.host;
    host.DestroyDevice();
    host.adapter.SetInformation(2204, row.engines);
    host.adapter.SetInformation(14'060, 2);  // engine entries
    ASSERT_TRUE(host.CreateDevice());
    ASSERT_TRUE(decoding.player->Open());
    EXPECT_TRUE(decoding.player->Play(1));
    EXPECT_EQ(host.submissions.back().engine, row.expected);
  }
}

TEST(Dx9Decoder, IsRefusedOrEmptyWhereItCantDecode) {
  struct Case {
    const char* name;
    Guid guid;
    u32 width, height;
    HResult result;
    bool hasHandle = false;
  };
  const Case cases[] = {
      {"unknown", {}, 64, 32, kHrFail},
      {"too large", kH264Decoder, 99'999, 32, kHrFail},
      {"no picture", kH264Decoder, 0, 0, kHrFail},
      {"MPEG-2 beyond its limit", kMpeg2, 1920, 1088, kHrFail},
      {"MPEG-2 within it", kMpeg2, 768, 576, kHrOk, true},
      {"not on this GPU", MakeGuid("B8BE4CCB-CF53-46BA-8D59-D6B8A6DA5D2A"), 64, 32, kHrOk, true},
      {"never", MakeGuid("9E5A0DCA-2B9C-414E-93FB-D2CFAE7E8E63"), 64, 32, kHrOk, true},
  };
  Decoding9 decoding;
  Dx9Player& player = *decoding.player;
  decoding.host.shell->familyCaps->mpeg2SdOnly = true;
  const u32 objects = decoding.host.CountObjects();
  for (const Case& row : cases) {
    SCOPED_TRACE(row.name);
    EXPECT_EQ(player.CreateDecoder(row.guid, row.width, row.height), row.result);
    EXPECT_EQ(player.decoder != nullptr, row.hasHandle);
    if (row.hasHandle && row.guid != kMpeg2) {
      EXPECT_EQ(player.Begin(), kHrUnexpected);
      EXPECT_EQ(player.Execute({}), kHrUnexpected);
      EXPECT_EQ(player.End(), kHrUnexpected);
    }
    player.DestroyDecoder();
    EXPECT_EQ(decoding.host.CountObjects(), objects);
    // A listener that was left behind would be called here.
    DeviceNotification notice = {.kind = kNotifyDecodeCreate, .target = decoding.host.device};
    PostDeviceRequest(notice);
  }
  EXPECT_EQ(decoding.host.Call<D3DDDIARG_CREATEDECODEDEVICE>(69, nullptr), kHrFail);
  EXPECT_EQ(decoding.host.Call<void>(70, nullptr), kHrFail);
  EXPECT_EQ(player.End(), kHrFail) << "without a decoder";
}

TEST(Dx9Decoder, FailuresOfTheHostLeaveNothing) {
  Decoding9 decoding;
  Dx9Host& host = decoding.host;
  Dx9Player& player = *decoding.player;
  const u32 objects = host.CountObjects();
  u32 refusals = 0;
  for (u32 call = 1;; ++call) {
    SCOPED_TRACE(call);
    host.callCount = 0;
    host.failCall = call;
    const bool isPlayed = player.Open() && player.Play(1);
    refusals += !isPlayed;
    const bool isOver = host.callCount < call;
    host.failCall = 0;
    player.Close();
    ASSERT_EQ(host.CountObjects(), objects);
    if (!isOver) continue;
    EXPECT_TRUE(isPlayed);
    break;
  }
  EXPECT_GT(refusals, 20u);
  player.block.sessions.clear();  // of destroy messages that were refused
}

// --- Buffers

using Buffers = std::vector<D3DDDI_DECODEBUFFERDESC>;

D3DDDI_DECODEBUFFERDESC& Find(Buffers& buffers, DxvaBufferType type) {
  return *std::ranges::find(buffers, u32(type), &D3DDDI_DECODEBUFFERDESC::bufferType);
}

struct BadBuffers {
  const char* name;
  std::function<void(Dx9Player&, Buffers&)> spoil;
  HResult execute, end;
};

const BadBuffers kBadBuffers[] = {
    {"none", [](Dx9Player&, Buffers& list) { list.clear(); }, kHrOk, kHrDriverInvalidCall},
    {"the last is unknown to the host",
     [](Dx9Player&, Buffers& list) { list.back().hostResource = 0xBAD; }, kHrOutOfMemory, kHrOk},
    {"the first is unknown to the host",
     [](Dx9Player&, Buffers& list) { list.front().hostResource = 0xBAD; }, kHrOk,
     kHrDriverInvalidCall},
    {"one twice", [](Dx9Player&, Buffers& list) { list.push_back(list.back()); }, kHrOutOfMemory,
     kHrOk},
    {"longer than its resource",
     [](Dx9Player&, Buffers& list) { Find(list, kDxvaBitstream).dataSize = 0x7FFFFFFF; },
     kHrOutOfMemory, kHrDriverInvalidCall},
    {"beyond its resource",
     [](Dx9Player&, Buffers& list) { Find(list, kDxvaBitstream).dataOffset = 0xFFFFFFFC; },
     kHrOutOfMemory, kHrDriverInvalidCall},
    {"short parameters",
     [](Dx9Player&, Buffers& list) { Find(list, kDxvaPictureParameters).dataSize = 100; },
     kHrOutOfMemory, kHrDriverInvalidCall},
    {"short matrices", [](Dx9Player&, Buffers& list) { Find(list, kDxvaMatrices).dataSize = 1; },
     kHrOutOfMemory, kHrDriverInvalidCall},
    {"a slice beyond the bitstream",
     [](Dx9Player& player, Buffers&) {
       player.Fill(kDxvaSlices, {0xFF, 0xFF, 0xFF, 0xFF, 8, 0, 0, 0, 0, 0});
     },
     kHrOutOfMemory, kHrDriverInvalidCall},
    {"a picture of 1,048,576 samples' width",
     [](Dx9Player& player, Buffers&) {
       std::vector<u8> parameters = GetH264Stream().MakeBuffer(kDxvaPictureParameters, 0);
       parameters[0] = parameters[1] = 0xFF;
       player.Fill(kDxvaPictureParameters, parameters);
     },
     kHrOutOfMemory, kHrDriverInvalidCall},
};

TEST(Dx9Decoder, BadBuffersAreRefusedAndTheNextPictureDecodes) {
  for (const GpuVariant variant : {GpuVariant::k110b, GpuVariant::k130c, GpuVariant::k143b}) {
    Decoding9 decoding(variant);
    Dx9Player& player = *decoding.player;
    ASSERT_TRUE(player.Open());
    ASSERT_TRUE(player.Play(1));
    const u8 good = player.GetShade();
    for (const BadBuffers& row : kBadBuffers) {
      SCOPED_TRACE(testing::Message() << u32(variant) << ": " << row.name);
      ASSERT_EQ(player.Begin(), kHrOk);
      for (const D3DDDI_DECODEBUFFERDESC& buffer : player.buffers) {
        player.Fill(DxvaBufferType(buffer.bufferType),
                    GetH264Stream().MakeBuffer(buffer.bufferType, 9));
      }
      Buffers list = player.buffers;
      row.spoil(player, list);
      EXPECT_EQ(player.Execute(list), row.execute);
      EXPECT_EQ(player.End(), row.end);
      ASSERT_TRUE(player.Play(1));
      EXPECT_EQ(player.GetShade(), good);
    }
    D3DDDIARG_DECODEEXECUTE nothing = {player.decoder, 3, nullptr};
    EXPECT_EQ(decoding.host.Call(74, &nothing), kHrFail);
    D3DDDI_DECODEBUFFERDESC one = {};
    D3DDDIARG_DECODEEXECUTE endless = {player.decoder, 0x40000001, &one};
    EXPECT_EQ(decoding.host.Call(74, &endless), kHrOutOfMemory);
    ASSERT_TRUE(player.Play(1));
  }
}

TEST(Dx9Decoder, FillsNewTargetsOnce) {
  Decoding9 decoding;
  Dx9Player& player = *decoding.player;
  ASSERT_TRUE(player.Open());
  const VideoResource* const target = decoding.host.GetWrapper(player.target);
  decoding.Set(kSetting_EnableColorFillBlack, 0);
  EXPECT_EQ(player.Begin(), kHrOk);
  EXPECT_TRUE(target->fillPending);
  decoding.Set(kSetting_EnableColorFillBlack, 1);
  EXPECT_EQ(player.Begin(), kHrOk);
  EXPECT_FALSE(target->fillPending);
  const size_t submissions = decoding.host.submissions.size();
  EXPECT_EQ(player.Begin(), kHrOk);
  EXPECT_EQ(decoding.host.submissions.size(), submissions);

  D3DDDIARG_SETDECODERENDERTARGET nowhere = {player.decoder, 0xBAD, 0};
  EXPECT_EQ(decoding.host.Call(71, &nowhere), kHrFail);
}

// --- Motion JPEG

// An image of 64 x 32 without tables; its luma has twice the width and `rows` times the height.
std::vector<u8> MakeJpeg(u8 rows) {
  return {0xFF, 0xD8, 0xFF, 0xC0, 0, 17,   8, 0,    32,   0, 64, 3, 1, u8(0x20 | rows),
          0,    2,    0x11, 1,    3, 0x11, 1, 0xFF, 0xDA, 0, 5,  3, 1, 0,
          1,    2,    0xFF, 0xD9};
}

TEST(Dx9Decoder, JpegImagesHaveAnEngineOfTheirOwn) {
  constexpr Guid kMjpeg = MakeGuid("D1C20509-AE7B-4E72-AE3B-49F88D58992F");
  for (const bool isDirect : {false, true}) {
    SCOPED_TRACE(isDirect);
    Decoding9 decoding(GpuVariant::k143b);
    Dx9Host& host = decoding.host;
    Dx9Player& player = *decoding.player;
    host.shell->platform->adapter.directDecodeSubmission = isDirect;
    const DecodeFamilyTraits& traits = host.shell->familyCaps->traits;
    ASSERT_TRUE(traits.hasMjpegEngine);
    u32 jpegSubmissions = 0;
    host.gpu.SetHandler(traits.GetMjpegEngine(), [&](std::span<const u32>) { ++jpegSubmissions; });
    ASSERT_TRUE(player.Open());
    player.DestroyDecoder();
    ASSERT_EQ(player.CreateDecoder(kMjpeg, 64, 32), kHrOk);
    void* first = player.decoder;
    ASSERT_EQ(player.CreateDecoder(kMjpeg, 64, 32), kHrOk) << "beside the first";

    std::vector<u8> parameters(44);
    parameters[8] = 63;
    parameters[10] = 31;
    parameters[17] = 3;  // a frame
    player.Fill(kDxvaPictureParameters, parameters);
    for (const u8 rows : {2, 1}) {  // the second: 4:2:2, which is converted
      SCOPED_TRACE(u32(rows));
      if (rows == 1) std::swap(player.decoder, first);
      player.Fill(kDxvaBitstream, MakeJpeg(rows));
      ASSERT_EQ(player.Begin(), kHrOk);
      EXPECT_EQ(player.Execute({Find(player.buffers, kDxvaPictureParameters),
                                Find(player.buffers, kDxvaBitstream)}),
                kHrOk);
      EXPECT_EQ(player.End(), kHrOk);
    }
    host.engines.FinishAll();
    EXPECT_EQ(jpegSubmissions, isDirect ? 2u : 0u);
    EXPECT_EQ(player.block.pictureCount, isDirect ? 0u : 2u);
    EXPECT_EQ(host.Call(70, first), kHrOk);
  }
}

// --- Private requests

TEST(Dx9Decoder, ExtensionsCheckTheirBlocks) {
  struct Case {
    const char* name;
    u32 function;
    i32 inBytes, outBytes;  // -1: no block
    std::vector<u32> in;
    HResult result;
    u32 out[2] = {7, 7};
  };
  constexpr u32 kNone[3] = {};
  const auto output = [&](u32 mode, u32 width, u32 height, u32 kind) {
    return std::vector<u32>{kNone[0], kNone[1], kNone[2], mode, width, height, kind};
  };
  const Case cases[] = {
      {"handle without a block", 0x725, -1, -1, {}, kHrUnexpected},
      {"handle without room", 0x725, -1, 3, {}, kHrInvalidArgument},
      {"shared bitstream on", 0x800, -1, -1, {}, kHrOk},
      {"shared bitstream off", 0x801, -1, -1, {}, kHrOk},
      {"memory pool", 0xFFFF1F2F, 60, -1, {}, kHrInvalidArgument},
      {"auxiliary pool", 0xFFFF1F4F, 28, -1, {}, kHrInvalidArgument},
      {"host flag", 0x1, 1, -1, {1}, kHrOk},
      {"no host flag", 0x1, 1, -1, {2}, kHrOk},
      {"host flag without a byte", 0x1, 0, -1, {1}, kHrInvalidArgument},
      {"host flag without a block", 0x1, -1, -1, {}, kHrUnexpected},
      {"not the host flag", 0x101, 1, -1, {1}, kHrUnexpected},
      {"status without a block", 0x107, -1, -1, {}, kHrUnexpected},
      {"output", 0x96, 28, 8, output(1, 64, 32, 0), kHrOk, {7, 256}},
      {"output of the pictures' size", 0x96, 28, 8, output(0, 0, 0, 0), kHrOk, {7, 0}},
      {"output without width", 0x96, 28, 8, output(1, 0, 32, 0), kHrInvalidArgument},
      {"output in an unknown way", 0x96, 28, 8, output(3, 64, 32, 0), kHrInvalidArgument},
      {"output of an unknown kind", 0x96, 28, 8, output(0, 0, 0, 3), kHrInvalidArgument},
      {"output from a short block", 0x96, 27, 8, output(0, 0, 0, 0), kHrInvalidArgument},
      {"output into a short block", 0x96, 28, 7, output(0, 0, 0, 0), kHrInvalidArgument},
      {"output without a block", 0x96, 28, -1, output(0, 0, 0, 0), kHrUnexpected},
      {"release of the output", 0x97, 0, 0, {}, kHrOk},
      {"release without a block", 0x97, -1, 0, {}, kHrUnexpected},
      {"unknown", 0x42, 28, 8, output(0, 0, 0, 0), kHrUnexpected},
  };
  Decoding9 decoding;
  Dx9Player& player = *decoding.player;
  ASSERT_TRUE(player.Open());
  for (const Case& row : cases) {
    SCOPED_TRACE(row.name);
    std::vector<u32> in = row.in;
    in.resize(16);
    u32 out[2] = {7, 7};
    DxvaPrivateBuffer inBlock = {in.data(), u32(row.inBytes)};
    DxvaPrivateBuffer outBlock = {out, u32(row.outBytes)};
    EXPECT_EQ(player.Extend(row.function, row.inBytes < 0 ? nullptr : &inBlock,
                            row.outBytes < 0 ? nullptr : &outBlock),
              row.result);
    EXPECT_EQ(out[0], row.out[0]);
    EXPECT_EQ(out[1], row.out[1]);
    ASSERT_TRUE(player.Play(1));
  }
  // Without memory for it there is no output, but there are pictures.
  std::vector<u32> large = output(1, 64, 32, 0);
  u32 answer[2];
  DxvaPrivateBuffer largeBlock = {large.data(), 28}, answerBlock = {answer, sizeof(answer)};
  decoding.host.failCall = decoding.host.callCount + 1;
  EXPECT_EQ(player.Extend(0x96, &largeBlock, &answerBlock), kHrFail);
  EXPECT_TRUE(player.Play(1));

  void* handle = nullptr;
  DxvaPrivateBuffer out = {&handle, sizeof(handle)};
  EXPECT_EQ(player.Extend(0x725, nullptr, &out), kHrOk);
  EXPECT_EQ(handle, player.decoder);

  // 12 bytes for each picture: the last one comes first.
  std::vector<u8> status(24, 0xEE);
  out = {status.data(), u32(status.size())};
  EXPECT_EQ(player.Extend(0x07, nullptr, &out), kHrOk);
  EXPECT_EQ(status[0], 5);
  player.DestroyDecoder();
  constexpr Guid kMpeg4 = MakeGuid("ED418A9F-010D-4EDA-9AE3-9A65358D8D2E");
  ASSERT_EQ(player.CreateDecoder(kMpeg4, 64, 32), kHrOk);
  EXPECT_EQ(player.Extend(0x07, nullptr, &out), kHrNotAvailable);

  decoding.host.shell->familyCaps->adtEnabled = false;
  std::vector<u32> request = output(0, 0, 0, 0);
  DxvaPrivateBuffer in = {request.data(), 28};
  EXPECT_EQ(player.Extend(0x96, &in, &out), kHrNotImplemented);
  EXPECT_EQ(player.Extend(0x97, &in, &out), kHrNotImplemented);
}

TEST(Dx9Decoder, TargetsMayGoWhileTheirCopiesAreRead) {
  for (const u32 mode : {kReadbackShared, kReadbackUntilUnlock, kReadbackKept}) {
    SCOPED_TRACE(mode);
    Decoding9 decoding;
    Dx9Player& player = *decoding.player;
    decoding.host.device->decodeBufferOptions->adtMode = mode;
    ASSERT_TRUE(player.Open());
    u32 request[7] = {0, 0, 0, 1, 64, 32, 0}, pitch[2] = {};
    const DxvaPrivateBuffer in = {request, sizeof(request)};
    DxvaPrivateBuffer out = {pitch, sizeof(pitch)};
    ASSERT_EQ(player.Extend(0x96, &in, &out), kHrOk);
    for (u32 i = 0; i < 3; ++i) {
      ASSERT_TRUE(player.Play(1));
      D3DDDIARG_LOCK lock = {};
      VideoResource* const target = decoding.host.GetWrapper(player.target);
      ASSERT_EQ(decoding.host.library.lockResource(decoding.host.device, target, &lock), kHrOk);
      decoding.host.DestroyResource(player.target);
      player.target =
          decoding.host.CreateResource(MakeFourCc("NV12"), 64, 32, kResourceDecodeTarget);
    }
  }
}

// --- HEVC for good

TEST(Dx9Decoder, SwitchesOfHevcAreRemembered) {
  const std::pair<Guid, std::vector<std::pair<u32, char>>> cases[] = {
      {MakeGuid("EA72396A-67EC-4781-BEDE-56F498F04EF2"), {{0, '1'}, {2, '3'}}},
      {MakeGuid("C152CA8F-738C-461B-AD89-FC292CF8F162"), {{1, '0'}, {3, '2'}}},
      {MakeGuid("65D1FA41-58AF-453A-9CAB-5D981156DA9F"), {{0, '2'}, {1, '3'}}},
      {MakeGuid("2DB154B6-DBB2-4079-A3FF-60D7A898A6AB"), {{2, '0'}, {7, '1'}}},
  };
  constexpr u32 kWriteRegistry = 0x00400116;
  Decoding9 decoding(GpuVariant::k143b);
  Dx9Player& player = *decoding.player;
  std::string written;
  decoding.host.driver.SetAnswer(kWriteRegistry, [&](std::span<const u32> in, std::span<u32>) {
    const auto read = [&](u32 word) { return reinterpret_cast<const char*>(in[word]); };
    EXPECT_EQ(in[6], u32(os::kRegistryBytes));
    EXPECT_STREQ(read(7), "VForceKDXH265ISV");
    EXPECT_STREQ(read(10), "UMD\\DXVA");
    written.assign(read(9), in[8]);
    return 0;
  });
  for (const auto& [guid, changes] : cases) {
    for (const auto& [before, after] : changes) {
      decoding.Set(kSetting_VForceKDXH265ISV, before);
      ASSERT_EQ(player.CreateDecoder(guid, 64, 32), kHrOk);
      player.End();
      EXPECT_EQ(written, "") << "after one picture";
      player.End();
      EXPECT_EQ(written, std::string({after, 0, 0, 0}));
      written.clear();
      player.End();
      EXPECT_EQ(written, "") << "a second time";
      player.DestroyDecoder();
    }
  }
  EXPECT_EQ(PersistHevcDecodeSwitch(decoding.host.device, kH264Decoder), kResultOk);
  EXPECT_EQ(written, "");
}

TEST(Dx9Decoder, AllocatesNothingForAPicture) {
  for (const u32 threaded : {0u, 1u}) {
    SCOPED_TRACE(threaded);
    Decoding9 decoding;
    Dx9Player& player = *decoding.player;
    decoding.Set(kSetting_EnableDx9MTDecoder, threaded);
    ASSERT_TRUE(player.Open());
    for (u32 i = 0; i < 40; ++i) ASSERT_TRUE(player.Play(u8(i)));

    const HostCost& cost = decoding.host.cost;
    const u32 before = allocationCount, submissions = cost.submissions;
    const HResult results[] = {player.Begin(), player.Execute(player.buffers), player.End()};
    EXPECT_EQ(allocationCount, before);
    for (const HResult result : results) EXPECT_EQ(result, kHrOk);
    EXPECT_EQ(cost.submissions, submissions + 1);
  }
}

}  // namespace
}  // namespace roz
