#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"
#include "decode/diagnostics/decode_dump_writer.h"
#include "decode/messages/decode_message.h"

namespace roz {

class DecodeStatsRecorder;
class KdxCodecDecoderBase;

// What developers may switch on to look into a decoding session: files of all that goes in and
// comes out, statistics, captured pictures. It only reads, and never makes a picture fail.
class DecodeDiagnostics {
 public:
  DecodeDiagnostics();
  ~DecodeDiagnostics();

  // Around the life of the codec's decoder object, before its first message; Close reads its last
  // feedback. 0: no memory for what is switched on.
  Result Open(VideoDevice* device, KdxCodecDecoderBase& codec);
  void Close(VideoDevice* device);

  void NoteControlMessage(VideoDevice* device, KdxMessageType type, VideoResource* message);
  void NoteInput(VideoDevice* device, const DecodeBufferList& buffers, u32 frame);
  void NoteSubmission(VideoDevice* device, const DecodeSubmission& work, u32 frame);  // before it
  void NoteFeedback(VideoDevice* device, const DecodeSubmission& work, u32 frame);
  void NotePicture(VideoDevice* device, VideoResource* picture, u32 frame);

 private:
  KdxCodecDecoderBase* codec_ = nullptr;
  DecodeDumpWriter dumps_;
  std::unique_ptr<DecodeStatsRecorder> statistics_;
  std::unique_ptr<DecodeFrameCapture> capture_;
};

}  // namespace roz
