#include "vp/legacy/k100_video_process.h"

#include "core/first_form.h"
#include "core/resource/video_resource.h"
#include "core/root_object.h"
#include "vp/video_processor_caps.h"

namespace roz {

Result K100VideoProcess::Create(VideoDevice*, const PlaneResourceDescBase&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void K100VideoProcess::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

Result K100VideoProcess::SetRenderTarget(VideoResource*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result K100VideoProcess::Blt(VideoDevice*, StreamDesc&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 K100VideoProcess::GetCreationWord() const {
  ROZ_FIRST_FORM();
  return {};
}

VideoProcessorCaps* K100VideoProcess::GetProcessorCaps(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

VideoResource* K100VideoProcess::GetRenderTarget() const {
  ROZ_FIRST_FORM();
  return {};
}

u32* K100VideoProcess::GetRegistration() {
  ROZ_FIRST_FORM();
  return {};
}

void K100VideoProcess::SetFrameRateSuspended(bool on) { ROZ_FIRST_FORM(); }

}  // namespace roz
