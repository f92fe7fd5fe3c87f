#pragma once

#include "platform/types.h"

namespace roz {

// Results by which hosts learn what became of a call.
inline constexpr HResult kHrOk = 0;
inline constexpr HResult kHrNotImplemented = HResult(0x80004001);
inline constexpr HResult kHrFail = HResult(0x80004005);
inline constexpr HResult kHrUnexpected = HResult(0x8000FFFF);
inline constexpr HResult kHrOutOfMemory = HResult(0x8007000E);
inline constexpr HResult kHrInvalidArgument = HResult(0x80070057);
inline constexpr HResult kHrNotAvailable = HResult(0x8876086A);
inline constexpr HResult kHrInvalidCall = HResult(0x8876086C);
inline constexpr HResult kHrDriverInvalidCall = HResult(0x8876086D);

}  // namespace roz
