#pragma once

#include "core/root_object.h"

namespace roz {

class DetailEnhancePass : public RootObject {};

}  // namespace roz
