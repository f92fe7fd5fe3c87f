#pragma once

#include "core/root_object.h"

namespace roz {

class OverlayBlendPass : public RootObject {};

}  // namespace roz
