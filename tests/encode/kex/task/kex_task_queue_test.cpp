#include "encode/kex/task/kex_task_queue.h"

#include <filesystem>

#include "core/adapter/platform_info.h"
#include "core/os/os_event.h"
#include "core/os/os_thread.h"
#include "core/resource/video_resource.h"
#include "encode/kex/task/kex_gpu_buffer_pool.h"
#include "standin/machine.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {
namespace {

using Ids = std::vector<u32>;

struct KexTaskQueueTest : KexDeviceTest {
  KexTaskQueueTest() {
    options->minOutputsFull = 3;
    options->numFeedbackFull = 8;
    EXPECT_EQ(KexGpuBufferPool::Create(&device, 64, 64, false, &pool), kResultOk);
  }
  ~KexTaskQueueTest() override {
    if (queue != nullptr) Close();
    pool->Destroy(&device);
  }

  void Open(bool compact, const KexNotification& notification = {}) {
    queue = std::make_unique<KexTaskQueue>(
        writer.get(), kKexTask,
        KexWorkSurfaceParams{.width = 64, .height = 64, .referenceCount = 2, .compact = compact});
    ASSERT_EQ(queue->Initialize(&device, notification), kResultOk);
  }
  void Close() {
    Finish(submitted);  // or it would wait for the firmware
    EXPECT_EQ(queue->Release(&device), kResultOk);
    queue = nullptr;
  }

  // `reference`: the task whose picture it needs; `entry`: where its own picture goes.
  u32 AddPicture(u32 reference = 0, u32 entry = kNone) {
    KexPackageSet* task = nullptr;
    if (queue->AcquireTask(&device, &task) != kResultOk) return 0;
    KexGpuBuffer* input = nullptr;
    pool->Acquire(&device, &input);
    input->BindPicture(&device, picture, {});
    task->operation = kKexEncode;
    task->SetPackage(kKexSlotEncode, KexEncodePackage{});
    task->SetInput(input);
    task->referenceIds[0] = reference;
    task->entryIndices[0] = entry;
    return Commit(task);
  }
  u32 AddConfiguration() {
    KexPackageSet* task = nullptr;
    if (queue->AcquireTask(&device, &task) != kResultOk) return 0;
    task->operation = kKexConfigure;
    task->SetPackage(kKexSlotGroup17, std::array<u32, 2>{});
    return Commit(task);
  }
  u32 Commit(KexPackageSet* task) {
    task->taskId = queue->GetNextTaskId();
    EXPECT_EQ(queue->Submit(&device), kResultOk);
    return task->taskId;
  }

  // The firmware's side. Tasks are counted from the first one on.
  u32* GetFeedback() {
    for (const Submission& submission : device.submissions) {
      for (const ReadPackage& package : ReadPackages(submission.words)) {
        if (package.id != kKexIdFeedbackBuffer) continue;
        submitted = std::max(submitted, 1u);
        return reinterpret_cast<u32*>(device.memory.At(package.GetAddress(0)));
      }
    }
    return nullptr;
  }
  KexFeedbackRecord& GetRecord(u32 task) {
    auto* const records = reinterpret_cast<KexFeedbackRecord*>(GetFeedback() + 2);
    return records[task % options->numFeedbackFull];
  }
  void Finish(u32 taskCount, u32 bytes = 100) {
    u32* const feedback = GetFeedback();
    if (feedback == nullptr) return;
    for (; finished < taskCount; ++finished) {
      GetRecord(finished) = {.hasOutput = bytes != 0, .bytes = bytes};
    }
    feedback[1] = taskCount % options->numFeedbackFull;
  }

  std::vector<u32> GetInfo(u32 task) const {  // {dependencies, feedback index, ring}
    u32 found = 0;
    for (const ReadPackage& package : GetSubmitted()) {
      if (package.id != kKexIdTaskInfo || found++ != task) continue;
      return {package.payload.begin() + 2, package.payload.end()};
    }
    return {};
  }
  Ids Query() {
    u32 count = std::size(outputs);
    EXPECT_EQ(queue->QueryOutputs(&device, &count, outputs, false), kResultOk);
    Ids ids;
    for (u32 i = 0; i < count; ++i) ids.push_back(outputs[i].number);
    return ids;
  }

  static constexpr u32 kNone = 0xFFFFFFFF;
  VideoResource* picture = CreateBuffer(ResourceFormat::NV12);
  std::unique_ptr<KexGpuBufferPool> pool;
  std::unique_ptr<KexTaskQueue> queue;
  u32 submitted = 0, finished = 0;
  KexOutputDescriptor outputs[8];
};

TEST_F(KexTaskQueueTest, TasksComeBackOnceTheirOutputIsReleased) {
  options->numFeedbackFull = 4;
  Open(true);
  const u32 first = AddConfiguration(), second = AddPicture(), third = AddPicture();
  EXPECT_EQ(queue->GetFreeTaskCount(), 0u);
  KexPackageSet* task = nullptr;
  EXPECT_EQ(queue->AcquireTask(&device, &task), kKexResultNoTask);

  // What has no output comes back by itself.
  Finish(1, 0);
  EXPECT_EQ(Query(), Ids{});
  const u32 fourth = AddPicture();
  EXPECT_NE(fourth, 0u);

  Finish(3);
  EXPECT_EQ(queue->AcquireTask(&device, &task), kKexResultNoTask);
  EXPECT_EQ(Query(), (Ids{second, third}));
  EXPECT_EQ(queue->ReleaseOutputs(&device, first), kResultFailed);
  EXPECT_EQ(queue->ReleaseOutputs(&device, fourth), kResultFailed);  // not finished
  EXPECT_EQ(queue->ReleaseOutputs(&device, third), kResultOk);
  EXPECT_EQ(queue->GetFreeTaskCount(), 2u);
  Finish(4);
  submitted = 4;
}

TEST_F(KexTaskQueueTest, ATaskThatLacksItsPackagesBlocksNoOther) {
  Open(true);
  KexPackageSet* task = nullptr;
  ASSERT_EQ(queue->AcquireTask(&device, &task), kResultOk);
  task->operation = kKexEncode;
  EXPECT_EQ(queue->Submit(&device), kResultFailed);
  AddPicture();
  EXPECT_EQ(device.submissions.size(), 1u);
  submitted = 1;
}

TEST_F(KexTaskQueueTest, ATaskThatFailsIsNotSubmittedLater) {
  Open(true);
  KexPackageSet* task = nullptr;
  ASSERT_EQ(queue->AcquireTask(&device, &task), kResultOk);
  task->operation = kKexEndSession;
  device.commandSpaceIsFull = true;
  EXPECT_EQ(queue->Submit(&device), kResultFailed);
  device.commandSpaceIsFull = false;
  AddPicture();
  ASSERT_EQ(device.submissions.size(), 1u);
  EXPECT_EQ(GetSubmitted().back().id, u32(kKexIdEncode));
  submitted = 1;
}

TEST_F(KexTaskQueueTest, ThreePicturesAreInFlightAndThenTheyGoInPairs) {
  struct Case {
    const char* name;
    bool needsFirst;
    u32 entry;
    bool inPair;
  };
  for (const Case& c :
       {Case{"independent", false, 5, true}, Case{"refers to the first", true, 5, true},
        Case{"overwrites what the first reads", false, 3, false}}) {
    SCOPED_TRACE(c.name);
    device.submissions.clear();
    finished = 0;
    Open(false);
    for (u32 i = 0; i < 4; ++i) AddPicture();
    EXPECT_EQ(device.submissions.size(), 3u);
    Finish(1);
    queue->ReleaseOutputs(&device, 1);
    EXPECT_EQ(device.submissions.size(), 4u);

    const u32 fifth = AddPicture(0, 3);
    AddPicture(c.needsFirst ? fifth : 0, c.entry);
    EXPECT_EQ(device.submissions.size(), 4u);
    Finish(4);
    queue->ReleaseOutputs(&device, 4);
    if (c.inPair) {
      ASSERT_EQ(device.submissions.size(), 5u);
      const u32 role = c.needsFirst;
      EXPECT_EQ(GetInfo(0), (Ids{role, 0, 4, 0}));
      EXPECT_EQ(GetInfo(1), (Ids{2 * role, 0, 5, 1}));
    } else {
      ASSERT_EQ(device.submissions.size(), 6u);
      EXPECT_EQ(GetInfo(0), (Ids{0, 0, 5, 1}));
    }
    submitted = 6;
    Close();
  }
}

TEST_F(KexTaskQueueTest, ConfigurationsThatDoNotFitTogetherGoApart) {
  Open(false);
  for (u32 i = 0; i < 3; ++i) AddPicture();
  const std::vector<u32> zeros(140);
  for (u32 i = 0; i < 3; ++i) {
    KexPackageSet* task = nullptr;
    ASSERT_EQ(queue->AcquireTask(&device, &task), kResultOk);
    task->operation = kKexConfigure;
    for (u32 slot = 0; slot < kKexSlotCount; ++slot) task->SetPackage(slot, zeros.data(), 560);
    Commit(task);
  }
  Finish(3);
  EXPECT_EQ(queue->ReleaseOutputs(&device, 3), kResultOk);
  u32 tasks = 0;
  for (const Submission& submission : device.submissions) {
    EXPECT_LE(submission.words.size(), 1024u);
    const Ids ids = GetIds(ReadPackages(submission.words));
    tasks += u32(std::ranges::count(ids, u32(kKexIdTaskInfo)));
  }
  EXPECT_EQ(tasks, 6u);
  submitted = 6;
}

TEST_F(KexTaskQueueTest, AStalledTaskIsSubmittedAgain) {
  Open(true);
  const u32 first = AddPicture(), second = AddPicture(), third = AddPicture();
  Finish(3);
  GetRecord(1).status = kKexUnfinished;
  EXPECT_EQ(Query(), (Ids{first, second}));
  EXPECT_EQ(outputs[1].status, 3u);

  // After the restart come the stalled task and what was behind it.
  ASSERT_EQ(device.submissions.size(), 6u);
  EXPECT_EQ(GetIds(ReadPackages(device.submissions[3].words)), (Ids{1, 2, kKexIdRestart}));
  EXPECT_EQ(GetInfo(0)[2], 2u);
  EXPECT_EQ(queue->ReleaseOutputs(&device, second), kResultFailed);

  finished = 1;
  Finish(3);
  EXPECT_EQ(Query(), (Ids{first, second, third}));
  EXPECT_EQ(outputs[1].status, 1u);
  submitted = 3;
}

TEST_F(KexTaskQueueTest, SettingsMayAskForTooLittleOrTooMuch) {
  options->numFeedbackFull = 0;
  Open(true);
  EXPECT_NE(AddConfiguration(), 0u);
  submitted = finished = 0;
  GetFeedback()[1] = 1;
  EXPECT_EQ(queue->Release(&device), kResultOk);

  options->numFeedbackFull = 0x10000000;  // times 768 bytes
  queue = std::make_unique<KexTaskQueue>(writer.get(), kKexTask,
                                         KexWorkSurfaceParams{.width = 64, .height = 64});
  EXPECT_EQ(queue->Initialize(&device, {}), kResultFailed);
  queue->Release(&device);
  queue = nullptr;
}

TEST_F(KexTaskQueueTest, ADrainedQueueSubmitsNothingAgain) {
  Open(true);
  for (u32 i = 0; i < 3; ++i) AddPicture();
  Finish(2);
  GetRecord(1).status = kKexUnfinished;
  Query();  // the third is still in flight, so the restart waits
  ASSERT_EQ(device.submissions.size(), 3u);
  Finish(3);
  ASSERT_EQ(queue->Drain(&device), kResultOk);

  AddConfiguration();
  ASSERT_EQ(device.submissions.size(), 5u);
  EXPECT_EQ(GetIds(ReadPackages(device.submissions[3].words)), (Ids{1, 2, kKexIdRestart}));
  submitted = 4;
}

TEST_F(KexTaskQueueTest, AnIndexFromTheFirmwareIsCheckedAndSoIsItsRecord) {
  Open(true);
  const u32 first = AddPicture();
  GetFeedback()[1] = 77;
  EXPECT_EQ(Query(), Ids{});
  Finish(1);
  GetRecord(0).pictureType = 9;
  EXPECT_EQ(Query(), Ids{first});
  EXPECT_EQ(outputs[0].status, 2u);
  EXPECT_EQ(queue->ReleaseOutputs(&device, first), kResultOk);
  submitted = 1;
}

TEST_F(KexTaskQueueTest, TellsTheSessionOfEveryPictureSubmission) {
  OsEvent told{false};
  Open(true, {&told, [](void* event) { static_cast<OsEvent*>(event)->Set(); }});
  AddPicture();
  EXPECT_FALSE(told.Wait(20));  // the firmware still works
  Finish(1);
  EXPECT_TRUE(told.Wait(10'000));
  submitted = 1;
}

// Also where the host has nothing to wait for.
TEST_F(KexTaskQueueTest, WaitsForOutputsWhenItIsAskedTo) {
  Open(true);
  AddPicture();
  OsThread firmware;
  ASSERT_TRUE(firmware.Start([this] {
    os::Sleep(20);
    Finish(1);
  }));
  u32 count = 1;
  EXPECT_EQ(queue->QueryOutputs(&device, &count, outputs, true), kResultOk);
  EXPECT_EQ(count, 1u);
  firmware.WaitForExit();
}

TEST_F(KexTaskQueueTest, WithoutFirmwareTasksCompleteByThemselves) {
  options->tossPoints = 0x50;
  Open(false);
  AddConfiguration();
  const u32 picture = AddPicture();
  EXPECT_TRUE(device.submissions.empty());
  EXPECT_EQ(Query(), Ids{picture});
  EXPECT_EQ(outputs[0].size, 0u);
  EXPECT_EQ(queue->ReleaseOutputs(&device, picture), kResultOk);
  EXPECT_EQ(queue->GetFreeTaskCount(), 7u);
}

TEST_F(KexTaskQueueTest, WritesTheRecordOfEachReleasedOutput) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::path(GetMachine().temporaryFolder) / "kex_stats";
  fs::remove_all(folder);
  fs::create_directories(folder);
  const std::string prefix = folder.string() + "/";
  options->firmwareStatsDump = true;
  options->firmwareStatsDumpPath = prefix.c_str();
  options->extraFeedbackSize = 32;
  options->tossPoints = 0x50;
  Open(true);
  AddConfiguration();
  AddPicture();
  const u32 last = AddPicture();
  queue->ReleaseOutputs(&device, last);
  AddPicture();
  Close();
  const fs::directory_iterator files(folder);
  ASSERT_NE(files, fs::directory_iterator());
  EXPECT_EQ(files->file_size(), 2u * (768 + 32));
  fs::remove_all(folder);
}

TEST_F(KexTaskQueueTest, ProtectedPicturesNeedAProtectedWorkSurface) {
  options->tossPoints = 0x50;
  Open(true);
  VideoResource* const first = queue->pictureSurface;
  EXPECT_EQ(queue->SetWorkSurfaceProtection(&device, false), kResultOk);
  device.shell->platform->adapter.hasProtectedMemory = 0;
  EXPECT_EQ(queue->SetWorkSurfaceProtection(&device, true), kResultFailed);
  ASSERT_EQ(queue->pictureSurface, first);  // the old one still serves
  device.shell->platform->adapter.hasProtectedMemory = 1;
  EXPECT_EQ(queue->SetWorkSurfaceProtection(&device, true), kResultOk);
  EXPECT_TRUE(queue->pictureSurface->protectedContent);
}

TEST_F(KexTaskQueueTest, WorkSurfaceHasRoomForAllThatLiesInIt) {
  constexpr u32 kArea = 163'840;
  struct Case {
    const char* name;
    KexWorkSurfaceParams params;
    u32 colocatedBytes, pictures, pictureRows, areas;
  };
  // Rows of macroblocks are those of a picture or field.
  for (const Case& c : {
           Case{"frames", {1920, 1088, false, 2}, 4352, 3, 68, 8},
           Case{"fields", {1920, 1088, true, 2}, 4608, 6, 34, 8},
           Case{"compact", {1920, 1088, false, 2, 0, true}, 4352, 3, 68, 4},
           Case{"two quality layers", {1920, 1088, false, 2, 1, true}, 4352, 6, 68, 4},
           Case{"key pictures", {1920, 1088, false, 4, 3, true}, 4352, 7, 68, 4},
           Case{"with a black picture", {1920, 1088, false, 2, 0, false, true}, 4352, 3, 68, 8},
       }) {
    SCOPED_TRACE(c.name);
    KexWorkSurface surface;
    ASSERT_EQ(CreateKexWorkSurface(&device, c.params, false, &surface), kResultOk);
    const u32 start = c.colocatedBytes + c.pictures * c.pictureRows * 24 * surface.lumaPitch;
    EXPECT_EQ(surface.areas.offsets[0], start);
    EXPECT_EQ(surface.areas.offsets[1], start + (c.areas == 8 ? 2 : 1) * kArea);
    EXPECT_EQ(surface.areas.offsets[7], c.areas == 8 ? start + 7 * kArea : 0);
    EXPECT_EQ(surface.areas.sizes[7], c.areas == 8 ? kArea : 0);
    const u32 bytes = GetFramePlane(surface.resource, 0)->GetSize();
    EXPECT_GE(bytes, start + c.areas * kArea);
    if (c.params.blackPicture) {
      const u8* const pixels = device.GetPixels(surface.resource);
      EXPECT_EQ(surface.blackPicture[1], 2 * surface.blackPicture[0]);
      EXPECT_EQ(pixels[surface.blackPicture[2] - 1], 0x10);
      EXPECT_EQ(pixels[surface.blackPicture[2]], 0x80);
    }
    device.DestroyResource(surface.resource);
  }
}

}  // namespace
}  // namespace roz
