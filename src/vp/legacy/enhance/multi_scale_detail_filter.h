#pragma once

#include "core/root_object.h"

namespace roz {

class MultiScaleDetailFilter : public RootObject {};

}  // namespace roz
