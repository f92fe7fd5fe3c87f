#include "encode/interface/encode_interface_factory.h"

namespace roz {

EncodeStatus EncodeStatusToResult(Result result) {
  switch (result) {
    case kResultOk:
      return kEncodeOk;
    case kResultBusy:
      return kEncodeNotReady;
    case kResultNotHandled:
      return kEncodeNotSupported;
    default:
      return kEncodeInternalFailure;
  }
}

bool AgreedVersion::Agree(InterfaceVersion newest, InterfaceVersion wanted) {
  requested = wanted;
  if (wanted.minor == 0) {
    level = std::min(wanted.major, newest.major);
    return true;
  }
  if (wanted.major != newest.major || wanted.minor != newest.minor) return false;
  level = newest.major + 1;
  return true;
}

}  // namespace roz
