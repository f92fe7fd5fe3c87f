#include "encode/kex/task/kex_package_writer.h"

#include "encode/kex/task/kex_gpu_buffer_pool.h"
#include "encode/kex/task/kex_package_set.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {
namespace {

using Ids = std::vector<u32>;

struct KexPackageWriterTest : KexDeviceTest {
  KexPackageWriterTest() {
    EXPECT_EQ(KexGpuBufferPool::Create(&device, 64, 64, false, &pool), kResultOk);
  }
  ~KexPackageWriterTest() override { pool->Destroy(&device); }

  KexGpuBuffer* BindInput(ResourceFormat format) {
    KexGpuBuffer* input = nullptr;
    pool->Acquire(&device, &input);
    EXPECT_EQ(input->BindPicture(&device, CreateBuffer(format), {}), kResultOk);
    return input;
  }

  // As whoever keeps the tasks does it.
  Result Write(KexPackageSet& task) {
    writer->BeginTask(task.operation, 1, 3, 5, 1);
    writer->SetPackage(kKexSlotFeedbackBuffer, {.buffer = feedback, .value = 8});
    writer->SetPackage(kKexSlotBitstreamRing, {.buffer = ring, .value = 4096});
    const Result result = task.SubmitPackages(&device);
    return result == kResultOk ? writer->WriteTask(&device) : result;
  }
  Result Submit(KexPackageSet& task) {
    writer->BeginCommandBuffer(&device);
    Result result = Write(task);
    if (result == kResultOk) result = writer->SubmitUnlessTossed(&device);
    writer->Reset();
    return result;
  }

  VideoResource* feedback = CreateBuffer();
  VideoResource* ring = CreateBuffer();
  std::unique_ptr<KexGpuBufferPool> pool;
};

TEST_F(KexPackageWriterTest, StartOfASession) {
  options->enginePowerFlag = true;
  KexPackageSet task(kKexSvcTask, writer.get());
  task.operation = kKexStartSession;
  EXPECT_EQ(Submit(task), kResultFailed);  // nothing is in it yet

  task.SetPackage(kKexSlotSessionParameters, KexSessionParameters{.width = 640, .height = 480});
  task.SetPackage(kKexSlotSessionWords2, std::array<u32, 3>{7, 8, 9});
  task.SetPackage(kKexSlotSessionWord45, 1u);
  ASSERT_EQ(Submit(task), kResultOk);

  const auto packages = GetSubmitted();
  EXPECT_EQ(GetIds(packages), (Ids{1, 2, 0x5000005, 0x5000004, 0x5000009, 0x500000C, 0x1000001,
                                   0x1000002, 0x500000F}));
  const auto& info = packages[1].payload;
  EXPECT_EQ(info, (std::vector<u32>{u32(device.submissions.back().words.size()), 0, 1, 0, 5, 1}));
  EXPECT_EQ(packages[2].GetAddress(0), GetAddress(feedback));
  EXPECT_EQ(packages[2].payload[2], 8u);
  EXPECT_EQ(packages[4].payload.size(), 18u);
  EXPECT_EQ(packages[5].payload, (std::vector<u32>{0, 1}));
  EXPECT_EQ(packages[6].payload[4], 640u);
  EXPECT_EQ(packages[7].payload, (std::vector<u32>{7, 8, 9}));

  // The host patches high and low word of each address.
  const auto& patches = device.submissions.back().patches;
  ASSERT_EQ(patches.size(), 2u);
  EXPECT_EQ(patches[0].type, 174u);
  EXPECT_EQ(patches[0].highType, 175u);
  EXPECT_EQ(patches[0].word, patches[0].highWord + 1);
  EXPECT_EQ(device.submissions.back().words[patches[0].word], u32(GetAddress(feedback)));
}

TEST_F(KexPackageWriterTest, ConfigurationWithEverythingFillsMostOfTheBuffer) {
  KexPackageSet task(kKexSvcTask, writer.get());
  task.operation = kKexConfigure;
  const KexRateControlConfig layer = {.gopSize = 3};
  task.SetPackage(kKexSlotRateControl, layer);
  ASSERT_EQ(Submit(task), kResultOk);
  EXPECT_EQ(GetIds(GetSubmitted()), (Ids{1, 2, 0x5000005, 0x5000004, 0x4000005}));

  const std::vector<u32> zeros(140);
  for (u32 slot = 0; slot < kKexSlotCount; ++slot) {
    if (slot >= kKexSlotStreamParameters) task.SetPackage(slot, zeros.data(), 560);
  }
  ASSERT_EQ(Submit(task), kResultOk);
  const auto packages = GetSubmitted();
  EXPECT_EQ(
      GetIds(packages),
      (Ids{1,         2,         0x5000005, 0x5000004, 0x4000002, 0x4000004, 0x4000005, 0x4000005,
           0x4000006, 0x4000005, 0x4000006, 0x4000005, 0x4000006, 0x4000005, 0x4000006, 0x4000005,
           0x4000006, 0x4000005, 0x4000006, 0x4000005, 0x4000006, 0x4000007, 0x4000008, 0x4000001,
           0x4000009, 0x400000A, 0x400000B, 0x400000C, 0x400000D, 0x1000005, 0x5000010}));
  EXPECT_EQ(packages[8].payload, (std::vector<u32>{0, 1}));
  EXPECT_EQ(packages[20].payload, (std::vector<u32>{3, 1}));

  // A second one finds no room, and says so before anything is written behind the buffer.
  writer->BeginCommandBuffer(&device);
  EXPECT_EQ(Write(task), kResultOk);
  EXPECT_GT(2 * task.GetCommandBytes(), kKexCommandBytes);
  EXPECT_EQ(Write(task), kResultFailed);
  writer->Reset();
}

TEST_F(KexPackageWriterTest, PictureNamesItsBuffers) {
  struct Case {
    ResourceFormat format;
    bool hasChroma;
  };
  for (const auto& [format, hasChroma] :
       {Case{ResourceFormat::NV12, true}, Case{ResourceFormat::ARGB8888, false}}) {
    KexPackageSet task(kKexTask, writer.get());
    KexGpuBuffer* const input = BindInput(format);
    VideoResource* const reconstructed = CreateBuffer(ResourceFormat::NV12);
    task.operation = kKexEncode;
    EXPECT_EQ(task.SetPackage(kKexSlotEncode, KexEncodePackage{.pictureStructure = 2}), kResultOk);
    EXPECT_FALSE(task.IsComplete());
    task.SetInput(input);
    EXPECT_TRUE(task.IsComplete());
    task.SetBuffer(kKexSlotReconstructed, reconstructed);
    task.SetPackage(kKexSlotReconstructedPicture, KexReconstructedPicture{.lumaPitch = 64});
    ASSERT_EQ(Submit(task), kResultOk);

    const auto packages = GetSubmitted();
    EXPECT_EQ(GetIds(packages), (Ids{1, 2, 0x5000005, 0x5000004, 0x5000006, 0x3000001}));
    EXPECT_EQ(packages[4].GetAddress(0), GetAddress(reconstructed, 0, kBottomField));
    EXPECT_EQ(packages[4].payload[3], 64u);
    EXPECT_EQ(packages[5].payload.size(), 96u);
    EXPECT_EQ(packages[5].GetAddress(7), GetAddress(input->picture));
    EXPECT_EQ(packages[5].GetAddress(9), hasChroma ? GetAddress(input->picture, 1) : 0u);

    // Others wait for it.
    ASSERT_GE(device.fences.size(), 2u);
    const auto* const ends = &device.fences.back() - 1;
    EXPECT_EQ(ends[0].resource, input->picture);
    EXPECT_EQ(ends[0].kind, FenceEvent::kRead);
    EXPECT_EQ(ends[1].resource, reconstructed);
    EXPECT_EQ(ends[1].kind, FenceEvent::kWritten);

    EXPECT_EQ(task.Reset(&device), kResultOk);
    EXPECT_EQ(input->picture, nullptr);  // is back in the pool
  }
}

TEST_F(KexPackageWriterTest, OneSubmissionHasTwoPicturesAtMost) {
  writer->BeginCommandBuffer(&device);
  KexGpuBuffer* const input = BindInput(ResourceFormat::NV12);
  EXPECT_EQ(writer->SetPackage(kKexSlotInput, {.input = input}), kResultOk);
  EXPECT_EQ(writer->SetPackage(kKexSlotInput, {.input = input}), kResultOk);
  EXPECT_EQ(writer->SetPackage(kKexSlotInput, {.input = input}), kResultFailed);
  writer->Reset();
  input->ReturnToPool(&device);
}

TEST_F(KexPackageWriterTest, SettingsKeepTasksFromTheEngine) {
  struct Case {
    u32 tossPoints, operation;
    bool arrives;
  };
  for (const auto& [tossPoints, operation, arrives] :
       {Case{0x1, kKexStartSession, false}, Case{0x1, kKexEndSession, true},
        Case{0x2, kKexEndSession, false}, Case{0x8, kKexConfigure, false},
        Case{0x8, kKexEndSession, true}, Case{0x4, kKexConfigure, true},
        Case{0x40, kKexEndSession, false}}) {
    KexPackageSet task(kKexTask, writer.get());
    task.operation = operation;
    task.SetPackage(kKexSlotSessionParameters, KexSessionParameters{});
    task.SetPackage(kKexSlotGroup19, 1u);
    options->tossPoints = tossPoints;
    device.submissions.clear();
    EXPECT_EQ(Submit(task), kResultOk);
    EXPECT_EQ(!device.submissions.empty(), arrives) << tossPoints << " " << operation;
  }
}

TEST_F(KexPackageWriterTest, FullCommandSpaceIsAFailure) {
  KexPackageSet task(kKexTask, writer.get());
  task.operation = kKexEndSession;
  device.commandSpaceIsFull = true;
  EXPECT_EQ(Submit(task), kResultFailed);
  device.commandSpaceIsFull = false;
  EXPECT_EQ(Submit(task), kResultOk);
}

TEST(KexPackageSet, TasksTakeWhatTheirKindHas) {
  struct Case {
    u32 slot;
    bool display, queue, svc;
  };
  const std::vector<u8> payload(600);
  for (const Case& row :
       {Case{kKexSlotSessionWords2, false, false, true}, Case{kKexSlotEncode, false, true, true},
        Case{kKexSlotDisplayPicture, true, false, false},
        Case{kKexSlotPicturePeriod, true, false, false},
        Case{kKexSlotBufferingPeriod, false, true, true}, Case{kKexSlotVui, true, true, true},
        Case{kKexSlotShortSessionParameters, false, false, false},
        Case{kKexSlotInput, false, false, false}, Case{47, false, false, false}}) {
    const auto accepts = [&](KexTaskKind kind) {
      KexPackageSet task(kind, nullptr);
      return task.SetPackage(row.slot, payload.data(), 600) == kResultOk;
    };
    EXPECT_EQ(accepts(kKexDisplayTask), row.display) << row.slot;
    EXPECT_EQ(accepts(kKexTask), row.queue) << row.slot;
    EXPECT_EQ(accepts(kKexSvcTask), row.svc) << row.slot;
  }
  KexPackageSet task(kKexTask, nullptr);
  EXPECT_EQ(task.SetPackage(kKexSlotVui, payload.data(), 535), kResultFailed);  // too short
}

TEST(KexPackageSet, ConfigurationNeedsOneOfItsPackages) {
  struct Case {
    KexTaskKind kind;
    u32 slot;
    bool isComplete;
  };
  const std::vector<u8> payload(600);
  for (const auto& [kind, slot, isComplete] :
       {Case{kKexDisplayTask, kKexSlotStreamParameters, true},
        Case{kKexDisplayTask, kKexSlotPicturePeriod, false},
        Case{kKexTask, kKexSlotSideWords, true}, Case{kKexSvcTask, kKexSlotSideWords, false},
        Case{kKexSvcTask, kKexSlotGroup19, true},
        Case{kKexTask, kKexSlotStreamParameters, false}}) {
    KexPackageSet task(kind, nullptr);
    task.operation = kKexConfigure;
    EXPECT_EQ(task.SetPackage(slot, payload.data(), 600), kResultOk);
    EXPECT_EQ(task.IsComplete(), isComplete) << kind << " " << slot;
  }
}

}  // namespace
}  // namespace roz
