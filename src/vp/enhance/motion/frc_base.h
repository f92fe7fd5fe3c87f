#pragma once

#include "core/root_object.h"

namespace roz {

class FrcBase : public RootObject {};

}  // namespace roz
