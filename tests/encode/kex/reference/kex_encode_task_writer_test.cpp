/*
 * Checks how the parameters of one picture become the packages that are submitted to the firmware.
 * The fixture builds a buffer pool, a task queue and one input with a picture bound to it, then
 * each test changes the parameters and passes them to VisitPicture. The outcome is read back from
 * the submitted packages, of which the encode package has to be the last.
 */
#include "encode/kex/reference/kex_encode_task_writer.h"

#include "encode/kex/task/kex_gpu_buffer_pool.h"
#include "encode/kex/task/kex_task_queue.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {
namespace {

struct KexEncodeTaskWriterTest : KexDeviceTest {
  KexEncodeTaskWriterTest() {
    options->minOutputsFull = 16;
    options->numFeedbackFull = 16;
    // EXPECT is used because gtest's ASSERT macros return from the function, which a constructor
    // doesn't allow.
    EXPECT_EQ(KexGpuBufferPool::Create(&device, 64, 64, false, &pool), kResultOk);
    queue = std::make_unique<KexTaskQueue>(
        writer.get(), kKexTask,
        KexWorkSurfaceParams{.width = 64, .height = 64, .referenceCount = 2, .compact = true});
    EXPECT_EQ(queue->Initialize(&device, {}), kResultOk);
    EXPECT_EQ(pool->Acquire(&device, &input), kResultOk);
    EXPECT_EQ(input->BindPicture(&device, CreateBuffer(ResourceFormat::NV12), {}), kResultOk);
    params.picture = {.taskTag = 5, .input = input};
    params.pictureType = kKexPictureP;
  }
  ~KexEncodeTaskWriterTest() override {
    options->tossPoints = 0x50;  // nobody finishes what was submitted
    // Writes the number of submissions into the second word of each feedback buffer, in place of
    // the firmware, so that the queue isn't left with tasks that nobody completes.
    for (const ReadPackage& package : GetSubmitted()) {
      if (package.id != kKexIdFeedbackBuffer) continue;
      reinterpret_cast<u32*>(device.memory.At(package.GetAddress(0)))[1] =
          u32(device.submissions.size());
    }
    // The queue goes first, because its tasks may still hold inputs that belong to the pool.
    queue->Release(&device);
    pool->Destroy(&device);
  }

  KexEncodePackage GetPackage() const {
    const std::vector<ReadPackage> packages = GetSubmitted();
    // When the last package is of another kind, the test is marked as failed and gets a default
    // package, so the caller can go on without reading a payload that isn't there.
    KexEncodePackage package;
    if (packages.empty() || packages.back().id != kKexIdEncode) {
      ADD_FAILURE();
      return package;
    }
    std::memcpy(static_cast<void*>(&package), packages.back().payload.data(), sizeof(package));
    return package;
  }

  std::unique_ptr<KexGpuBufferPool> pool;
  std::unique_ptr<KexTaskQueue> queue;
  KexGpuBuffer* input = nullptr;
  KexEncodeTaskParams params;
};

TEST_F(KexEncodeTaskWriterTest, PictureBecomesTheFirmwaresPackage) {
  KexEncodeTaskWriter writerOfQueue(&device, queue.get());
  params.picture.insertHeaders = params.picture.insertHeadersAlt = true;
  params.picture.copyInput = true;
  params.fieldPicture = params.picture.bottomField = true;
  params.pictureType = kKexPictureIdr;
  params.references[0] = {.taskTag = 3, .lumaOffset = 64, .pictureType = kKexPictureB};
  params.sideWords[0] = 2;
  params.sideWords[1] = 4;
  ASSERT_TRUE(writerOfQueue.VisitPicture(params));

  const KexEncodePackage package = GetPackage();
  // The two header flags share one word, at bits 0 and 4.
  EXPECT_EQ(package.insertHeaders, 0x11u);
  EXPECT_EQ(package.pictureStructure, 2u);
  EXPECT_EQ(package.allowedMaxBitstreamSize, 16u * 640);
  EXPECT_EQ(package.picType, 3u);
  EXPECT_EQ(package.idrFlag, 1u);
  EXPECT_EQ(package.disableTwoPipeMode, 1u);
  // The firmware numbers picture types in its own way: IDR becomes 3 and B becomes 1. A reference
  // that isn't set stays 0.
  EXPECT_EQ(package.references[0].structure, 1u);
  EXPECT_EQ(package.references[0].picType, 1u);
  EXPECT_EQ(package.references[0].lumaOffset, 64u);
  EXPECT_EQ(package.references[1].picType, 0u);
  EXPECT_EQ(package.inputFrameYPitch, 64u);
  const auto packages = GetSubmitted();
  // The side words travel in a package of their own, directly before the encode package.
  EXPECT_EQ(packages[packages.size() - 2].payload, (std::vector<u32>{2, 2, 4}));
}

TEST_F(KexEncodeTaskWriterTest, WhatCannotBeEncodedGivesItsInputBack) {
  KexEncodeTaskWriter writerOfQueue(&device, queue.get());
  params.references[0] = {.lumaOffset = 64};  // of no type
  EXPECT_FALSE(writerOfQueue.VisitPicture(params));
  EXPECT_TRUE(device.submissions.empty());
  // Taking the next task is the point by which the input of the refused picture must have been
  // unbound.
  KexPackageSet* task = nullptr;
  ASSERT_EQ(queue->AcquireTask(&device, &task), kResultOk);
  EXPECT_EQ(input->picture, nullptr);
}

TEST_F(KexEncodeTaskWriterTest, TilingWordsFollowTheInput) {
  KexEncodeTaskWriter writerOfQueue(&device, queue.get());
  struct Case {
    const char* name;
    ResourceFormat format;
    bool takesSwizzleModes;
    u32 mode, tiling;
    i32 arrayMode;  // -1: can't be encoded
    u32 config;
  };
  // Setting all tiling bits shows which ones are used, and single bits show where they go: bits 4,
  // 12 and 20 of 0x101010 become bits 0, 10 and 15 of 0x8401. The linear row ignores both its mode
  // and its tiling. With swizzle modes the mode is passed on as it is, and one that isn't known is
  // refused.
  for (const Case& c :
       {Case{"linear", ResourceFormat::NV12, false, 4, 0xFFFFFFFF, 0, 0},
        Case{"tiled", ResourceFormat::NV12Tiled, false, 0, 0xFFFFFFFF, 4, 0x3FF7F},
        Case{"tiled, one bit of some", ResourceFormat::NV12Tiled, false, 0, 0x101010, 4, 0x8401},
        Case{"RGB", ResourceFormat::ARGB8888, false, 7, 0xFFFFFFFF, 4, 0x3FFFF},
        Case{"RGB, one bit of some", ResourceFormat::ARGB8888, false, 14, 0x2000009, 12, 0x141},
        Case{"known swizzle", ResourceFormat::NV12, true, 10, 0xFFFFFFFF, 10, 0},
        Case{"unknown swizzle", ResourceFormat::NV12, true, 9, 0, -1, 0}}) {
    SCOPED_TRACE(c.name);
    options->takesSwizzleModes = c.takesSwizzleModes;
    KexGpuBuffer* picture = nullptr;
    // Each row takes a new buffer, since the one before may still belong to a submitted task.
    ASSERT_EQ(pool->Acquire(&device, &picture), kResultOk);
    ASSERT_EQ(picture->BindPicture(&device, CreateBuffer(c.format), {}), kResultOk);
    // Both fields get the same number; the option set above decides which kind of mode it is taken
    // for.
    picture->arrayMode = picture->swizzleMode = c.mode;
    picture->tilingConfig = c.tiling;
    params.picture.input = picture;
    ASSERT_EQ(writerOfQueue.VisitPicture(params), c.arrayMode >= 0);
    // Nothing was submitted for this row, so the last package would be that of an earlier one.
    if (c.arrayMode < 0) continue;
    const KexEncodePackage package = GetPackage();
    EXPECT_EQ(package.inputArrayMode, c.arrayMode);
    EXPECT_EQ(package.inputTileConfig, c.config);
  }
}

}  // namespace
}  // namespace roz
