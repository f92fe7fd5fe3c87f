#include "d3d9/decode/dx9_decode_handle.h"

#include "core/first_form.h"

namespace roz {

static constexpr HResult kNotYet = HResult(0x80004005);

HResult CreateDecodeDevice(HostDevice, D3DDDIARG_CREATEDECODEDEVICE*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult DestroyDecodeDevice(HostDevice, void* decoder) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

}  // namespace roz
