#pragma once

#include "core/root_object.h"

namespace roz {

class CapEvalContext : public RootObject {};

}  // namespace roz
