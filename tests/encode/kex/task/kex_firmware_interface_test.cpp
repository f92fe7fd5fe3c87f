#include "encode/kex/task/kex_firmware_interface.h"

#include "encode/kex/task/transport_stuffing.h"
#include "platform/rounding.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {
namespace {

constexpr u32 kRingBytes = 2 * 1887440;

struct KexFirmwareInterfaceTest : KexDeviceTest {
  KexFirmwareInterfaceTest() : KexDeviceTest(kEngineKexDisplay) {
    options->minOutputsDisplay = 2;
    options->numFeedbackDisplay = 4;
    options->numTasksDisplay = 2;
    // The firmware: remembers where it was told to leave things.
    device.gpu.SetHandler(kEngineKexDisplay, [this](std::span<const u32> words) {
      for (const ReadPackage& package : ReadPackages(words)) {
        if (package.id == 0x5000005) feedback = package.GetAddress(0);
        if (package.id == 0x5000004) ring = package.GetAddress(0);
      }
    });
  }
  ~KexFirmwareInterfaceTest() override {
    if (firmware != nullptr) firmware->Release(&device);
  }

  void Open(u32 mode) {
    firmware = std::make_unique<KexFirmwareInterface>(
        writer.get(), KexDisplayOutput{.width = 640, .height = 480, .mode = mode});
    ASSERT_EQ(firmware->Initialize(&device, {}), kResultOk);
    KexPackageSet* task = nullptr;
    ASSERT_EQ(firmware->AcquireTask(&device, &task), kResultOk);
    task->operation = kKexDisplayStop;
    ASSERT_EQ(firmware->Submit(&device), kResultOk);
  }

  u32& Index(u32 which) {
    return *reinterpret_cast<u32*>(device.memory.At(feedback + 4 * which, 4));
  }
  u8* GetRing(u32 offset) { return device.memory.At(ring + offset, 1); }

  // The firmware finishes something.
  void Finish(const KexFeedbackRecord& record) {
    const u64 address = feedback + 8 + u64(Index(1)) * sizeof(record);
    std::memcpy(device.memory.At(address, sizeof(record)), &record, sizeof(record));
    Index(1) = (Index(1) + 1) % 4;
  }

  Result Query() {
    count = std::size(outputs);
    std::ranges::fill(outputs, KexOutputDescriptor{});
    return firmware->QueryOutputs(&device, &count, outputs, false);
  }

  std::unique_ptr<KexFirmwareInterface> firmware;
  u64 feedback = 0, ring = 0;
  u32 count = 0;
  KexOutputDescriptor outputs[8];
};

TEST_F(KexFirmwareInterfaceTest, OutputsKeepTheirNumbersUntilTheyAreReleased) {
  Open(2);
  Finish({});  // nothing came of it
  Finish({.hasOutput = 1, .hasSecondOutput = 1, .start = kRingBytes - 10, .bytes = 10});
  Finish({});
  Finish({.hasOutput = 1, .start = kRingBytes - 10, .bytes = 11, .pictureType = 3});
  EXPECT_EQ(Index(1), 0u);
  EXPECT_EQ(Query(), kResultOk);
  EXPECT_EQ(count, 0u);  // the firmware went all round: nothing to tell from an empty ring

  Index(1) = 3;
  ASSERT_EQ(Query(), kResultOk);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(outputs[0].number, 1u);
  EXPECT_EQ(outputs[0].type, 4u);
  EXPECT_EQ(outputs[0].data, GetRing(kRingBytes - 10));
  EXPECT_EQ(outputs[1].number, 1u);
  EXPECT_EQ(outputs[1].type, 5u);
  EXPECT_EQ(Index(0), 1u);

  Index(1) = 0;
  ASSERT_EQ(Query(), kResultOk);
  ASSERT_EQ(count, 3u);
  EXPECT_EQ(outputs[2].number, 2u);
  EXPECT_EQ(outputs[2].pictureType, 1u);
  EXPECT_NE(outputs[2].data, GetRing(kRingBytes - 10));  // it goes on at the start of the ring
  EXPECT_EQ(outputs[2].size, 11u);

  EXPECT_EQ(firmware->ReleaseOutputs(&device, 1), kResultOk);
  EXPECT_EQ(Index(0), 3u);  // with the empty one
  EXPECT_EQ(firmware->ReleaseOutputs(&device, 1), kResultOk);
  EXPECT_EQ(Index(0), 3u);
  EXPECT_EQ(firmware->ReleaseOutputs(&device, 99), kResultOk);
  EXPECT_EQ(Index(0), 0u);

  Finish({.hasOutput = 1, .bytes = 1});
  ASSERT_EQ(Query(), kResultOk);
  EXPECT_EQ(outputs[0].number, 3u);
}

TEST_F(KexFirmwareInterfaceTest, NonsenseFromTheFirmwareIsNotFollowed) {
  Open(4);
  Finish({.hasOutput = 1, .start = kRingBytes, .bytes = kRingBytes});
  Finish({.hasOutput = 1, .bytes = 20, .fillerBytes = 21});
  ASSERT_EQ(Query(), kResultOk);
  ASSERT_EQ(count, 2u);
  for (u32 i = 0; i < 2; ++i) {
    EXPECT_EQ(outputs[i].status, 2u);
    EXPECT_EQ(outputs[i].data, nullptr);
  }
  EXPECT_EQ(firmware->ReleaseOutputs(&device, 2), kResultOk);

  Finish({.hasOutput = 1, .bytes = 20, .pictureType = 1});
  Finish({.hasOutput = 1, .bytes = 20, .pictureType = 4});
  ASSERT_EQ(Query(), kResultOk);
  ASSERT_EQ(count, 2u);
  EXPECT_EQ(outputs[0].status, 2u);
  EXPECT_EQ(outputs[1].status, 1u);
  EXPECT_EQ(firmware->ReleaseOutputs(&device, 4), kResultOk);
  Index(1) = 4;  // there are four records
  ASSERT_EQ(Query(), kResultOk);
  EXPECT_EQ(count, 0u);
  Index(1) = Index(0);
}

TEST_F(KexFirmwareInterfaceTest, StuffedOutputsLiveUntilTheyAreReleased) {
  Open(1);
  Finish({.hasOutput = 1, .bytes = 376, .fillerBytes = 188});
  for (u32 i = 0; i < 20; ++i) {  // more often than there are places for copies
    ASSERT_EQ(Query(), kResultOk);
    EXPECT_EQ(outputs[0].size, 376u + 2 * 188u);
  }
  EXPECT_EQ(firmware->ReleaseOutputs(&device, 1), kResultOk);

  Finish({.hasOutput = 1, .bytes = 376, .fillerBytes = 187});
  ASSERT_EQ(Query(), kResultOk);
  EXPECT_EQ(outputs[0].size, 376u);
  EXPECT_EQ(outputs[0].data, GetRing(0));
  EXPECT_EQ(firmware->ReleaseOutputs(&device, 2), kResultOk);
}

TEST_F(KexFirmwareInterfaceTest, CompletesByItselfForTests) {
  options->tossPoints = 0x50;
  Open(4);
  EXPECT_TRUE(device.submissions.empty());
  ASSERT_EQ(Query(), kResultOk);
  ASSERT_EQ(count, 1u);
  EXPECT_EQ(outputs[0].size, 1u);
}

TEST_F(KexFirmwareInterfaceTest, FailedStartsLeaveNothing) {
  for (u32 mode : {0u, 7u}) {
    KexFirmwareInterface other(writer.get(), {.width = 64, .height = 64, .mode = mode});
    EXPECT_EQ(other.Initialize(&device, {}), kResultFailed);
  }
  for (u32 step = 1; step <= 4; ++step) {
    device.failCreation = step;
    KexFirmwareInterface other(writer.get(), {.width = 64, .height = 64, .mode = 2});
    EXPECT_EQ(other.Initialize(&device, {}), kResultFailed) << step;
    EXPECT_EQ(other.Release(&device), kResultOk);
    EXPECT_EQ(device.liveResources, 0u) << step;
  }
}

// Fills whatever it is told to.
class WillingBlitter : public SurfaceBlitter {
  Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                     const FloatRect&, const BlitParams&) override {
    return kResultOk;
  }
  Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
    return kResultOk;
  }
};

TEST_F(KexFirmwareInterfaceTest, LocalMemoryIsRegisteredWhileItIsUsed) {
  constexpr u32 kEscape = 0x2000000;
  std::vector<u32> functions;
  device.driver.SetAnswer(kEscape, [&](std::span<const u32> in, std::span<u32> out) {
    functions.push_back(in[2]);
    if (in[2] == 0x150052) out[2] = 5000;
    return 0u;
  });
  device.surfaceBlitter = std::make_unique<WillingBlitter>();
  KexFirmwareInterface local(writer.get(),
                             {.width = 640, .height = 480, .mode = 4, .localMode = true});
  ASSERT_EQ(local.Initialize(&device, {}), kResultOk);
  const u32 pictures = local.lumaPitch * 480 * 3;
  EXPECT_EQ(local.workAreas.offsets[3], DivideUp(pictures, 256) * 256 + 3 * 27904);
  EXPECT_EQ(local.Release(&device), kResultOk);
  EXPECT_EQ(functions, (std::vector<u32>{0x150052, 0x150050, 0x150051}));
}

// --- Transport streams

std::vector<u8> MakePacket(u8 flags, u8 counter, std::initializer_list<u8> payload = {}) {
  std::vector<u8> packet(188, 0xAA);
  packet[0] = 0x47, packet[1] = 0x10 | flags, packet[2] = 0x11, packet[3] = 0x10 | counter;
  std::ranges::copy(payload, packet.begin() + 4);
  return packet;
}

TEST(TransportStuffing, RepeatsThePesHeadAndCountsOn) {
  std::vector<u8> stream =
      MakePacket(0x40, 14, {0, 0, 1, 0xE0, 0, 0, 0x80, 0x80, 5, 1, 2, 3, 4, 5});
  const std::vector<u8> second = MakePacket(0, 15);
  stream.insert(stream.end(), second.begin(), second.end());
  stream.resize(2000);

  EXPECT_EQ(AppendTransportStuffing(stream.data(), 376, 2000, 187, 0x11), 376u);
  EXPECT_EQ(AppendTransportStuffing(stream.data(), 376, 563, 188, 0x11), 376u);  // no room

  // 170 bytes after the head of 14, then 184, then 46 in an adaptation field.
  ASSERT_EQ(AppendTransportStuffing(stream.data(), 376, 2000, 400, 0x11), 376 + 3 * 188u);
  const u8* packet = &stream[376];
  EXPECT_EQ(
      std::vector<u8>(packet, packet + 28),
      (std::vector<u8>{0x47, 0x50, 0x11, 0x10, 0, 0, 1, 0xE0, 0,    0,    0x80, 0x80, 5,    1,
                       2,    3,    4,    5,    0, 0, 0, 1,    0x0C, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF}));
  packet += 188;
  EXPECT_EQ(std::vector<u8>(packet, packet + 5), (std::vector<u8>{0x47, 0x10, 0x11, 0x11, 0xFF}));
  packet += 188;
  EXPECT_EQ(std::vector<u8>(packet, packet + 7),
            (std::vector<u8>{0x47, 0x10, 0x11, 0x32, 45, 0, 0xFF}));
  EXPECT_EQ(packet[187], 0x80);
}

}  // namespace
}  // namespace roz
