#include "decode/diagnostics/decode_dump_writer.h"

#include "core/resource/video_resource.h"
#include "decode/buffers/decode_buffer_view.h"
#include "decode/diagnostics/decode_frame_capture.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"
#include "tests/decode/diagnostics/dump_folder.h"

namespace roz {
namespace {

using Names = std::set<std::string>;

class DecodeDumpWriterTest : public DumpFolder {
 protected:
  ~DecodeDumpWriterTest() override {
    for (VideoResource* resource : resources_) device_.DestroyResource(resource);
    EXPECT_EQ(device_.liveResources, 0u);
  }

  VideoResource* MakeResource(u32 width, u32 height, ResourceFormat format) {
    VideoResource* resource = nullptr;
    EXPECT_EQ(
        device_.CreateResource(&resource, width, height, format, {.heapType = kHeapPreferLocal}),
        kResultOk);
    resources_.push_back(resource);
    return resource;
  }
  // Its bytes count from `first` on.
  VideoResource* MakeBuffer(u32 bytes, u8 first, ResourceFormat format = ResourceFormat::X8) {
    VideoResource* const buffer = MakeResource(bytes, 1, format);
    const std::vector<u8> content = MakeContent(first, bytes);
    std::ranges::copy(content, device_.GetPixels(buffer));
    return buffer;
  }
  static std::vector<u8> MakeContent(u8 first, u32 bytes) {
    std::vector<u8> content(bytes);
    for (u32 i = 0; i < bytes; ++i) content[i] = u8(first + i);
    return content;
  }

  FakeVideoDevice device_;
  DecodeDumpWriter writer_;
  std::vector<VideoResource*> resources_;
};

TEST_F(DecodeDumpWriterTest, InputBuffers) {
  DecodeBufferView views[9];
  DecodeBufferView* list[10] = {};
  for (u32 i = 0; i < 9; ++i) {
    views[i].resource = MakeBuffer(64, u8(i * 10), ResourceFormat(i + 9));
    views[i].resource->Lock(&device_, 0);
    views[i].offset = 4;
    views[i].size = i + 1;
    list[i] = &views[i];  // the last one stays null
  }
  struct {
    const char* levels;
    u32 codec;
    Names files;
  } const cases[] = {
      {"00", kCodecH264, {}},
      {"FF",
       kCodecH264,
       {"streamname.7.mb", "streamname.7.idct", "streamname.7.db", "streamname.7.pic",
        "streamname.7.qm", "streamname.7.aux", "streamname.7.bs"}},
      {"12", kCodecH264Mvc, {"streamname.7.mvc", "streamname.7.bs"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.levels);
    RemoveFiles();
    SetLogLevels(c.levels);
    writer_.codec = c.codec;
    writer_.DumpInputBuffers({10, list}, 7);
    EXPECT_EQ(GetFiles(), c.files);
  }
  EXPECT_EQ(ReadFile("streamname.7.bs"), MakeContent(64, 7));
}

TEST_F(DecodeDumpWriterTest, BuffersOfAPictureAndMessages) {
  const DecodeSubmission work = {.messageBuffer = MakeBuffer(4096, 1),
                                 .bitstreamBuffer = MakeBuffer(300, 2),
                                 .bitstreamSize = 100,
                                 .bitstreamOffset = 50,
                                 .controlBuffer = MakeBuffer(100, 3),
                                 .codecBuffer = MakeBuffer(256, 4),
                                 .bitstreamCapacity = 200,
                                 .controlBufferSize = 32,
                                 .codecBufferSize = 1000};
  VideoResource* const shortMessage = MakeBuffer(768, 5);
  VideoResource* const target = MakeResource(64, 32, ResourceFormat::NV12);
  const auto dumpAll = [&] {
    writer_.DumpControlMessage(&device_, kMessageCreate, shortMessage);
    writer_.DumpSubmission(&device_, work, target, 12);
    writer_.DumpControlMessage(&device_, kMessageDestroy, shortMessage);
  };
  writer_.sessionId = 0xBEEF;
  SetLogLevels("000000000000");
  dumpAll();
  EXPECT_EQ(GetFiles(), Names());

  SetLogLevels("00FF00010101");
  dumpAll();
  EXPECT_EQ(GetFiles(), (Names{"HWKDX_CreateMessage0xbeef.bin", "HWKDX_DestroyMessage0xbeef.bin",
                               "HWKDX_MessageBuffer.12.bin", "HWKDX_BitstreamBuffer.12.bin",
                               "HWKDX_MBControlBuffer.12.bin", "HWKDX_ProbSegBuffer.12.bin"}));
  EXPECT_EQ(ReadFile("HWKDX_CreateMessage0xbeef.bin"), MakeContent(5, 768));
  EXPECT_EQ(ReadFile("HWKDX_MessageBuffer.12.bin"), MakeContent(1, 3556));
  EXPECT_EQ(ReadFile("HWKDX_BitstreamBuffer.12.bin"), MakeContent(52, 100));
  EXPECT_EQ(ReadFile("HWKDX_MBControlBuffer.12.bin"), MakeContent(3, 32));
  EXPECT_EQ(ReadFile("HWKDX_ProbSegBuffer.12.bin"), MakeContent(4, 256));

  // The capture takes the place of the files that it makes superfluous.
  RemoveFiles();
  DecodeFrameCapture capture;
  ASSERT_EQ(capture.Open(), kResultOk);
  writer_.capture = &capture;
  dumpAll();
  EXPECT_EQ(GetFiles(), (Names{"HWKDX_MBControlBuffer.12.bin", "HWKDX_ProbSegBuffer.12.bin"}));
  const DecodeFrameCapture::Slot* const slot = capture.Find(target);
  ASSERT_NE(slot, nullptr);
  EXPECT_EQ(slot->frameNumber, 12u);
  EXPECT_EQ(slot->bitstreamBytes, 100u);
  EXPECT_EQ(slot->message[3555], u8(1 + 3555));
  EXPECT_EQ(slot->message[3556], 0);
  EXPECT_EQ(slot->bitstream[99], u8(52 + 99));
  EXPECT_EQ(slot->bitstream[100], 0);
  capture.OnFeedback(target, FeedbackForm::Small, {});
  EXPECT_EQ(capture.Find(target), nullptr);
}

TEST_F(DecodeDumpWriterTest, CaptureWithMorePicturesThanSlots) {
  DecodeFrameCapture capture;
  ASSERT_EQ(capture.Open(), kResultOk);
  VideoResource* const buffer = MakeBuffer(5 << 20, 1);
  const auto makeTarget = [](u32 i) { return reinterpret_cast<VideoResource*>(i * 16); };
  for (u32 i = 1; i <= 17; ++i) {
    capture.CaptureBitstream(&device_, makeTarget(i), i, buffer, 5 << 20, 0);
  }
  EXPECT_EQ(capture.Find(makeTarget(15))->frameNumber, 15u);
  EXPECT_EQ(capture.Find(makeTarget(15))->bitstreamBytes, 5u << 20);
  EXPECT_EQ(capture.Find(makeTarget(16)), nullptr);
  EXPECT_EQ(capture.Find(makeTarget(17))->bitstreamBytes, 0u);
}

TEST_F(DecodeDumpWriterTest, FeedbackGrows) {
  SetLogLevels("00000001");
  VideoResource* const feedback = MakeBuffer(2048, 0);
  for (const u32 version : {0, 1, 2, 3, 4}) {
    device_.shell->familyCaps->firmwareLogMode = version;
    writer_.DumpFeedbackBuffer(&device_, feedback, 3);
  }
  std::vector<u8> expected;
  for (const u32 bytes : {28, 76, 396, 508}) {
    const std::vector<u8> part = MakeContent(180, bytes);
    expected.insert(expected.end(), part.begin(), part.end());
  }
  EXPECT_EQ(ReadFile("streamname.3.fb"), expected);
}

TEST_F(DecodeDumpWriterTest, Pictures) {
  VideoResource* const picture = MakeResource(6, 4, ResourceFormat::NV12);
  std::vector<u8> expected;
  for (u32 plane = 0; plane < 2; ++plane) {
    const SurfaceBase& rows = *GetFramePlane(picture, plane);
    for (u32 row = 0; row < rows.height; ++row) {
      u8* const to = device_.GetPixels(picture, plane) + row * rows.pitch * rows.bytesPerElement;
      const std::vector<u8> content = MakeContent(u8(100 * plane + 10 * row), 6);
      std::ranges::copy(content, to);
      expected.insert(expected.end(), content.begin(), content.end());
    }
  }
  SetLogLevels("000001");
  writer_.DumpSubmittedPicture(&device_, picture, 1);
  EXPECT_EQ(GetFiles(), Names());
  for (const bool isReadable : {true, false}) {
    picture->cpuReadable = isReadable;
    device_.fences.clear();
    writer_.DumpDecodedPicture(&device_, picture, isReadable);
    EXPECT_EQ(ReadFile(isReadable ? "streamname.6x4.NV12.1.yuv" : "streamname.6x4.NV12.0.yuv"),
              expected);
    EXPECT_EQ(device_.fences.size(), isReadable ? 0u : 4u);
  }

  SetLogLevels("000002");
  writer_.DumpDecodedPicture(&device_, picture, 5);
  writer_.DumpSubmittedPicture(&device_, nullptr, 5);
  EXPECT_EQ(GetFiles().size(), 2u);
  device_.failCreation = 1;
  writer_.DumpSubmittedPicture(&device_, picture, 6);
  EXPECT_EQ(GetFiles().size(), 2u);
  picture->protectedContent = true;
  writer_.DumpSubmittedPicture(&device_, picture, 7);
  EXPECT_EQ(GetFiles().size(), 2u);
}

}  // namespace
}  // namespace roz
