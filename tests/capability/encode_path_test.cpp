#include <gtest/gtest.h>

#include <algorithm>

#include "core/adapter/engine_power_control.h"
#include "core/device/kex_encode_options.h"
#include "diagnostics/shared_page_registry.h"
#include "encode/interface/create_encode_factory.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// Commands are blocks of words: {command, session, status, parameters}.
struct EncodePathTest : testing::Test {
  EncodePathTest() {
    device.AddWriter(kEngineKexDual);
    jobs = static_cast<FakeDeviceContext*>(device.AddWriter(kEngineRegisterJobs)->context.get());
    device.kexEncodeOptions = std::make_unique<KexEncodeOptions>();
    device.kexEncodeOptions->disablePowerControl = true;
    device.shell->enginePower = std::make_unique<EnginePowerControl>();
    device.shell->enginePower->sharedPages = std::make_unique<SharedPageRegistry>();
    for (VideoResource*& picture : pictures) {
      device.CreateDefaultResource(&picture, 64, 64, ResourceFormat::NV12);
    }
  }
  ~EncodePathTest() override {
    factory->Release(&device);
    for (VideoResource* picture : pictures) device.DestroyResource(picture);
    EXPECT_EQ(device.liveResources, 0u);
  }

  void Open(u32 typeCode) { factory = CreateEncodeInterfaceFactory(typeCode, true); }

  u32 Run(std::initializer_list<u32> words, u32 resourceCount = 0) {
    std::ranges::fill(block, 0);
    std::ranges::copy(words, block);
    EXPECT_EQ(factory->Execute(&device, block, resourceCount, pictures), 1u);
    return block[2];
  }

  template <typename T>
  static u32 At(T& object) {
    return reinterpret_cast<u32>(&object);
  }

  FakeVideoDevice device{GpuVariant::k142b};
  FakeDeviceContext* jobs = nullptr;
  VideoResource* pictures[11] = {};
  std::unique_ptr<EncodeInterfaceFactory> factory;
  u32 block[21] = {};
};

struct KexRecordTest : EncodePathTest {
  KexRecordTest() { Open(105); }
};

struct CapRegisterTest : EncodePathTest {
  CapRegisterTest() { Open(107); }
};

TEST_F(KexRecordTest, AgreesOnVersionOne) {
  for (const auto& [wanted, status] : {std::pair{0xFFFFu, kEncodeBadVersion},
                                       {0x10000u, kEncodeOk},
                                       {0x20000u, kEncodeOk},
                                       {0x10001u, kEncodeBadVersion}}) {
    u32 word = wanted, offered = 0;
    EXPECT_EQ(Run({1, 0, 0, At(word), At(offered)}), status) << wanted;
    EXPECT_EQ(offered, wanted < 0x10000 ? 0u : 0x10000u);
  }
}

TEST_F(KexRecordTest, PassesRequestsToTheKernelDriver) {
  device.driver.SetAnswer(0x3005603, std::vector<u32>{32});
  device.driver.SetAnswer(0x3005703, std::vector<u32>{7, 8, 9});
  u32 c = 33, input[5] = {11, 22, At(c), 0, 55};
  ASSERT_EQ(Run({2, 0, 0, At(input)}), kEncodeOk);
  EXPECT_EQ(device.driver.requests.back().input,
            (std::vector<u32>{32, 11, 22, 33, 55, 0, 0, 0, 0}));

  u32 answer[2] = {}, *place = answer;
  ASSERT_EQ(Run({3, 0, 0, At(input), At(place)}), kEncodeOk);
  EXPECT_EQ(answer[0], 7u);
  EXPECT_EQ(answer[1], 8u);
  device.driver.Refuse(0x3005703);
  EXPECT_EQ(Run({3, 0, 0, At(input), At(place)}), kEncodeFailed);
  EXPECT_EQ(Run({2, 0, 0, 0}), kEncodeBadArgument);
}

TEST_F(KexRecordTest, ACommandNeedsParametersAndThreePictures) {
  ASSERT_EQ(Run({4}), kEncodeOk);
  const u32 record = block[3];
  EXPECT_EQ(device.submissions.back().words[4], 0x01000001u);
  ASSERT_EQ(device.submissions.back().words.size(), 5u);

  const u32 parameters[4] = {0, 41, 42, 43};
  u32 items[4][2] = {{3, 0}, {1, At(parameters)}, {4, 0}, {2, 0}};
  const auto append = [&](u32 count, u32 resourceCount) {
    return Run({6, record, 0, count, At(items)}, resourceCount);
  };
  ASSERT_EQ(append(4, 3), kEncodeOk);
  const Submission& submission = device.submissions.back();
  const std::span words(submission.words);
  ASSERT_EQ(words.size(), 14u);
  const u32 expected[] = {44, 0x03000006, 41, 42, 43};
  EXPECT_TRUE(std::ranges::equal(expected, words.subspan(3, 5)));
  constexpr u32 kOrder[] = {2, 0, 1};  // output, first input, second input
  for (u32 i = 0; i < 3; ++i) {
    const u64 address = pictures[kOrder[i]]->GetPlaneSet(kFrame)->GetPlane(0)->GetGpuAddress();
    EXPECT_EQ(u64(words[8 + 2 * i]) << 32 | words[9 + 2 * i], address);
  }
  EXPECT_EQ(submission.patches.size(), 3u);

  const size_t before = device.submissions.size();
  EXPECT_EQ(append(4, 2), kEncodeBadArgument);
  EXPECT_EQ(append(4, 4), kEncodeBadArgument);
  EXPECT_EQ(append(3, 2), kEncodeFailed);  // no output
  items[0][0] = 5;
  EXPECT_EQ(append(4, 3), kEncodeBadArgument);
  EXPECT_EQ(device.submissions.size(), before);

  EXPECT_EQ(Run({5, 0, 0, record}), kEncodeOk);
  EXPECT_EQ(device.submissions.back().words[4], 0x02000001u);
  EXPECT_EQ(Run({5, 0, 0, record}), kEncodeBadArgument);
}

TEST_F(KexRecordTest, WithoutSubmissionsEverythingSucceeds) {
  device.kexEncodeOptions->disableTaskSubmission = true;
  ASSERT_EQ(Run({4}), kEncodeOk);
  EXPECT_EQ(Run({5, 0, 0, block[3]}), kEncodeOk);
  EXPECT_TRUE(device.submissions.empty());
}

TEST_F(KexRecordTest, AnOpenThatFailsLeavesNothing) {
  device.commandSpaceIsFull = true;
  for (u32 i = 0; i < 200; ++i) ASSERT_EQ(Run({4}), kEncodeFailed);
  device.commandSpaceIsFull = false;
  EXPECT_EQ(Run({4}), kEncodeOk);
}

TEST_F(CapRegisterTest, OnlyItsOwnWritersTakeJobs) {
  ASSERT_EQ(Run({101}), kEncodeOk);
  const u32 writer = block[3];
  EXPECT_EQ(Run({104, writer}, 11), kEncodeOk);
  EXPECT_EQ(device.submissions.size(), 1u);
  EXPECT_EQ(Run({104, writer}, 10), kEncodeNotSupported);
  EXPECT_EQ(Run({104, At(device)}, 11), kEncodeNotSupported);
  EXPECT_EQ(device.submissions.size(), 1u);

  EXPECT_EQ(Run({102, 0, 0, writer}), kEncodeOk);
  EXPECT_EQ(Run({102, 0, 0, writer}), kEncodeNotSupported);
  EXPECT_EQ(jobs->openUses, 0);
  for (u32 i = 0; i < 70; ++i) ASSERT_EQ(Run({101}), kEncodeOk);
  factory->Release(&device);
  EXPECT_EQ(jobs->openUses, 0);

  device.shell->gpu = &GetGpu(GpuVariant::k135a);  // has other registers
  EXPECT_EQ(Run({101}), kEncodeNotSupported);
}

TEST_F(CapRegisterTest, VersionsAndCapabilities) {
  EXPECT_EQ(Run({100, 0, 0, 0x20000}), kEncodeOk);
  EXPECT_EQ(Run({100, 0, 0, 0x10001}), kEncodeBadRawVersion);
  u32 capabilities[4] = {9, 9, 9, 9};
  EXPECT_EQ(Run({103, 1, 0, At(capabilities)}), kEncodeOk);
  EXPECT_TRUE(std::ranges::equal(capabilities, std::initializer_list<u32>{0, 1920, 1080, 30}));
  EXPECT_EQ(Run({103, 0, 0, At(capabilities)}), kEncodeNotSupported);
  block[0] = 106;
  EXPECT_EQ(factory->Execute(&device, block, 0, nullptr), 0u);
}

}  // namespace
}  // namespace roz
