/*
 * Checks with a fake device how packages of command words reach an encoding engine: which engine
 * is chosen, which fences go round a submission and how large a package may be. A test calls
 * Begin, then Submit, then End, and compares what the device has recorded with what it expects.
 * Where Begin fails, neither Submit nor End follows.
 */
#include "encode/engine/encode_command_submitter.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/device/encoder_options.h"
#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

struct EncodeCommandSubmitterTest : testing::Test {
  EncodeCommandSubmitterTest() {
    for (u32 kind = 0; kind < kEngineCount; ++kind) device.AddWriter(EngineKind(kind));
    device.xepEncodeOptions = std::make_unique<XepEncodeOptions>();
  }
  FakeVideoDevice device;
};

TEST_F(EncodeCommandSubmitterTest, TheBlockChoosesTheEngine) {
  struct Case {
    bool hasThreeEngines;
    u32 set, instance, engine;  // engine 0: there is none
  };
  // Without the third engine, instance 2 has none to go to; with it, instance 2 is engine 16 in
  // set 0 and 23 in set 1, and it is instance 3 that finds none.
  for (const Case& c : {Case{false, 0, 0, 12},
                        {false, 0, 1, 13},
                        {false, 0, 2, 0},
                        {true, 0, 2, 16},
                        {true, 1, 0, 21},
                        {true, 1, 2, 23},
                        {true, 0, 3, 0}}) {
    device.xepEncodeOptions->qmc2Flag = c.hasThreeEngines;
    device.xepEncodeOptions->instance = c.set;
    EncodeCommandSubmitter submitter(c.instance);
    ASSERT_EQ(submitter.Begin(&device), c.engine != 0 ? kResultOk : kResultFailed) << c.engine;
    if (c.engine == 0) continue;
    const u32 words[] = {8, 1};
    EXPECT_EQ(submitter.Submit(&device, {.words = words}), kResultOk);
    EXPECT_EQ(device.submissions.back().engineKind, c.engine);
    submitter.End();
  }
}

TEST_F(EncodeCommandSubmitterTest, OthersWaitForWhatATaskUses) {
  VideoResource* resources[3] = {};
  for (VideoResource*& resource : resources) {
    ASSERT_EQ(device.CreateDefaultResource(&resource, 64, 16, ResourceFormat::X8), kResultOk);
  }
  const auto& [own, read, written] = resources;
  const auto at = [](VideoResource* resource, BufferUse use) {
    return EngineAddress{GetFramePlane(resource, 0), 0, 4, resource, use};
  };
  const u32 words[2] = {};
  // The written resource stands here twice, first as read, yet one wait and one signal are
  // expected for it, both for writing. The own one is expected to have neither.
  const EngineAddress addresses[] = {at(own, BufferUse::Own), at(read, BufferUse::Read),
                                     at(written, BufferUse::Read), at(written, BufferUse::Written)};

  EncodeCommandSubmitter submitter(0);
  ASSERT_EQ(submitter.Begin(&device), kResultOk);
  ASSERT_EQ(submitter.Submit(&device, {.words = words, .addresses = addresses}), kResultOk);
  const std::pair<FenceEvent::Kind, VideoResource*> expected[] = {
      {FenceEvent::kWaitToRead, read},
      {FenceEvent::kWaitToWrite, written},
      {FenceEvent::kRead, read},
      {FenceEvent::kWritten, written}};
  ASSERT_EQ(device.fences.size(), std::size(expected));
  for (u32 i = 0; i < std::size(expected); ++i) {
    EXPECT_EQ(device.fences[i].kind, expected[i].first);
    EXPECT_EQ(device.fences[i].resource, expected[i].second);
    // The waits, 0 and 1, must come while nothing is submitted, as 0 / 2 and 1 / 2 are 0; the
    // signals, 2 and 3, come after the one submission.
    EXPECT_EQ(device.fences[i].submissionCount, i / 2);
  }
  submitter.End();
  for (VideoResource* const resource : resources) device.DestroyResource(resource);
}

TEST_F(EncodeCommandSubmitterTest, TakesAFullPackageAndNoMore) {
  VideoResource* resource = nullptr;
  ASSERT_EQ(device.CreateDefaultResource(&resource, 256, 16, ResourceFormat::X8), kResultOk);
  const SurfaceBase* const plane = GetFramePlane(resource, 0);
  std::vector<u32> words(4097, 5);
  // Bytes 16376 and 16380 are words 4094 and 4095, the last two of a full package of 4096. All the
  // addresses share them, so their number can grow without more words.
  std::vector<EngineAddress> addresses(65, {plane, 16'376, 16'380});

  EncodeCommandSubmitter submitter(0);
  ASSERT_EQ(submitter.Begin(&device), kResultOk);
  const auto submit = [&](u32 wordCount, u32 addressCount) {
    return submitter.Submit(&device, {.words = std::span(words).first(wordCount),
                                      .addresses = std::span(addresses).first(addressCount)});
  };
  EXPECT_EQ(submit(4096, 64), kResultOk);
  const Submission& submission = device.submissions.back();
  EXPECT_EQ(submission.words[4094], u32(plane->GetGpuAddress()));
  EXPECT_EQ(submission.words[4095], u32(plane->GetGpuAddress() >> 32));
  EXPECT_EQ(submission.patches.size(), 64u);

  // One word too many, then one address too many, each with the other count within its limit.
  EXPECT_EQ(submit(4097, 0), kResultFailed);
  EXPECT_EQ(submit(4096, 65), kResultFailed);
  EXPECT_EQ(submit(4095, 1), kResultFailed);  // the address lies behind the words
  // What was refused has left nothing with the device.
  EXPECT_EQ(device.submissions.size(), 1u);
  submitter.End();
  device.DestroyResource(resource);
}

}  // namespace
}  // namespace roz
