#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/driver_settings.h"
#include "d3d11/device/device_creation.h"
#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/d3d11_video_ddi.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

constexpr u32 kNv12 = 103, kP010 = 104, k420Opaque = 106;
constexpr Guid kH264 = MakeGuid("1B81BE68-A0C7-11D3-B984-00C04F2E73C5");
constexpr Guid kMpeg2 = MakeGuid("EE27417F-5E28-4E65-BEEA-1D26B508ADC9");
constexpr Guid kMpeg2And1 = MakeGuid("86695F12-340E-4F04-9FD3-9253DD327460");
constexpr Guid kMpeg2Idct = MakeGuid("BF22AD00-03EA-4690-8077-473346209B7E");

class DecoderCaps11 : public testing::Test {
 protected:
  void SetUp() override {
    GetMachine().registry[kAdapterRegistryPath] = {};
    ASSERT_TRUE(host.CreateDevice());
  }
  void TearDown() override { host.DestroyDevice(); }

  GpuFamilyCaps& GetCaps() { return *host.device->shell->familyCaps; }

  template <typename Record>
  Record Ask(u32 type, Record record, u32 bytes = sizeof(Record)) {
    host.Call(host.functions.laterFunctionsA[1], type, bytes, &record);
    return record;
  }

  std::vector<Guid> ListProfiles() {
    u32 count = 0;
    host.CallVideo(0, &count);
    std::vector<Guid> profiles(count);
    for (u32 i = 0; i < count; ++i) host.CallVideo(1, i, &profiles[i]);
    return profiles;
  }

  Dx11Host host{RozDxxCreateDevice, GpuVariant::k142a};
};

TEST_F(DecoderCaps11, ProfilesFollowFromTheCodecs) {
  struct Case {
    u32 codecs;
    std::vector<Guid> first;  // the shader test comes last
  };
  const Case cases[] = {{kCodecMpeg2, {kMpeg2, kMpeg2And1}},
                        {kCodecMpeg2 | kCodecMpeg2Idct, {kMpeg2, kMpeg2Idct}},
                        {kCodecHevc, {kDecodeHevcMain}},
                        {0, {}}};
  for (const Case& row : cases) {
    SCOPED_TRACE(row.codecs);
    host.DestroyDevice();
    ASSERT_TRUE(host.CreateDevice());
    GetCaps().codecMask = row.codecs;
    const std::vector<Guid> profiles = ListProfiles();
    ASSERT_GT(profiles.size(), row.first.size());
    EXPECT_TRUE(std::equal(row.first.begin(), row.first.end(), profiles.begin()));
    EXPECT_EQ(profiles.back(), kShaderTestGuid);

    GetCaps().codecMask = kCodecH264;
    EXPECT_EQ(ListProfiles(), profiles) << "listed once";
    Guid untouched = kMpeg2;
    host.CallVideo(1, u32(profiles.size()), &untouched);
    EXPECT_EQ(untouched, kMpeg2);
  }
}

TEST_F(DecoderCaps11, FormatsConfigurationsAndBuffers) {
  const auto isSupported = [&](const Guid& profile, u32 format) {
    u32 answer = 7;
    host.CallVideo(2, &profile, format, &answer);
    return answer;
  };
  EXPECT_EQ(isSupported(kH264, kNv12), 1u);
  EXPECT_EQ(isSupported(kH264, k420Opaque), 1u);
  EXPECT_EQ(isSupported(kH264, kP010), 0u);
  EXPECT_EQ(isSupported(kDecodeHevcMain10, kP010), 1u);
  EXPECT_EQ(isSupported(Guid{}, kNv12), 0u);

  DecoderDescription11 description = {kH264, 1920, 1088, kNv12};
  u32 count = 0;
  host.CallVideo(3, &description, &count);
  EXPECT_EQ(count, 2u);
  DxvaDecodeConfig config = {};
  host.CallVideo(4, &description, 1u, &config);
  EXPECT_EQ(config.guids[2], kNoEncryption);
  EXPECT_EQ(config.words[0], 2u);
  EXPECT_EQ(config.tail[1], 1);
  const DxvaDecodeConfig before = config;
  host.CallVideo(4, &description, 2u, &config);
  EXPECT_EQ(config.tail[1], before.tail[1]);
  description.width = 10'000;
  host.CallVideo(3, &description, &count);
  EXPECT_EQ(count, 0u);

  description.width = 1920;
  host.CallVideo(5, &description, &count);
  ASSERT_EQ(count, 4u);
  u32 types = 0;
  for (u32 i = 0; i < count; ++i) {
    DecoderBufferInfo11 info = {};
    host.CallVideo(6, &description, i, &info);
    types |= 1u << info.type;
    EXPECT_EQ(info.usage, 3u);
    if (info.type == 1) {
      EXPECT_EQ(info.bytes, 2048u);
    }
  }
  EXPECT_EQ(types, 1u << 1 | 1u << 5 | 1u << 6 | 1u << 7);
  DecoderBufferInfo11 info = {9, 9, 9};
  host.CallVideo(6, &description, count, &info);
  EXPECT_EQ(info.type, 9u);
}

TEST_F(DecoderCaps11, ConversionWhileDecoding) {
  const DecoderDescription11 large = {kH264, 1920, 1080, kNv12}, half = {kH264, 960, 540, kNv12};
  const DecoderDescription11 larger = {kH264, 3840, 2160, kNv12};
  const auto canConvert = [&](const DecoderDescription11& to, u32 space) {
    const DecoderConversion11 answer = Ask<DecoderConversion11>(
        2, {.input = &large, .output = &to, .outputColorSpace = space, .isSupported = 7});
    EXPECT_EQ(answer.isSupported, answer.isRealTime);
    return answer.isSupported;
  };
  EXPECT_EQ(canConvert(half, 0), 1u);
  EXPECT_EQ(canConvert(half, 3), 1u) << "H.264 may change its colour space";
  EXPECT_EQ(canConvert(larger, 0), 0u);

  DecoderDescription11 output = {};
  const auto recommended =
      Ask<DecoderRecommendation11>(3, {.input = &large, .inputColorSpace = 5, .output = &output});
  EXPECT_EQ(recommended.outputColorSpace, 5u);
  EXPECT_EQ(output.width, 1920u);
  EXPECT_EQ(output.dxgiFormat, kNv12);

  EXPECT_EQ(Ask<DecoderOptions11>(4, {.profile = kH264, .width = 1920, .height = 1080}).bits, 1u);
  EXPECT_EQ(
      Ask<DecoderOptions11>(4, {.profile = kDecodeHevcMain10, .width = 1920, .height = 1080}).bits,
      5u);
  EXPECT_EQ(Ask<DecoderOptions11>(4, {.profile = kH264, .width = 99'999}).bits, 8u);
  EXPECT_EQ(Ask<DecoderOptions11>(4, {}).bits, 8u);

  const DecoderFormat11 format = {.profile = kH264, .dxgiFormat = kNv12, .isSupported = 7};
  EXPECT_EQ(Ask(5, format).isSupported, 1u);
  EXPECT_EQ(Ask(5, format, sizeof(format) - 4).isSupported, 7u) << "too small to write to";
}

}  // namespace
}  // namespace roz
