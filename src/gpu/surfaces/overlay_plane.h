#pragma once

#include "core/root_object.h"

namespace roz {

class OverlayPlane : public RootObject {};

}  // namespace roz
