#include <algorithm>
#include <functional>
#include <random>
#include <vector>

#include "encode/interface/encode_interface_factory.h"
#include "gpu/family/gpu.h"
#include "standin/changed_calls.h"
#include "standin/dx9_player.h"
#include "standin/kex_firmware.h"
#include "tests/encode/interface/encoder_road.h"

namespace roz {
namespace {

using Words = std::vector<u32>;

enum Kind : u32 { kFull, kLayers, kDisplay };

// An application that uses the older H.264 encoder through everything that the library has.
struct KexApplication {
  KexApplication(GpuVariant variant, bool isDx11)
      : road(MakeEncoderRoad(variant, isDx11)), firmware(road->GetMemory()) {
    for (const EngineKind engine :
         {kEngineKex, kEngineKexSecond, kEngineKexDisplay, kEngineKexDual}) {
      road->GetGpu().SetHandler(engine, std::ref(firmware));
    }
    constexpr u32 kType = 101;
    EXPECT_TRUE(road->Open(kType));
    EXPECT_EQ(Run(1, {0x120003}), kEncodeOk);
    EXPECT_EQ(Run(49, {0x60000}), kEncodeOk);
  }
  ~KexApplication() {
    road->Close();
    EXPECT_EQ(road->CountLeftovers(), 0);
  }

  static u32 At(const void* block) { return reinterpret_cast<u32>(block); }

  u32 Send(Words block) {
    EXPECT_EQ(road->Send(block.data()), kHrOk) << block[0];
    handle = block[4];
    return block[2];
  }
  u32 Run(u32 command, const Words& values = {}) {
    Words words = {0, 0};
    words.insert(words.end(), values.begin(), values.end());
    words.resize(16);
    return Send({command, session, 1, At(words.data()), At(output)});
  }

  // Only what the session is to be like; the rest says where that stands.
  void Change(Words& words, size_t first) {
    for (size_t i = first; i < words.size(); ++i) words[i] = changes.Change("setting", words[i]);
  }

  u32 Create(Kind kind) {
    Words full(23), layers(19);
    std::ranges::copy(Words{0, 0, 640, 480, 30, 1, 1, 66, 30, 0, 5}, full.begin());
    std::ranges::copy(Words{0, 0, 640, 480, 30, 1, 1, 66, 30, 0, 1, 8, 9, 5}, layers.begin());
    const Words stream = {
        0, 0, kind == kFull ? 1u : 3u, At(kind == kFull ? &full[0] : &layers[0]), 0, 0, 0, 0};
    Words display = {0, 0, 0, 1, 640, 480, 66, 30, 30, 1, 0, 1, 0, 0, 0, 0, 0};
    for (Words* const settings : {&full, &layers, &display}) Change(*settings, 2);
    const u32 status = kind == kDisplay ? Send({50, 0, 1, At(display.data()), 0})
                                        : Send({5, 0, 1, At(stream.data()), 0});
    session = handle;
    return status;
  }
  u32 Destroy(Kind kind) { return Send({kind == kDisplay ? 51u : 6u, 0, 1, session, At(output)}); }

  u32 Encode() {
    Words parameters = {0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    Change(parameters, 0);
    const u32 items[] = {1, At(parameters.data()), 2, 0};
    return Run(13, {2, At(items)});
  }
  u32 CountOutputs(Kind kind) {
    u32 records[16][14] = {};
    for (auto& record : records) record[0] = kind == kDisplay ? 56 : 40;
    output[3] = At(records);
    return Run(kind == kDisplay ? 57 : 15, {8}) == kEncodeOk ? output[2] : 0;
  }

  // The oldest one of a full session; false: there is none.
  bool TakeOutput() {
    u32 record[14] = {40};
    output[3] = At(record);
    return Run(15, {1}) == kEncodeOk && output[2] == 1 && Run(16, {record[2]}) == kEncodeOk;
  }

  std::unique_ptr<EncoderRoad> road;
  KexFirmware firmware;
  u32 session = 0, handle = 0;
  u32 output[80] = {};
  ChangedCalls changes{{}};
};

TEST(KexHosts, SessionsRunOnBothApis) {
  for (const GpuVariant variant : {GpuVariant::k125a, GpuVariant::k142b}) {
    for (const bool isDx11 : {false, true}) {
      for (const Kind kind : {kFull, kLayers, kDisplay}) {
        SCOPED_TRACE(testing::Message() << u32(variant) << (isDx11 ? ", 11, " : ", 9, ") << kind);
        KexApplication application(variant, isDx11);
        ASSERT_EQ(application.Create(kind), kEncodeOk);
        if (kind == kDisplay) {
          ASSERT_EQ(application.Run(54), kEncodeOk);
          application.road->FinishWork();
          application.firmware.EncodeDisplay();
        } else {
          ASSERT_EQ(application.Encode(), kEncodeOk);
        }
        application.road->FinishWork();
        EXPECT_EQ(application.CountOutputs(kind), 1u);
        EXPECT_EQ(application.Destroy(kind), kEncodeOk);
      }
    }
  }
}

// All engines work on one decode target, and on one picture for the encoder.
TEST(KexHosts, TakePicturesWhileOthersAreDecoded) {
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    if (GpuVariant(variant) == GpuVariant::k110c) continue;  // without an encoder
    SCOPED_TRACE(variant);
    KexApplication application(GpuVariant(variant), false);
    auto& road = static_cast<EncoderRoad9&>(*application.road);
    Dx9Player player(road.GetHost());
    ASSERT_TRUE(player.Open());
    ASSERT_EQ(application.Create(kFull), kEncodeOk);
    for (u32 i = 0; i < 8; ++i) {
      ASSERT_TRUE(player.Play(u8(i)));
      if (i % 4 == 3) continue;
      ASSERT_TRUE(road.Scale(player.target, Dx9Player::kWidth, Dx9Player::kHeight));
      ASSERT_EQ(application.Encode(), kEncodeOk);
    }
    for (u32 i = 0; i < 6; ++i) {
      road.FinishWork();
      EXPECT_TRUE(application.TakeOutput()) << i;
    }
    EXPECT_EQ(application.Destroy(kFull), kEncodeOk);
    player.Close();
  }
}

TEST(KexHosts, SessionsCanBeClosedAtAnyMoment) {
  std::mt19937 random(15);
  const auto below = [&](u32 limit) { return u32(random() % limit); };
  for (const bool isDx11 : {false, true}) {
    KexApplication application(GpuVariant::k125a, isDx11);
    for (u32 round = 0; round < 30; ++round) {
      const Kind kind = Kind(below(2));
      ASSERT_EQ(application.Create(kind), kEncodeOk);
      for (u32 step = below(20); step > 0; --step) {
        if (below(3) == 0) {
          application.CountOutputs(kind);
        } else {
          application.Encode();
        }
      }
      if (below(3) != 0) {  // the interface closes what the application forgets
        EXPECT_EQ(application.Destroy(kind), kEncodeOk);
      }
    }
  }
}

// Whatever an application asks for, the next session encodes.
TEST(KexHosts, ChangedSettingsDoNoHarm) {
  constexpr u32 kRuns = 60;
  for (const bool isDx11 : {false, true}) {
    for (const Kind kind : {kFull, kLayers}) {
      KexApplication application(GpuVariant::k125a, isDx11);
      u32 valueCount = 0;
      for (u32 seed = 0; seed < kRuns; ++seed) {
        application.changes.Start(seed, valueCount);
        const bool isOpen = application.Create(kind) == kEncodeOk;
        for (u32 step = 0; isOpen && step < 3; ++step) {
          application.Encode();
          application.CountOutputs(kind);
        }
        valueCount = application.changes.Stop();
        SCOPED_TRACE(testing::Message() << kind << (isDx11 ? ", 11, seed " : ", 9, seed ") << seed);
        if (isOpen) {
          EXPECT_EQ(application.Destroy(kind), kEncodeOk);
        }
        ASSERT_EQ(application.Create(kind), kEncodeOk);
        ASSERT_EQ(application.Encode(), kEncodeOk);
        application.road->FinishWork();
        ASSERT_EQ(application.CountOutputs(kind), 1u);
        ASSERT_EQ(application.Destroy(kind), kEncodeOk);
      }
    }
  }
}

}  // namespace
}  // namespace roz
