#pragma once

#include "platform/types.h"

namespace roz {

// Where the capability manager's text trace goes; the values can be combined.
enum DebugPrintOutput : u32 {
  kDebugPrintNowhere = 0,
  kDebugPrintToDebugger = 1,
  kDebugPrintToFile = 2,  // one file per thread in the temporary folder
};

// For the whole process. Nothing is printed until a core asks for it.
void SetDebugPrintOutputs(u32 outputs);

// Prints one line of the trace; the text brings its own line end.
[[gnu::format(printf, 1, 2)]] void AFSDebugPrint(const char* format, ...);

}  // namespace roz
