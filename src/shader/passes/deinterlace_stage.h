#pragma once

#include "core/root_object.h"

namespace roz {

class DeinterlaceStage : public RootObject {};

}  // namespace roz
