#include "encode/xep/legacy/legacy_hevc_encoder.h"

#include "core/first_form.h"

namespace roz {

Result LegacyHevcEncoder::AllocateBuffer(VideoDevice*, u32, u32, u32) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result LegacyHevcEncoder::Process(VideoDevice*, LegacyHevcTask* task, LegacyHevcTaskPool& home) {
  ROZ_FIRST_FORM();
  home.Put(task);
  return kResultOk;
}

Result LegacyHevcEncoder::QueryOutput(VideoDevice*, LegacyHevcOutputPiece&) {
  ROZ_FIRST_FORM();
  return kResultBusy;
}

void LegacyHevcEncoder::WaitIdle(VideoDevice*) { ROZ_FIRST_FORM(); }

void LegacyHevcEncoder::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
