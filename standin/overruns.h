#pragma once

#include <string>
#include <vector>

namespace roz {

// Accesses of all GPUs of the process that go beyond the memory or the picture that they were
// given: a real GPU would read or write what belongs to somebody else. Each says what went beyond
// what.
void NoteOverrun(std::string text);
std::vector<std::string> TakeOverruns();

}  // namespace roz
