#pragma once

#include <string>
#include <vector>

#include "platform/types.h"

namespace roz {

// Accesses of all GPUs of the process that go beyond the memory or the picture that they were
// given: a real GPU would read or write what belongs to somebody else. Each says what went beyond
// what.
enum class OverrunArea : u8 { kPictures, kEncoders, kCompute };

// The library doesn't keep to all yet: those of an area count once it is on.
inline constexpr bool kCountsOverrunsOfEncoders = false;
inline constexpr bool kCountsOverrunsOfCompute = false;

void NoteOverrun(OverrunArea, std::string text);
std::vector<std::string> TakeOverruns();

}  // namespace roz
