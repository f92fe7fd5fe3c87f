#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace roz {

// Accesses of all GPUs of the process that go beyond the memory or the picture that they were
// given: a real GPU would read or write what belongs to somebody else. Each says what went beyond
// what.
enum class OverrunArea : u8 { kMain, kEncoders };

// Those of encoders count once the library keeps to all of them.
inline constexpr bool kCountsOverrunsOfEncoders = true;

void NoteOverrun(OverrunArea, std::string text);
std::vector<std::string> TakeOverruns();

}  // namespace roz
