#pragma once

#include "core/root_object.h"

namespace roz {

class BlockMatchShader : public RootObject {};

}  // namespace roz
