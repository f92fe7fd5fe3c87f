#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "decode/decode_records.h"
#include "decode/messages/decode_message.h"

namespace roz {

class DecodeFrameCapture;

// Writes what goes into the decoder and comes out of it to files in the dump folder, as far as the
// decoder's log levels ask for it. Never fails: what can't be written is left out.
class DecodeDumpWriter : public RootObject {
 public:
  // The session.
  u32 codec = 0;  // its bit
  u32 sessionId = 0;
  DecodeFrameCapture* capture = nullptr;  // takes the place of the message and bitstream files

  void DumpInputBuffers(const DecodeBufferList& buffers, u32 frameNumber);

  void DumpControlMessage(VideoDevice* device, KdxMessageType type, VideoResource* message);

  // The buffers of a picture before they go to the decoder block; `target` is for the capture.
  void DumpSubmission(VideoDevice* device, const DecodeSubmission& work,
                      const VideoResource* target, u32 frameNumber);
  // Behind those of earlier pictures in one file per frame number.
  void DumpFeedbackBuffer(VideoDevice* device, VideoResource* feedback, u32 frameNumber);

  // As raw planes, without what lies between the rows.
  void DumpDecodedPicture(VideoDevice* device, VideoResource* picture, u32 frameNumber);
  void DumpSubmittedPicture(VideoDevice* device, VideoResource* picture, u32 frameNumber);
};

}  // namespace roz
