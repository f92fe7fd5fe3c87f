#pragma once

#include "platform/types.h"

namespace roz {

// Further requests that an application hangs onto a command: records of any size behind a header,
// each with an id.
enum KexExtension : u32 { kKexOutputCopy = 1, kKexDisplayWords = 2, kKexPerformanceSwitch = 3 };

// What the first record with this id holds, if it has room for so many bytes; else null.
u32* FindExtension(KexExtension id, u32 chainAddress, u32 bytes);

}  // namespace roz
