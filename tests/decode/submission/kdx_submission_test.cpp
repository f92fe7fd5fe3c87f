#include "decode/submission/kdx_submission.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "core/adapter/platform_info.h"
#include "core/device/decode_buffer_options.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "decode/decode_records.h"
#include "decode/submission/kdx_direct_submission.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

struct Binding {
  const VideoResource* resource;
  u32 code, offset;
  bool operator==(const Binding&) const = default;
};

// Tells in which order surfaces are bound.
class RecordingSurface : public SurfaceBase {
 public:
  RecordingSurface(const SurfaceBase& from, std::vector<Binding>& bindings)
      : SurfaceBase(from), bindings_(bindings) {}
  void BindEngineBuffer(VideoDevice*, u32 code, u32 offset) override {
    bindings_.push_back({GetResource(), code, offset});
  }
  void BindDecodeBuffer(VideoDevice*, u32 mode, u32 offset,
                        const DecoderParameters* message) override {
    EXPECT_NE(message, nullptr);
    bindings_.push_back({GetResource(), mode, offset});
  }

 private:
  std::vector<Binding>& bindings_;
};

class SubmissionTest : public testing::Test {
 protected:
  SubmissionTest() {
    device.decodeBufferOptions = std::make_unique<DecodeBufferOptions>();
    for (const EngineKind kind : {kEngineDecoder, kEngineMjpeg}) device.AddWriter(kind);
  }

  VideoResource* Create(ResourceFormat format = ResourceFormat::X8) {
    VideoResource* resource = nullptr;
    EXPECT_EQ(device.CreateResource(&resource, 64, 32, format, {.heapType = kHeapPreferLocal}),
              kResultOk);
    const PlaneSetKind kind = format == ResourceFormat::NV12Stacked ? kTopField : kFrame;
    auto& plane = resource->GetPlaneSet(kind)->planes[0];
    plane = std::make_unique<RecordingSurface>(*plane, bindings);
    return resource;
  }

  void Open(KdxSubmissionBase& submission) {
    ASSERT_EQ(submission.Open(&device, &handle, &hostReference), kResultOk);
  }
  void Close(KdxSubmissionBase& submission) {
    EXPECT_EQ(submission.Close(&device, handle, hostReference), kResultOk);
    for (const EngineKind kind : {kEngineDecoder, kEngineMjpeg}) {
      EXPECT_EQ(device.GetWriter(kind)->context->nesting, 0u);
    }
  }

  FakeVideoDevice device;
  std::vector<Binding> bindings;
  u32 handle = 0, hostReference = 0;
};

TEST_F(SubmissionTest, TellsTheBlockOfAllBuffersInOrder) {
  KdxSubmission submission{DecodeFamilyTraits()};
  Open(submission);
  DecodeSubmission work;
  std::vector<Binding> expected;
  const auto add = [&](VideoResource*& buffer, u32 code, u32 offset = 0,
                       ResourceFormat format = ResourceFormat::X8) {
    buffer = Create(format);
    expected.push_back({buffer, code, offset});
  };
  add(work.sessionScratch, 5);
  add(work.messageBuffer, 0);
  add(work.bitstreamBuffer, 0x100, work.bitstreamOffset = 256);
  add(work.decodeTarget, 2, 0, ResourceFormat::NV12Stacked);
  add(work.downscaleTarget, 0x205, 0, ResourceFormat::P010);
  add(work.feedbackBuffer, 3);
  add(work.dpbBuffer, 1);
  add(work.pictureBuffer, 0x200);
  add(work.residualBuffer, 0x202);
  add(work.deblockingBuffer, 0x203);
  add(work.scalingBuffer, 0x204);
  add(work.controlBuffer, 0x201);
  add(work.workBuffer, 0x206);
  add(work.codecBuffer, 4);
  add(work.filterTableBuffer, 0x401);
  add(work.histogramBuffer, 0x403, work.histogramOffset = 512);
  ASSERT_EQ(submission.Submit(&device, work, false), kResultOk);
  EXPECT_EQ(bindings, expected);

  // Only pictures start the block.
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  ASSERT_EQ(device.submissions.size(), 2u);
  EXPECT_EQ(device.submissions[1].engineKind, u32(kEngineDecoder));
  EXPECT_EQ(device.submissions[1].words.size(), device.submissions[0].words.size() + 2);

  bindings.clear();
  work = {.messageBuffer = work.messageBuffer, .downscaleTarget = Create(ResourceFormat::YUY2)};
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_EQ(bindings, (std::vector<Binding>{{work.messageBuffer, 0, 0}}));
  Close(submission);
}

TEST_F(SubmissionTest, RefusesWhatItCannotSubmit) {
  KdxSubmission submission{DecodeFamilyTraits()};
  DecodeSubmission work = {.messageBuffer = Create(), .decodeTarget = Create(ResourceFormat::NV12)};
  EXPECT_EQ(submission.Submit(&device, work, true), kResultFailed);  // not open
  Open(submission);
  EXPECT_EQ(submission.Submit(&device, {}, true), kResultFailed);

  ASSERT_EQ(work.decodeTarget->Lock(&device, 0), kResultOk);
  EXPECT_EQ(submission.Submit(&device, work, true), kResultFailed);
  work.decodeTarget->Unlock(&device);
  VideoResource* shown = nullptr;  // locked through a copy, which would come back over the picture
  device.CreateResource(&shown, 64, 32, ResourceFormat::NV12, {.heapType = kHeapPreferInvisible});
  void* address;
  ASSERT_EQ(shown->LockThroughShadow(&device, 0, &address, nullptr), kResultOk);
  device.submissions.clear();
  std::swap(shown, work.decodeTarget);
  EXPECT_EQ(submission.Submit(&device, work, true), kResultFailed);
  std::swap(shown, work.decodeTarget);
  device.DestroyResource(shown);
  device.submissions.clear();

  device.commandSpaceIsFull = true;
  EXPECT_EQ(submission.Submit(&device, work, true), kResultFailed);
  device.commandSpaceIsFull = false;
  EXPECT_TRUE(device.submissions.empty());
  EXPECT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_EQ(device.submissions.size(), 1u);

  device.decodeBufferOptions->tossPoints = 0x200;
  EXPECT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_EQ(device.submissions.size(), 1u);
  Close(submission);
}

TEST_F(SubmissionTest, TargetsAreFencedAroundTheCommands) {
  KdxSubmission submission{DecodeFamilyTraits()};
  Open(submission);
  const DecodeSubmission work = {.messageBuffer = Create(),
                                 .decodeTarget = Create(ResourceFormat::NV12)};
  device.SetSetting(kSetting_HWKDX_Serialize, 1);
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  constexpr struct {
    FenceEvent::Kind kind;
    u32 submissionCount;
  } kExpected[] = {{FenceEvent::kRead, 0},
                   {FenceEvent::kWaitToWrite, 0},
                   {FenceEvent::kWritten, 1},
                   {FenceEvent::kWaitToRead, 1}};
  ASSERT_EQ(device.fences.size(), std::size(kExpected));
  for (u32 i = 0; i < std::size(kExpected); ++i) {
    EXPECT_EQ(device.fences[i].kind, kExpected[i].kind) << i;
    EXPECT_EQ(device.fences[i].submissionCount, kExpected[i].submissionCount) << i;
    EXPECT_EQ(device.fences[i].resource, work.decodeTarget);
  }
  Close(submission);
}

TEST_F(SubmissionTest, PacketsListTheBuffers) {
  DecodeFamilyTraits traits;
  traits.usesPackets = traits.usesAuxOutput = true;
  device.shell->platform->adapter.packetSubmission = 1;
  KdxSubmission submission(traits);
  Open(submission);
  DecodeSubmission work = {.messageBuffer = Create(),
                           .bitstreamOffset = 128,
                           .decodeTarget = Create(ResourceFormat::NV12)};
  work.referenceSurfaces[0] = Create(ResourceFormat::NV12);
  work.referenceSurfaces[2] = Create(ResourceFormat::NV12);  // behind the end
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_TRUE(bindings.empty());

  const auto addressOf = [](VideoResource* resource) {
    return GetFramePlane(resource, 0)->GetGpuAddress();
  };
  std::vector<u32> expected = {16, 0x30000001, 3, 156, 140, 1, 0x9};
  expected.resize(39);
  expected[7] = u32(addressOf(work.messageBuffer) >> 32);
  expected[8] = u32(addressOf(work.messageBuffer));
  expected[11] = u32(addressOf(work.decodeTarget) >> 32);
  expected[12] = u32(addressOf(work.decodeTarget));
  const std::vector<u32>& words = device.submissions[0].words;
  EXPECT_NE(std::ranges::search(words, expected).begin(), words.end());
  EXPECT_EQ(std::ranges::count(device.submissions[0].patches, 0x95u, &RecordedPatch::type), 3);
  Close(submission);
}

TEST_F(SubmissionTest, DirectSubmissionTakesPicturesOnly) {
  KdxDirectSubmission submission{DecodeFamilyTraits()};
  device.GetWriter(kEngineMjpeg)->context->Acquire();
  Open(submission);
  EXPECT_EQ(device.GetWriter(kEngineMjpeg)->context->nesting, 2u);
  DecodeSubmission work = {.messageBuffer = Create(),
                           .bitstreamBuffer = Create(),
                           .bitstreamOffset = 64,
                           .decodeTarget = Create(ResourceFormat::NV12)};
  EXPECT_EQ(submission.Submit(&device, {}, false), kResultFailed);
  EXPECT_EQ(submission.Submit(&device, work, false), kResultOk);
  EXPECT_TRUE(device.submissions.empty());

  EXPECT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_EQ(bindings,
            (std::vector<Binding>{{work.bitstreamBuffer, 3, 64}, {work.decodeTarget, 1, 0}}));
  ASSERT_EQ(device.submissions.size(), 1u);
  EXPECT_EQ(device.submissions[0].engineKind, u32(kEngineMjpeg));
  EXPECT_FALSE(work.messageBuffer->locked);

  ASSERT_EQ(work.decodeTarget->Lock(&device, 0), kResultOk);
  EXPECT_EQ(submission.Submit(&device, work, true), kResultFailed);
  EXPECT_FALSE(work.messageBuffer->locked);
  EXPECT_EQ(device.submissions.size(), 1u);
  work.decodeTarget->Unlock(&device);

  device.failLock = 1;
  EXPECT_EQ(submission.Submit(&device, work, true), kResultFailed);
  EXPECT_EQ(submission.SetAuxBufferFormat(&device, nullptr, ResourceFormat::NV12, 1, 64, 0),
            kResultFailed);
  device.GetWriter(kEngineMjpeg)->context->Release();
  Close(submission);
}

TEST_F(SubmissionTest, TargetsRememberThatTheyWereReported) {
  KdxSubmission submission{DecodeFamilyTraits()};
  Open(submission);
  const DecodeSubmission work = {.messageBuffer = Create(),
                                 .decodeTarget = Create(ResourceFormat::NV12)};
  const ShadowLockRecord old = {.reported = 0, .marked = 1, .kept = {5, 6}, .flags = 7};
  work.decodeTarget->blobs.Store(kBlobShadowLock, &old);
  const auto record = [&] {
    return *static_cast<const ShadowLockRecord*>(work.decodeTarget->blobs.Get(kBlobShadowLock));
  };
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_EQ(record().reported, 0);
  EXPECT_EQ(record().marked, 0);

  submission.SetTargetReportOption(true);
  submission.SetTargetMarkOption(true);
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  submission.SetTargetReportOption(false);
  ASSERT_EQ(submission.Submit(&device, work, true), kResultOk);
  EXPECT_EQ(record().reported, 1);
  EXPECT_EQ(record().kept[1], 6);
  EXPECT_EQ(record().flags, 7u);
  EXPECT_TRUE(work.decodeTarget->needsShadowLock);
  Close(submission);
}

}  // namespace
}  // namespace roz
