#pragma once

#include "core/root_object.h"

namespace roz {

class HaContainer : public RootObject {};

}  // namespace roz
