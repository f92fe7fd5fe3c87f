#pragma once

#include "core/root_object.h"

namespace roz {

class TemporalDenoiseFilter : public RootObject {};

}  // namespace roz
