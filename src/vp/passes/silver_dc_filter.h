#pragma once

#include "core/root_object.h"

namespace roz {

class SilverDcFilter : public RootObject {};

}  // namespace roz
