#include "encode/kex/task/kex_gpu_buffer.h"

#include "encode/kex/task/kex_gpu_buffer_pool.h"
#include "tests/encode/kex/task/kex_task_fixture.h"

namespace roz {
namespace {

struct KexGpuBufferTest : KexDeviceTest {
  ~KexGpuBufferTest() override {
    if (pool != nullptr) pool->Destroy(&device);
  }
  KexGpuBuffer* Open(u32 width, u32 height, bool fieldMode = false) {
    if (pool != nullptr) pool->Destroy(&device);
    EXPECT_EQ(KexGpuBufferPool::Create(&device, width, height, fieldMode, &pool), kResultOk);
    KexGpuBuffer* buffer = nullptr;
    EXPECT_EQ(pool->Acquire(&device, &buffer), kResultOk);
    return buffer;
  }
  std::unique_ptr<KexGpuBufferPool> pool;
};

TEST_F(KexGpuBufferTest, CopiesWhatTheEncoderMayNotReadInPlace) {
  struct Case {
    const char* name;
    bool copiesPictures;
    KexPictureBinding binding;
    bool isCopied;
    u32 width = 64;  // of the stream
  };
  const KexPictureBinding direct{.engineReadsAnyMemory = true};
  for (const Case& c :
       {Case{"copies are off", false, {.staysUntouched = false}, false},
        Case{"in place", true, direct, false}, Case{"other memory", true, {}, true},
        Case{"held back", true, {.mayBeHeldBack = true, .engineReadsAnyMemory = true}, true},
        Case{"smaller than the stream", true, direct, true, 80}}) {
    SCOPED_TRACE(c.name);
    options->enableYuvCopy = c.copiesPictures;
    KexGpuBuffer* const buffer = Open(c.width, 64);
    VideoResource* const source = CreateBuffer(ResourceFormat::NV12);
    ASSERT_EQ(buffer->BindPicture(&device, source, c.binding), kResultOk);
    EXPECT_EQ(buffer->picture != source, c.isCopied);
    EXPECT_EQ(buffer->planeSet, buffer->picture->GetPlaneSet(kFrame));
    EXPECT_EQ(buffer->chromaRow, 64u);
  }
  options->enableYuvCopy = false;
  EXPECT_EQ(Open(80, 64)->BindPicture(&device, CreateBuffer(ResourceFormat::NV12), direct),
            kResultFailed);
}

TEST_F(KexGpuBufferTest, TheSameSurfaceServesOneCopyAfterTheOther) {
  options->enableYuvCopy = true;
  KexGpuBuffer* const buffer = Open(60, 64);
  VideoResource* const source = CreateBuffer(ResourceFormat::NV12);
  device.GetPixels(source)[59] = 77;
  ASSERT_EQ(buffer->BindPicture(&device, source, {}), kResultOk);
  EXPECT_EQ(device.GetPixels(buffer->picture)[59], 77);
  EXPECT_EQ(device.GetPixels(buffer->picture)[63], 77) << "the edge goes on";
  VideoResource* const copy = buffer->picture;
  ASSERT_EQ(device.fences.size(), 4u);  // others wait for the copy, and it for them
  EXPECT_EQ(device.fences.front().resource, source);
  buffer->Recycle();

  device.failBlit = 1;
  EXPECT_EQ(buffer->BindPicture(&device, source, {}), kResultFailed);
  EXPECT_EQ(buffer->picture, nullptr);
  EXPECT_EQ(buffer->BindPicture(&device, source, {}), kResultOk);
  EXPECT_EQ(buffer->picture, copy);

  // Protected content needs memory of its own kind.
  buffer->Recycle();
  EXPECT_EQ(buffer->BindPicture(&device, source, {.protectedCopy = true}), kResultOk);
  EXPECT_TRUE(static_cast<FakeResource*>(buffer->picture.Get())->desc.flags & kCreateProtected);
}

TEST_F(KexGpuBufferTest, FieldsAreEveryOtherRow) {
  KexGpuBuffer* const buffer = Open(64, 64);
  VideoResource* const source = CreateBuffer(ResourceFormat::NV12);
  ASSERT_EQ(buffer->BindPicture(&device, source, {}), kResultOk);
  const u32 pitch = buffer->lumaPitch;
  buffer->Recycle();
  ASSERT_EQ(buffer->BindPicture(&device, source, {.structure = 3}), kResultOk);
  EXPECT_EQ(buffer->planeSet, source->GetPlaneSet(kBottomField));
  EXPECT_EQ(buffer->lumaPitch, 2 * pitch);
  buffer->Recycle();
  EXPECT_EQ(buffer->BindPicture(&device, source, {.structure = 0}), kResultFailed);
  EXPECT_EQ(buffer->BindPicture(&device, source, {.structure = 4}), kResultFailed);
}

TEST_F(KexGpuBufferTest, MapsAreAddedAndHaveRoomForEveryPicture) {
  // The second is larger than any that the first engines took.
  for (const auto& [width, height] : {std::pair{64u, 64u}, std::pair{4096u, 4096u}}) {
    KexGpuBuffer* const buffer = Open(width, height);
    const u32 macroblocks = width * height / 256;
    std::vector<u8> values(macroblocks, 200);
    EXPECT_EQ(buffer->SetMap({macroblocks - 1, KexMacroblockMap::kAdd, values.data()}),
              kResultFailed);
    EXPECT_EQ(buffer->UploadMap(&device), kResultOk);
    EXPECT_EQ(buffer->mapSurface, nullptr);

    const auto upload = [&](u32 mode) {
      EXPECT_EQ(buffer->SetMap({macroblocks, mode, values.data()}), kResultOk);
      EXPECT_EQ(buffer->UploadMap(&device), kResultOk);
      const u8* const map = device.GetPixels(buffer->mapSurface);
      u32 head[16];
      std::memcpy(head, map, sizeof(head));
      EXPECT_EQ(head[1], macroblocks + 64);
      EXPECT_EQ(head[9], macroblocks);
      return std::pair{head[0], map[64 + macroblocks - 1]};
    };
    EXPECT_EQ(upload(KexMacroblockMap::kAdd), (std::pair{2u, u8(200)}));
    EXPECT_EQ(upload(KexMacroblockMap::kAdd), (std::pair{2u, u8(400 - 256)}));
    EXPECT_EQ(upload(KexMacroblockMap::kReplace), (std::pair{1u, u8(600 - 512)}));
    EXPECT_EQ(buffer->ReturnToPool(&device), kResultOk);
    EXPECT_FALSE(buffer->HasMap());
  }
}

TEST_F(KexGpuBufferTest, APoolHas256BuffersAndGivesTheLastOneFirst) {
  std::vector<KexGpuBuffer*> buffers = {Open(64, 64)};
  for (KexGpuBuffer* buffer = nullptr; pool->Acquire(&device, &buffer) == kResultOk;) {
    buffers.push_back(buffer);
    ASSERT_LE(buffers.size(), 256u);
  }
  EXPECT_EQ(buffers.size(), 256u);
  KexGpuBuffer* buffer = nullptr;
  EXPECT_EQ(pool->Acquire(&device, &buffer), kResultOutOfMemory);
  pool->Release(buffers[3]);
  pool->Release(buffers[7]);
  pool->Release(buffers[7]);  // once is enough
  EXPECT_EQ(pool->Acquire(&device, &buffer), kResultOk);
  EXPECT_EQ(buffer, buffers[7]);
  EXPECT_EQ(pool->Acquire(&device, &buffer), kResultOk);
  EXPECT_EQ(buffer, buffers[3]);
}

}  // namespace
}  // namespace roz
