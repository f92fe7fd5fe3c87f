#include "d3d9/decode/decode_frame.h"

#include "core/first_form.h"

namespace roz {

static constexpr HResult kNotYet = HResult(0x80004005);

HResult SetDecodeRenderTarget(HostDevice, const D3DDDIARG_SETDECODERENDERTARGET*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult DecodeBeginFrame(HostDevice, const D3DDDIARG_DECODEFRAME*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult DecodeEndFrame(HostDevice, const D3DDDIARG_DECODEFRAME*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult DecodeExecute(HostDevice, const D3DDDIARG_DECODEEXECUTE*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

}  // namespace roz
