#pragma once

#include "core/root_object.h"

namespace roz {

class CameraShakeFilter : public RootObject {};

}  // namespace roz
