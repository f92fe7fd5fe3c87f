#include "decode/diagnostics/decode_diagnostics.h"

#include "core/first_form.h"

namespace roz {

Result DecodeDiagnostics::Open(VideoDevice*, KdxCodecDecoderBase&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DecodeDiagnostics::Close(VideoDevice*) {}

void DecodeDiagnostics::NoteControlMessage(VideoDevice*, KdxMessageType, VideoResource*) {}

void DecodeDiagnostics::NoteInput(VideoDevice*, const DecodeBufferList&, u32) {}

void DecodeDiagnostics::NoteSubmission(VideoDevice*, const DecodeSubmission&, u32) {}

void DecodeDiagnostics::NoteFeedback(VideoDevice*, const DecodeSubmission&, u32) {}

void DecodeDiagnostics::NotePicture(VideoDevice*, VideoResource*, u32) {}

}  // namespace roz
