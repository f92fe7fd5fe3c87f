#include "decode/diagnostics/decode_diagnostics.h"

#include "core/first_form.h"

namespace roz {

Result DecodeDiagnostics::Open(VideoDevice*, KdxCodecDecoderBase&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DecodeDiagnostics::Close(VideoDevice*) { ROZ_FIRST_FORM(); }

void DecodeDiagnostics::NoteControlMessage(VideoDevice*, KdxMessageType, VideoResource*) {
  ROZ_FIRST_FORM();
}

void DecodeDiagnostics::NoteInput(VideoDevice*, const DecodeBufferList&, u32) { ROZ_FIRST_FORM(); }

void DecodeDiagnostics::NoteSubmission(VideoDevice*, const DecodeSubmission&, u32) {
  ROZ_FIRST_FORM();
}

void DecodeDiagnostics::NoteFeedback(VideoDevice*, const DecodeSubmission&, u32) {
  ROZ_FIRST_FORM();
}

void DecodeDiagnostics::NotePicture(VideoDevice*, VideoResource*, u32) { ROZ_FIRST_FORM(); }

}  // namespace roz
