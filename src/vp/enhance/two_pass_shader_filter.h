#pragma once

#include "core/root_object.h"

namespace roz {

class TwoPassShaderFilter : public RootObject {};

}  // namespace roz
