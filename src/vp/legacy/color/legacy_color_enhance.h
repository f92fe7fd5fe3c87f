#pragma once

#include "core/root_object.h"

namespace roz {

class LegacyColorEnhance : public RootObject {};

}  // namespace roz
