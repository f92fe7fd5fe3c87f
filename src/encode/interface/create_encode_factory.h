#pragma once

#include <memory>

#include "encode/interface/encode_interface_factory.h"

namespace roz {

// Null: there is no such interface.
std::unique_ptr<EncodeInterfaceFactory> CreateEncodeInterfaceFactory(u32 typeCode,
                                                                     bool isDirect3D11);

}  // namespace roz
