#pragma once

#include "core/root_object.h"

namespace roz {

class GpuAddressHeap : public RootObject {};

}  // namespace roz
