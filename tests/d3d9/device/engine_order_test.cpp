#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "core/device/video_device.h"
#include "tests/d3d9/decode/decoding9.h"

namespace roz {
namespace {

// What an application does with its one decode target.
struct Playback {
  const char* name;
  u32 fields;    // that come into the target, one after the other
  u32 everyNth;  // picture is shown
  u32 firstShown;
};
constexpr Playback kPlaybacks[] = {{"frames, ordered by the host, too", 1, 1, 0},
                                   {"frames", 1, 1, 0},
                                   {"fields", 2, 1, 0},
                                   {"every third picture", 1, 3, 0},
                                   {"not the first pictures", 1, 1, 9}};

// The target is used again and again while the engines are still busy with older pictures.
TEST(EngineOrder, EachCopyShowsItsPicture) {
  constexpr i32 kWidth = Dx9Player::kWidth, kHeight = Dx9Player::kHeight;
  constexpr u32 kPictures = 24;
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    Decoding9 decoding{GpuVariant(variant)};
    Dx9Host& host = decoding.host;
    Dx9Player& player = *decoding.player;
    ASSERT_TRUE(player.Open());
    std::vector<u8> shades;
    for (u32 i = 0; i < kPictures; ++i) {
      ASSERT_TRUE(player.Play(u8(i)));
      shades.push_back(player.GetShade());
    }
    for (const Playback& playback : kPlaybacks) {
      using enum EngineQueues::Order;
      host.engines.order = &playback == kPlaybacks ? ByAllocations : ByFencesOnly;
      SCOPED_TRACE(testing::Message() << variant << ", " << playback.name);
      u32 copies[kPictures] = {};
      for (u32 i = 0; i < kPictures; ++i) {
        for (u32 field = 1; field < playback.fields; ++field) ASSERT_TRUE(player.Play(0));
        ASSERT_TRUE(player.Play(u8(i)));
        if (i < playback.firstShown || i % playback.everyNth != 0) continue;
        copies[i] = host.CreateResource(MakeFourCc("NV12"), kWidth, kHeight, 0);
        const HostBltArguments request = {.size = sizeof(request),
                                          .fromRect = {0, 0, kWidth, kHeight},
                                          .from = host.GetWrapper(player.target),
                                          .toRect = {0, 0, kWidth, kHeight},
                                          .to = host.GetWrapper(copies[i])};
        HostRequestStatus status = {};
        ASSERT_EQ(host.library.blt(host.device, &request, &status), 0u);
      }
      for (u32 i = 0; i < kPictures; ++i) {
        if (copies[i] == 0) continue;
        EXPECT_EQ(*host.GetPixels(copies[i]), shades[i]) << i;
        host.DestroyResource(copies[i]);
      }
    }
  }
}

// The library is only asked whether it makes them.
TEST(EngineOrder, TheHostsOwnCopiesStayBetweenPictures) {
  constexpr i32 kWidth = Dx9Player::kWidth, kHeight = Dx9Player::kHeight;
  constexpr u8 kShade = 77;
  Decoding9 decoding;
  Dx9Host& host = decoding.host;
  Dx9Player& player = *decoding.player;
  ASSERT_TRUE(player.Open());
  const auto make = [&] { return host.CreateResource(MakeFourCc("NV12"), kWidth, kHeight, 0); };
  const u32 caption = make(), copy = make();
  *host.GetPixels(caption) = kShade;
  const auto blt = [&](u32 to, u32 from) {
    const HostBltRequest request = {.fromRect = {0, 0, kWidth, kHeight},
                                    .toRect = {0, 0, kWidth, kHeight},
                                    .fromResource = from,
                                    .toResource = to};
    EXPECT_EQ(host.callbacks.blt(Dx9Host::kDeviceHandle, &request), 1u);
  };
  ASSERT_TRUE(player.Play(0));
  blt(player.target, caption);
  EXPECT_EQ(player.GetShade(), kShade);
  blt(copy, player.target);
  ASSERT_TRUE(player.Play(1));
  EXPECT_NE(player.GetShade(), kShade);
  EXPECT_EQ(*host.GetPixels(copy), kShade);
}

// One that the library makes with the host's help, so that the host asks for it again.
TEST(EngineOrder, ACopyWaitsOnceForItsPictureAndThePictureOnceForTheCopy) {
  constexpr i32 kWidth = Dx9Player::kWidth, kHeight = Dx9Player::kHeight;
  Decoding9 decoding;
  Dx9Host& host = decoding.host;
  Dx9Player& player = *decoding.player;
  ASSERT_TRUE(player.Open());
  const u32 copy = host.CreateResource(MakeFourCc("NV12"), kWidth, kHeight, 0);
  const HostBltRequest request = {.fromRect = {0, 0, kWidth, kHeight},
                                  .toRect = {0, 0, kWidth, kHeight},
                                  .fromResource = player.target,
                                  .toResource = copy};
  for (u32 i = 0; i < 8; ++i) {
    host.signalCount = host.waitCount = 0;
    ASSERT_TRUE(player.Play(u8(i)));
    ASSERT_EQ(host.callbacks.blt(Dx9Host::kDeviceHandle, &request), 1u);
    if (i == 0) continue;
    EXPECT_EQ(host.signalCount, 2u) << i;
    EXPECT_EQ(host.waitCount, 2u) << i;
  }
}

// Decoders come and go, hosts refuse signals, pictures come that nobody looks at.
TEST(EngineOrder, CopiesShowTheirPicturesWhateverHappens) {
  constexpr i32 kWidth = Dx9Player::kWidth, kHeight = Dx9Player::kHeight;
  constexpr u8 kShade = 77;
  constexpr u32 kContents = 16, kSteps = 300;
  for (const GpuVariant variant : {GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k143b}) {
    std::minstd_rand random;
    Decoding9 decoding(variant);
    Dx9Host& host = decoding.host;
    Dx9Player& player = *decoding.player;
    ASSERT_TRUE(player.Open());
    std::vector<u8> shades;
    for (u32 i = 0; i < kContents; ++i) {
      ASSERT_TRUE(player.Play(u8(i)));
      shades.push_back(player.GetShade());
    }
    const auto make = [&](u32 flags) {
      return host.CreateResource(MakeFourCc("NV12"), kWidth, kHeight, flags);
    };
    const auto copy = [&](u32 to, u32 from) {
      const HostBltRequest request = {.fromRect = {0, 0, kWidth, kHeight},
                                      .toRect = {0, 0, kWidth, kHeight},
                                      .fromResource = from,
                                      .toResource = to};
      EXPECT_EQ(host.callbacks.blt(Dx9Host::kDeviceHandle, &request), 1u);
    };
    const u32 caption = make(0), firstTarget = player.target;
    *host.GetPixels(caption) = kShade;
    struct Picture {
      u32 resource = 0;
      u8 shade = 0;
    };
    Picture targets[3];
    for (Picture& target : targets) target.resource = make(kResourceDecodeTarget);
    std::vector<Picture> copies;
    const auto play = [&](Picture& target) {
      const u32 content = random() % kContents;
      player.target = target.resource;
      EXPECT_TRUE(player.Play(u8(content)));
      target.shade = shades[content];
    };
    for (Picture& target : targets) play(target);
    for (u32 i = 0; i < kSteps; ++i) {
      host.refusesSignals = random() % 8 == 0;
      std::ranges::fill(host.engines.durations, random() % 10);
      host.engines.copyDuration = random() % 10;
      Picture& target = targets[random() % std::size(targets)];
      switch (random() % 16) {
        case 0:
          player.DestroyDecoder();
          EXPECT_EQ(player.CreateDecoder(kH264Decoder, kWidth, kHeight), 0u);
          break;
        case 1:
          for (u32 unseen = 0; unseen < 40; ++unseen) play(target);
          break;
        case 2:
          copy(target.resource, caption);
          target.shade = kShade;
          break;
        case 3:
        case 4:
        case 5:
        case 6:
          copies.push_back({make(0), target.shade});
          copy(copies.back().resource, target.resource);
          break;
        default:
          play(target);
      }
    }
    for (const Picture& one : copies) EXPECT_EQ(*host.GetPixels(one.resource), one.shade);
    for (const Picture& one : targets) EXPECT_EQ(*host.GetPixels(one.resource), one.shade);
    player.target = firstTarget;
  }
}

}  // namespace
}  // namespace roz
