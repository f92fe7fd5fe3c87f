#pragma once

#include "core/root_object.h"

namespace roz {

class MnrFilterV1 : public RootObject {};

}  // namespace roz
