#include "decode/diagnostics/decode_diagnostics.h"

#include "decode/codecs/mpeg2_decoder.h"
#include "tests/decode/codecs/dxva_buffers.h"
#include "tests/decode/diagnostics/dump_folder.h"

namespace roz {
namespace {

class DecodeDiagnosticsTest : public DumpFolder {
 protected:
  // One session with three pictures. The feedback of the last one is still to come when it ends.
  void DecodePictures(u32 statisticsFlags, u32 captureWord) {
    RemoveFiles();
    DecodeSession session(GpuVariant::k130c);
    session.device.decodeBufferOptions->statisticsFlags = statisticsFlags;
    session.device.decodeBufferOptions->captureWord = captureWord;
    KdxMpeg2Decoder codec(session.traits, 64, 32);
    session.Open(&codec);
    std::snprintf(statisticsName_, sizeof(statisticsName_), "KDXStats.%08X.bin",
                  codec.GetSessionId());

    DecodeDiagnostics diagnostics;
    ASSERT_EQ(diagnostics.Open(&session.device, codec), kResultOk);
    const auto picture =
        MakeRecord(44, {{8, 2, 3}, {10, 2, 1}, {12, 1, 15}, {13, 1, 15}, {17, 1, 3}});
    for (u32 frame = 0; frame < 3; ++frame) {
      ASSERT_EQ(codec.BeginFrame(&session.device), kResultOk);
      ASSERT_EQ(
          session.SubmitBuffers({{ResourceFormat::PictureParamsData, picture},
                                 {ResourceFormat::BitStreamData, MakeBytes(100)},
                                 {ResourceFormat::SliceControlData, MakeSlice(0, 50 + frame)}}),
          kResultOk);
      ASSERT_EQ(codec.ExecuteFrame(&session.device, session.target), kResultOk);
      ASSERT_EQ(codec.GetSubmitInfo(&session.submitted), kResultOk);
      diagnostics.NoteSubmission(&session.device, session.submitted, frame);
      ASSERT_EQ(session.submission->Submit(&session.device, session.submitted, true), kResultOk);
      diagnostics.NoteFeedback(&session.device, session.submitted, frame);
      diagnostics.NotePicture(&session.device, session.target, frame);
    }
    diagnostics.Close(&session.device);
    EXPECT_EQ(codec.statsRecorder, nullptr);
    EXPECT_EQ(codec.frameCapture, nullptr);
    session.Close();
  }

  char statisticsName_[32] = {};
};

TEST_F(DecodeDiagnosticsTest, ASessionLeavesWhatIsAskedFor) {
  using Names = std::set<std::string>;
  DecodePictures(0, 0);
  EXPECT_EQ(GetFiles(), Names());
  DecodePictures(3, 1);
  EXPECT_EQ(GetFiles(), Names{statisticsName_});
  EXPECT_EQ(ReadFile(statisticsName_).size(), 32u + 3 * 152);
  DecodePictures(2, 0);  // nothing opens entries
  EXPECT_EQ(ReadFile(statisticsName_).size(), 32u);

  SetLogLevels("000101");
  DecodePictures(0, 0);
  EXPECT_EQ(GetFiles(), (Names{"HWKDX_MessageBuffer.0.bin", "HWKDX_MessageBuffer.1.bin",
                               "HWKDX_MessageBuffer.2.bin", "streamname.64x32.NV12.0.yuv",
                               "streamname.64x32.NV12.1.yuv", "streamname.64x32.NV12.2.yuv"}));
}

}  // namespace
}  // namespace roz
