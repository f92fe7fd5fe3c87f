#pragma once

#include <memory>

#include "core/forward.h"

namespace roz {

// The interface that gives an application contexts of its own on the KEX engine, and passes two
// requests to the kernel driver. Null: no memory.
std::unique_ptr<EncodeInterfaceFactory> CreateKexRecordFactory();

}  // namespace roz
