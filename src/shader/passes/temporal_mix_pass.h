#pragma once

#include "core/root_object.h"

namespace roz {

class TemporalMixPass : public RootObject {};

}  // namespace roz
