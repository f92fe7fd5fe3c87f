#include "d3d9/decode/decode_extension.h"

#include "core/first_form.h"

namespace roz {

static constexpr HResult kNotYet = HResult(0x80004005);

HResult DecodeExtensionExecute(HostDevice, const D3DDDIARG_DECODEEXTENSIONEXECUTE*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

}  // namespace roz
