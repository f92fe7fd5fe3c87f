#pragma once

#include <memory>

#include "encode/interface/encode_interface_factory.h"

namespace roz {

// The interface that an application asks for by number. Null: the front end has no such interface,
// or there is no memory.
std::unique_ptr<EncodeInterfaceFactory> CreateEncodeInterfaceFactory(u32 typeCode,
                                                                     bool isDirect3D11);

}  // namespace roz
