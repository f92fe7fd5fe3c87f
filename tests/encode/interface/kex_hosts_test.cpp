#include <algorithm>
#include <functional>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "core/device/kex_encode_options.h"
#include "core/os/os_event.h"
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
      road->GetGpu().SetHandler(engine, [this](std::span<const u32> words) {
        if (isHeld) return void(held.emplace_back(words.begin(), words.end()));
        firmware(words);
      });
    }
    constexpr u32 kType = 101;
    EXPECT_TRUE(road->Open(kType));
    EXPECT_EQ(Run(49, {0x60000}), kEncodeOk);
    EXPECT_EQ(Run(1, {0x120003}), kEncodeOk);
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
    void (*const notify)(KexApplication*) = [](KexApplication* self) {
      self->react();
      self->hasReacted.Set();
    };
    const u32 notification[] = {0, 0, At(this), reinterpret_cast<u32>(notify)};
    const Words stream = {0,
                          react != nullptr,
                          kind == kFull ? 1u : 3u,
                          At(kind == kFull ? &full[0] : &layers[0]),
                          0,
                          react != nullptr ? At(notification) : 0,
                          0,
                          0};
    Words display = {0, 0, 0, 1, 640, 480, 66, 30, 30, 1, 0, 1, 0, 0, 0, 0, 0};
    for (Words* const settings : {&full, &layers, &display}) Change(*settings, 2);
    if (reservedReferences != 0) {
      full[1] = layers[1] = 1 << 2;
      full[14] = layers[17] = 1;
      full[15] = layers[18] = reservedReferences;
    }
    const u32 status = kind == kDisplay ? Send({50, 0, 1, At(display.data()), 0})
                                        : Send({5, 0, 1, At(stream.data()), 0});
    session = handle;
    return status;
  }
  u32 Destroy(Kind kind) { return Send({kind == kDisplay ? 51u : 6u, 0, 1, session, At(output)}); }

  u32 Encode(u32 pictureType = 0, u32 receivedReferences = 0) {
    Words parameters = {0, 0, 0, 1, pictureType, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0};
    if (receivedReferences != 0) {
      parameters[1] = 1 << 4;
      parameters[9] = 1;
      parameters[10] = receivedReferences;
    }
    Change(parameters, 0);
    const u32 items[] = {1, At(parameters.data()), 2, 0};
    return Run(13, {2, At(items)});
  }
  // The picture needs no copy, and the encoder writes what decoders will see into the second one.
  u32 EncodeInPlace() {
    const Words parameters = {0, 0x40, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0, 0};
    const u32 items[] = {1, At(parameters.data()), 2, 0, 5, 0};
    return Run(13, {3, At(items)});
  }
  u32 CountOutputs(Kind kind) {
    const u32 words = kind == kDisplay ? 14 : 10;
    for (u32 i = 0; i < 16; ++i) records[i * words] = words * 4;
    output[3] = At(records);
    return Run(kind == kDisplay ? 57 : 15, {8}) == kEncodeOk ? output[2] : 0;
  }

  // The oldest one of a full session; false: there is none.
  bool TakeOutput() {
    u32 record[14] = {40};
    output[3] = At(record);
    return Run(15, {1}) == kEncodeOk && output[2] == 1 && Run(16, {record[2]}) == kEncodeOk;
  }

  // How many there were.
  u32 ReleaseOutputs() {
    u32 count = 0;
    road->FinishWork();
    while (const u32 more = CountOutputs(kFull)) {
      count += more;
      EXPECT_EQ(Run(16, {records[(more - 1) * 10 + 2]}), kEncodeOk);
      road->FinishWork();
    }
    return count;
  }
  void LetGo() {
    road->FinishWork();
    isHeld = false;
    for (const Words& words : std::exchange(held, {})) firmware(words);
  }

  std::unique_ptr<EncoderRoad> road;
  KexFirmware firmware;
  bool isHeld = false;  // what comes for the firmware
  std::vector<Words> held;
  u32 reservedReferences = 0;
  u32 records[16 * 14] = {};
  u32 session = 0, handle = 0;
  u32 output[80] = {};
  ChangedCalls changes{{}};
  std::function<void()> react;  // to a picture that is done; on another thread
  OsEvent hasReacted{false};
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

// All engines work on one decode target, and on the pictures for the encoder: it copies them, or
// reads one and writes the other.
TEST(KexHosts, TakePicturesWhileOthersAreDecoded) {
  for (u32 number = 0; number < 2 * kGpuVariantCount; ++number) {
    const GpuVariant variant = GpuVariant(number / 2);
    const bool isInPlace = number % 2 != 0;
    if (variant == GpuVariant::k110c) continue;  // without an encoder
    SCOPED_TRACE(testing::Message() << u32(variant) << (isInPlace ? ", in place" : ", copied"));
    KexApplication application(variant, false);
    auto& road = static_cast<EncoderRoad9&>(*application.road);
    Dx9Player player(road.GetHost());
    ASSERT_TRUE(player.Open());
    ASSERT_EQ(application.Create(kFull), kEncodeOk);
    if (isInPlace) road.pictures.push_back(road.AddPicture());
    for (u32 i = 0; i < 8; ++i) {
      ASSERT_TRUE(player.Play(u8(i)));
      if (i % 4 == 3) continue;
      ASSERT_TRUE(road.Scale(player.target, Dx9Player::kWidth, Dx9Player::kHeight));
      ASSERT_EQ(isInPlace ? application.EncodeInPlace() : application.Encode(), kEncodeOk);
      std::swap(road.pictures.front(), road.pictures.back());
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

TEST(KexHosts, SessionsAndInterfacesMayBeClosedFromTheirCallback) {
  for (const bool isDx11 : {false, true}) {
    for (const bool isWhole : {false, true}) {
      KexApplication application(GpuVariant::k125a, isDx11);
      std::mutex turn;  // the runtime lets one thread in at a time
      application.react = [&] {
        const std::scoped_lock lock(turn);
        if (isWhole) return application.road->CloseInterface();
        EXPECT_EQ(application.Destroy(kFull), kEncodeOk);
      };
      ASSERT_EQ(application.Create(kFull), kEncodeOk);
      {
        const std::scoped_lock lock(turn);
        ASSERT_EQ(application.Encode(), kEncodeOk);
      }
      ASSERT_TRUE(application.hasReacted.Wait(10'000));
      if (isWhole) continue;
      application.react = nullptr;
      ASSERT_EQ(application.Create(kFull), kEncodeOk);
      EXPECT_EQ(application.Encode(), kEncodeOk);
    }
  }
}

thread_local KexApplication* ending = nullptr;  // whose session this thread ends

// The runtime lets one thread in at a time, and the application reads each picture in its callback.
TEST(KexHosts, RecordingsMayEndWhileAPictureIsUnderWay) {
  GetMachine().whileAsleep = [] {
    if (ending == nullptr) return;
    ending->LetGo();
    EngineQueues::LetAllGoOn();
    std::this_thread::sleep_for(std::chrono::milliseconds(2));  // others may notice
  };
  for (const bool isDx11 : {false, true}) {
    SCOPED_TRACE(isDx11);
    KexApplication application(GpuVariant::k125a, isDx11);
    std::timed_mutex runtime;
    application.react = [&] {
      const std::unique_lock lock(runtime, std::chrono::seconds(10));
      ASSERT_TRUE(lock.owns_lock()) << "the two threads wait for each other";
      application.CountOutputs(kFull);
    };
    ASSERT_EQ(application.Create(kFull), kEncodeOk);
    const std::scoped_lock lock(runtime);
    application.isHeld = true;
    ASSERT_EQ(application.Encode(), kEncodeOk);
    ending = &application;
    EXPECT_EQ(application.Destroy(kFull), kEncodeOk);
    ending = nullptr;
    EXPECT_FALSE(application.hasReacted.Wait(0));
  }
  GetMachine().whileAsleep = EngineQueues::LetAllGoOn;
}

// Some applications destroy what they still use. The pictures behind refer to it.
TEST(KexHosts, PicturesThatWaitMayGo) {
  for (const GpuVariant variant : {GpuVariant::k125a, GpuVariant::k142b}) {
    for (const bool isDx11 : {false, true}) {
      SCOPED_TRACE(testing::Message() << u32(variant) << (isDx11 ? ", 11" : ", 9"));
      KexApplication application(variant, isDx11);
      EncoderRoad& road = *application.road;
      road.GetDevice()->kexEncodeOptions->enableYuvCopy = false;
      ASSERT_EQ(application.Create(kFull), kEncodeOk);
      road.pictures.push_back(road.AddPicture());
      application.isHeld = true;
      u32 count = 0;
      while (application.EncodeInPlace() == kEncodeOk) ++count;
      road.FinishWork();
      EXPECT_GT(count, application.held.size());
      for (const u32 picture : road.pictures) road.RemovePicture(picture);
      road.pictures.clear();
      application.LetGo();
      EXPECT_EQ(application.ReleaseOutputs(), count);

      road.pictures = {road.AddPicture()};
      EXPECT_EQ(application.Encode(), kEncodeOk);
      EXPECT_EQ(application.ReleaseOutputs(), 1u);
    }
  }
}

TEST(KexHosts, ResourcesMayGoAtAnyMoment) {
  std::mt19937 random(27);
  const auto below = [&](u32 limit) { return u32(random() % limit); };
  for (const GpuVariant variant : {GpuVariant::k125a, GpuVariant::k142b}) {
    for (const bool isDx11 : {false, true}) {
      for (const bool copiesPictures : {false, true}) {
        KexApplication application(variant, isDx11);
        EncoderRoad& road = *application.road;
        road.GetDevice()->kexEncodeOptions->enableYuvCopy = copiesPictures;
        road.pictures.push_back(road.AddPicture());
        ASSERT_EQ(application.Create(kFull), kEncodeOk);
        for (u32 round = 0; round < 40; ++round) {
          application.isHeld = below(2) == 0;
          for (u32 step = below(12); step > 0; --step) {
            if (below(4) == 0) application.CountOutputs(kFull);
            application.EncodeInPlace();
            if (below(2) != 0) continue;
            u32& picture = road.pictures[below(2)];
            road.RemovePicture(std::exchange(picture, road.AddPicture()));
          }
          application.LetGo();
          application.ReleaseOutputs();
          ASSERT_EQ(application.EncodeInPlace(), kEncodeOk);
          EXPECT_EQ(application.ReleaseOutputs(), 1u);
        }
      }
    }
  }
}

// The other side tells which references it has, and by then none of them is left here.
TEST(KexHosts, GoOnAfterLateMessagesAboutLostPictures) {
  constexpr u32 kIdr = 2, kUnknown = 1 << 8;
  for (const GpuVariant variant : {GpuVariant::k125a, GpuVariant::k142b}) {
    for (const bool isDx11 : {false, true}) {
      for (const Kind kind : {kFull, kLayers}) {
        SCOPED_TRACE(testing::Message() << u32(variant) << (isDx11 ? ", 11, " : ", 9, ") << kind);
        KexApplication application(variant, isDx11);
        application.reservedReferences = 2;
        ASSERT_EQ(application.Create(kind), kEncodeOk);
        const auto encode = [&](u32 type, u32 received) {
          application.ReleaseOutputs();
          return application.Encode(type, received);
        };
        for (u32 i = 0; i < 3; ++i) ASSERT_EQ(encode(0, 0), kEncodeOk);
        EXPECT_EQ(encode(0, kUnknown), kEncodeFailed);
        EXPECT_EQ(encode(0, kUnknown), kEncodeFailed);
        EXPECT_EQ(encode(0, 0), kEncodeOk);
        EXPECT_EQ(encode(0, 1), kEncodeOk);

        // Nothing else than an IDR picture can follow, so it doesn't wait for the layers.
        EXPECT_EQ(encode(kIdr, kUnknown), kEncodeOk);
        application.road->FinishWork();
        constexpr u32 kEncode = 0x3000001, kTypeWord = 16, kCodedIdr = 3;
        const auto* const picture = application.firmware.tasks.back().Find(kEncode);
        ASSERT_NE(picture, nullptr);
        EXPECT_EQ(picture->payload[kTypeWord], kCodedIdr);
        EXPECT_EQ(encode(0, 0), kEncodeOk);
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
