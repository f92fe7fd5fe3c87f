#pragma once

#include "core/root_object.h"

namespace roz {

class DetailEnhanceV2 : public RootObject {};

}  // namespace roz
