#include "d3d9/decode/decode_buffer_view.h"

#include "core/first_form.h"
#include "core/resource/resource_format.h"

namespace roz {

ResourceFormat DecodeBufferView::GetFormat() const {
  ROZ_FIRST_FORM();
  return {};
}

const u8* DecodeBufferView::GetData() const {
  ROZ_FIRST_FORM();
  return {};
}

void DecodeBufferView::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
