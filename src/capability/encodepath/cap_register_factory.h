#pragma once

#include <memory>

#include "core/forward.h"

namespace roz {

// The interface through which applications give jobs to the decoder block by register writes.
// Null: no memory.
std::unique_ptr<EncodeInterfaceFactory> CreateCapRegisterFactory();

}  // namespace roz
