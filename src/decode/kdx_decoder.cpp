#include "decode/kdx_decoder.h"

#include "core/first_form.h"

namespace roz {

u32 KdxDecoder::GetFrameNumber() const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
