#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "decode/messages/decode_message.h"

namespace roz {

class KdxCodecDecoderBase;

// What developers may switch on to look into a decoding session: files of all that goes in and
// comes out, statistics, captured pictures. It only reads, and never makes a picture fail.
class DecodeDiagnostics {
 public:
  // Around the life of the codec's decoder object; Close reads its last feedback.
  Result Open(VideoDevice* device, KdxCodecDecoderBase& codec);
  void Close(VideoDevice* device);

  void NoteControlMessage(VideoDevice* device, KdxMessageType type, VideoResource* message);
  void NoteInput(VideoDevice* device, const DecodeBufferList& buffers, u32 frame);
  void NoteSubmission(VideoDevice* device, const DecodeSubmission& work, u32 frame);  // before it
  void NoteFeedback(VideoDevice* device, const DecodeSubmission& work, u32 frame);
  void NotePicture(VideoDevice* device, VideoResource* picture, u32 frame);
};

}  // namespace roz
