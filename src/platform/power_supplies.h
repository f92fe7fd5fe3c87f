#pragma once

#include <string>

#include "platform/os.h"

namespace roz::os {

// What the kernel says of its power supplies, a folder each. Without any, all comes from the mains.
PowerStatus ReadPowerSupplies(const std::string& folder);

}  // namespace roz::os
