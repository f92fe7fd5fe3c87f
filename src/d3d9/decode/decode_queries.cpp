#include "d3d9/decode/decode_queries.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result DecodeCapsQuery::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 DecodeCapsQuery::GetCapsWord(VideoDevice*, u32 index) const {
  ROZ_FIRST_FORM();
  return {};
}

Result QueryDecodeCapsInfo(VideoDevice*, DecodeCapsInfo* out) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool IsHevcDecodeGuidEnabled(const DeviceShell&, const Guid&) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
