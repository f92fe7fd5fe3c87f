#include "core/first_form.h"
#include "vp/compose/composer.h"

namespace roz {

u32 PcomComposer::GetCaps(VideoDevice*, const PcomCapsQuery*, PcomCapsBlock* out) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

u32 PcomComposer::Open(VideoDevice*, const PcomOpenRequest*, PcomOpenAnswer*, u32 display) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

u32 PcomComposer::SetOutput(VideoDevice*, const PcomOutputRequest*, VideoResource* target) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

u32 PcomComposer::Render(VideoDevice*, const PcomRenderRequest*) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

u32 PcomComposer::Present(VideoDevice*, PcomPresentAnswer*) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

u32 PcomComposer::Flush(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

void PcomComposer::Close(VideoDevice* device) {
  ROZ_FIRST_FORM();
  if (renderer_ != nullptr) renderer_->Release(device);
  isPlanned_ = false;
  for (PcomBltRequestList& requests : requests_) requests.Clear();
}

}  // namespace roz
