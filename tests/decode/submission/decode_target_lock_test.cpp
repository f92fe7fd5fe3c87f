#include "decode/submission/decode_target_lock.h"

#include <gtest/gtest.h>

#include <memory>
#include <vector>

#include "core/device/decode_buffer_options.h"
#include "core/resource/resource_create_desc.h"
#include "decode/decode_records.h"
#include "decode/submission/kdx_submission.h"
#include "decode/submission/readback_record.h"
#include "gpu/commands/command_writer.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// A stream that decodes pictures of one colour.
class DecodeTargetLockTest : public testing::TestWithParam<ReadbackMode> {
 protected:
  DecodeTargetLockTest() {
    device.decodeBufferOptions = std::make_unique<DecodeBufferOptions>();
    device.decodeBufferOptions->adtGartSurfaces = 2;
    device.AddWriter(kEngineDecoder);
    device.AddWriter(kEngineDecoderNew);
    EXPECT_EQ(
        device.CreateResource(&message, 64, 1, ResourceFormat::X8, {.heapType = kHeapPreferLocal}),
        kResultOk);
  }
  ~DecodeTargetLockTest() override {
    for (VideoResource* target : targets) {
      const ReadbackSlotRecord* const record = GetReadbackRecord(target);
      if (record != nullptr && record->setId == 0 && record->surface != nullptr) {
        device.DestroyResource(record->surface);  // front ends do so with the target
      }
      device.DestroyResource(target);
    }
    device.DestroyResource(message);
    EXPECT_EQ(device.liveResources, 0u);
  }

  void Start(ReadbackMode mode, bool preissue, u32 sizeMode = 0, u32 width = 0, u32 height = 0) {
    device.decodeBufferOptions->adtMode = mode;
    device.decodeBufferOptions->preissueBlt = preissue;
    ASSERT_EQ(submission->Open(&device, &handle, &hostReference), kResultOk);
    ASSERT_EQ(submission->SetAuxBufferFormat(&device, &pitch, ResourceFormat::NV12, sizeMode, width,
                                             height),
              kResultOk);
  }
  void Stop() {
    submission->Close(&device, handle, hostReference);
    submission.reset();
  }

  VideoResource* AddTarget(u32 width = 64, u32 height = 32) {
    VideoResource* target = nullptr;
    EXPECT_EQ(device.CreateResource(&target, width, height, ResourceFormat::NV12,
                                    {.heapType = kHeapPreferLocal}),
              kResultOk);
    targets.push_back(target);
    return target;
  }

  Result Decode(VideoResource* target, u8 color) {
    device.GetPixels(target)[0] = color;
    return submission->Submit(&device, {.messageBuffer = message, .decodeTarget = target}, true);
  }

  // What an application sees; 0: the target's ordinary lock is taken.
  u8 LockColor(VideoResource* target, u32 flags = 0) {
    void* data = nullptr;
    u32 pitch = 0;
    if (LockDecodeTargetResource(&device, target, flags, &data, &pitch) != kResultOk) return 0;
    EXPECT_NE(data, device.GetPixels(target));
    EXPECT_GE(pitch, target->width);
    return *static_cast<const u8*>(data);
  }
  Result Unlock(VideoResource* target) { return UnlockDecodeTargetResource(&device, target); }

  FakeVideoDevice device;
  VideoResource* message = nullptr;
  std::vector<VideoResource*> targets;
  std::unique_ptr<KdxSubmission> submission = std::make_unique<KdxSubmission>(DecodeFamilyTraits());
  u32 handle = 0, hostReference = 0, pitch = 0;
};

TEST_P(DecodeTargetLockTest, LocksACopyOfEachPicture) {
  for (const bool preissue : {false, true}) {
    Start(GetParam(), preissue);
    VideoResource* target = AddTarget();
    EXPECT_EQ(LockColor(target), 0);  // nothing decoded yet
    for (u8 color = 10; color < 13; ++color) {
      ASSERT_EQ(Decode(target, color), kResultOk);
      EXPECT_EQ(LockColor(target), color);
      EXPECT_EQ(Decode(target, 99), kResultFailed);  // somebody reads it
      EXPECT_EQ(Unlock(target), kResultOk);
      EXPECT_EQ(Unlock(target), kResultFailed);
    }
    EXPECT_EQ(LockColor(target), 99);  // again, without a decoded picture
    EXPECT_EQ(Unlock(target), kResultOk);
    Stop();
    submission = std::make_unique<KdxSubmission>(DecodeFamilyTraits());
  }
}

TEST_P(DecodeTargetLockTest, ManyTargetsKeepTheirPictures) {
  Start(GetParam(), true);
  for (u8 i = 0; i < 5; ++i) ASSERT_EQ(Decode(AddTarget(), 10 + i), kResultOk);
  for (u32 i = 0; i < 5; ++i) device.GetPixels(targets[i])[0] = 0;  // only the copies are left
  for (u8 i = 0; i < 5; ++i) EXPECT_EQ(LockColor(targets[i]), 10 + i);
  for (u8 i = 0; i < 5; ++i) EXPECT_EQ(Unlock(targets[i]), kResultOk);
  ASSERT_EQ(Decode(targets[0], 20), kResultOk);
  EXPECT_EQ(LockColor(targets[0]), 20);
  EXPECT_EQ(Unlock(targets[0]), kResultOk);
  Stop();
}

TEST_P(DecodeTargetLockTest, BusyCopiesAreReportedOnlyWhenAsked) {
  Start(GetParam(), true);
  VideoResource* target = AddTarget();
  ASSERT_EQ(Decode(target, 10), kResultOk);
  device.locksAreBusy = true;
  void* data = nullptr;
  EXPECT_EQ(LockDecodeTargetResource(&device, target, kLockNoWait, &data, nullptr), kResultBusy);
  EXPECT_EQ(LockColor(target), 10);
  EXPECT_EQ(Unlock(target), kResultOk);
  Stop();
}

TEST_P(DecodeTargetLockTest, FailedCopiesCanBeMadeLater) {
  Start(GetParam(), false);
  VideoResource* target = AddTarget();
  ASSERT_EQ(Decode(target, 10), kResultOk);
  device.failBlit = 1;
  EXPECT_EQ(LockColor(target), 0);
  EXPECT_EQ(LockColor(target), 10);
  EXPECT_EQ(Unlock(target), kResultOk);
  Stop();
}

INSTANTIATE_TEST_SUITE_P(Modes, DecodeTargetLockTest,
                         testing::Values(kReadbackShared, kReadbackUntilUnlock, kReadbackKept));

TEST_F(DecodeTargetLockTest, SharedCopiesOutliveTheStreamWhileTheyAreRead) {
  Start(kReadbackShared, true);
  VideoResource* read = AddTarget();
  VideoResource* other = AddTarget();
  ASSERT_EQ(Decode(read, 10), kResultOk);
  ASSERT_EQ(Decode(other, 11), kResultOk);
  ASSERT_EQ(LockColor(read), 10);
  Stop();
  EXPECT_EQ(device.liveResources, 5u);
  EXPECT_EQ(LockColor(other), 0);  // the ordinary way
  EXPECT_EQ(Unlock(other), kResultFailed);
  EXPECT_EQ(Unlock(read), kResultOk);
  EXPECT_EQ(device.liveResources, 3u);
  EXPECT_EQ(LockColor(read), 0);

  // A later stream takes the same targets.
  submission = std::make_unique<KdxSubmission>(DecodeFamilyTraits());
  Start(kReadbackShared, true);
  ASSERT_EQ(Decode(read, 12), kResultOk);
  EXPECT_EQ(LockColor(read), 12);
  EXPECT_EQ(Unlock(read), kResultOk);
  Stop();
}

TEST_F(DecodeTargetLockTest, SharedCopiesFollowTheStreamsSize) {
  Start(kReadbackShared, true);
  VideoResource* small = AddTarget();
  ASSERT_EQ(Decode(small, 10), kResultOk);
  ASSERT_EQ(submission->Resize(&device, 128, 64), kResultOk);
  VideoResource* large = AddTarget(128, 64);
  ASSERT_EQ(Decode(large, 11), kResultOk);
  EXPECT_EQ(LockColor(small), 10);
  ASSERT_EQ(submission->Resize(&device, 64, 32), kResultOk);  // while one is read
  EXPECT_EQ(LockColor(large), 0);
  EXPECT_EQ(Unlock(small), kResultOk);
  ASSERT_EQ(Decode(small, 12), kResultOk);
  EXPECT_EQ(LockColor(small), 12);
  EXPECT_EQ(Unlock(small), kResultOk);
  Stop();
}

TEST_F(DecodeTargetLockTest, CopiesOfAGivenSizeLeaveThePaddingOut) {
  Start(kReadbackKept, true, 1, 1920, 1080);
  EXPECT_GE(pitch, 1920u);
  VideoResource* target = AddTarget(1920, 1088);
  u8* const pixels = device.GetPixels(target);
  for (u32 row = 0; row < 1088; ++row) pixels[row * pitch] = row < 1080 ? u8(row) : 0xEE;
  ASSERT_EQ(submission->Submit(&device, {.messageBuffer = message, .decodeTarget = target}, true),
            kResultOk);
  void* data = nullptr;
  ASSERT_EQ(LockDecodeTargetResource(&device, target, 0, &data, &pitch), kResultOk);
  for (u32 row = 0; row < 1080; ++row) {
    ASSERT_EQ(static_cast<const u8*>(data)[row * pitch], u8(row)) << row;
  }
  EXPECT_EQ(Unlock(target), kResultOk);

  EXPECT_EQ(submission->SetAuxBufferFormat(&device, &pitch, ResourceFormat::NV12, 1, 0, 1080),
            kResultFailed);
  Stop();
}

}  // namespace
}  // namespace roz
