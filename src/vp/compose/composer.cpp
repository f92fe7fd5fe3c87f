#include "vp/compose/composer.h"

#include <cstdlib>

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

PcomComposer::PcomComposer(ComposeVariant) { ROZ_FIRST_FORM(); }

Result PcomComposer::GetCaps(VideoDevice*, const PcomCapsQuery*, PcomCapsBlock* out) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::Open(VideoDevice*, const PcomOpenRequest*, PcomOpenAnswer*, u32 display) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void PcomComposer::Close(VideoDevice*) { ROZ_FIRST_FORM(); }

Result PcomComposer::SetOutput(VideoDevice*, const PcomOutputRequest*, VideoResource* target) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::SetStreams(VideoDevice*, const PcomStreamSet*, VideoResource* const* surfaces,
                                u32 view) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::Render(VideoDevice*, const PcomRenderRequest*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::Present(VideoDevice*, PcomPresentAnswer*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::Flush(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::VideoProcessorBlt(VideoDevice*, const VpBltRequest*, bool compose) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result PcomComposer::ComposeFrame(VideoDevice*, VideoResource* output, const FloatRect&,
                                  PcomBltRequestList*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

PcomBltRequestList& PcomComposer::GetRequestList(u32 view) {
  ROZ_FIRST_FORM();
  std::abort();
}

bool PcomComposer::FrameRateChanged() {
  ROZ_FIRST_FORM();
  return {};
}

f32 PcomComposer::GetMainFrameRate() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 PcomComposer::GetOpenFlags() const {
  ROZ_FIRST_FORM();
  return {};
}

void PcomComposer::SetOutputFormat(u32 format) { ROZ_FIRST_FORM(); }

}  // namespace roz
