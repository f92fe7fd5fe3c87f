#pragma once

#include <vector>

#include "capability/description/cap_feature_record.h"

namespace roz {

inline constexpr u32 kDefaultCapClass = 0x0FFFFFFF;  // asks for the file's default records

// Adds the records of a class from "zorvacea.cap" in the system folder to their groups: those for
// this vendor and those for all. False: there is no usable file; without the class it is a success.
bool ReadCapFile(u32 subsystemVendorId, u32 capClass, std::vector<CapFeatureRecord> (&groups)[2]);

}  // namespace roz
