#pragma once

#include "core/root_object.h"

namespace roz {

class ComputePassCache : public RootObject {};

}  // namespace roz
