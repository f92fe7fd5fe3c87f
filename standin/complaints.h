#pragma once

#include <string>
#include <vector>

namespace roz {

// What no host or GPU could go on with: a real one would hang, refuse the work, or read and write
// what belongs to somebody else. There is one list for all of the process, with each text once; the
// test that caused them fails.
void Complain(std::string text);
std::vector<std::string> TakeComplaints();

}  // namespace roz
