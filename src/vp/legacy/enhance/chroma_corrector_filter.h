#pragma once

#include "core/root_object.h"

namespace roz {

class ChromaCorrectorFilter : public RootObject {};

}  // namespace roz
