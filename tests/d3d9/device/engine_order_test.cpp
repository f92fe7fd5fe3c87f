#include <gtest/gtest.h>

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

}  // namespace
}  // namespace roz
