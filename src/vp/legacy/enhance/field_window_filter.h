#pragma once

#include "core/root_object.h"

namespace roz {

class FieldWindowFilter : public RootObject {};

}  // namespace roz
