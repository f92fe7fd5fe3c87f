#pragma once

#include "core/root_object.h"

namespace roz {

class CadenceDetectionFilter : public RootObject {};

}  // namespace roz
