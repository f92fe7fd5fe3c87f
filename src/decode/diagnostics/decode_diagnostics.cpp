#include "decode/diagnostics/decode_diagnostics.h"

#include "core/device/decode_buffer_options.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "decode/codecs/codec_decoder_base.h"
#include "decode/diagnostics/decode_frame_capture.h"
#include "decode/diagnostics/decode_stats_recorder.h"

namespace roz {
namespace {

// DecodeBufferOptions::statisticsFlags. Either of them makes the file.
enum StatisticsFlags : u32 {
  kStatisticsOfPictures = 1,  // an entry for each one
  kStatisticsOfFeedback = 2   // what the decoder block says goes into it
};

}  // namespace

DecodeDiagnostics::DecodeDiagnostics() = default;

DecodeDiagnostics::~DecodeDiagnostics() = default;

Result DecodeDiagnostics::Open(VideoDevice* device, KdxCodecDecoderBase& codec) {
  const DecodeBufferOptions& options = *device->decodeBufferOptions;
  codec_ = &codec;
  dumps_.codec = codec.codec;
  dumps_.sessionId = codec.GetSessionId();
  if ((options.statisticsFlags & (kStatisticsOfPictures | kStatisticsOfFeedback)) != 0) {
    statistics_ = Make<DecodeStatsRecorder>();
    if (statistics_ == nullptr) return kResultFailed;
    const Result result = statistics_->Open(codec.GetSessionId());
    if (result != kResultOk) return result;
    if ((options.statisticsFlags & kStatisticsOfFeedback) != 0) {
      codec.statsRecorder = statistics_.get();
    }
  }
  if (options.captureWord != 0) {
    capture_ = Make<DecodeFrameCapture>();
    if (capture_ == nullptr) return kResultFailed;
    const Result result = capture_->Open();
    if (result != kResultOk) return result;
    codec.frameCapture = dumps_.capture = capture_.get();
  }
  return kResultOk;
}

void DecodeDiagnostics::Close(VideoDevice* device) {
  if (codec_ == nullptr) return;
  if (codec_->statsRecorder != nullptr) codec_->RecordBufferStatistics(device);
  codec_->statsRecorder = codec_->frameCapture = nullptr;
  codec_ = nullptr;
  statistics_.reset();
  dumps_.capture = nullptr;
  capture_.reset();
}

void DecodeDiagnostics::NoteControlMessage(VideoDevice* device, KdxMessageType type,
                                           VideoResource* message) {
  dumps_.DumpControlMessage(device, type, message);
}

void DecodeDiagnostics::NoteInput(VideoDevice*, const DecodeBufferList& buffers, u32 frame) {
  dumps_.DumpInputBuffers(buffers, frame);
}

void DecodeDiagnostics::NoteSubmission(VideoDevice* device, const DecodeSubmission& work,
                                       u32 frame) {
  VideoResource* const target =
      work.decodeTarget != nullptr ? work.decodeTarget : work.downscaleTarget;
  dumps_.DumpSubmission(device, work, target, frame);
  if ((device->decodeBufferOptions->statisticsFlags & kStatisticsOfPictures) != 0) {
    statistics_->OpenEntry(target, frame, work.bitstreamSize);
  }
}

void DecodeDiagnostics::NoteFeedback(VideoDevice* device, const DecodeSubmission& work, u32 frame) {
  dumps_.DumpFeedbackBuffer(device, work.feedbackBuffer, frame);
  dumps_.DumpSubmittedPicture(device, work.dpbBuffer, frame);
}

void DecodeDiagnostics::NotePicture(VideoDevice* device, VideoResource* picture, u32 frame) {
  dumps_.DumpDecodedPicture(device, picture, frame);
}

}  // namespace roz
