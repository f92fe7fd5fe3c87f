#pragma once

#include "core/root_object.h"

namespace roz {

class WarpFusePass : public RootObject {};

}  // namespace roz
