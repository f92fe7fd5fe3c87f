#pragma once

#include "core/root_object.h"

namespace roz {

class MotionStatisticsFilter : public RootObject {};

}  // namespace roz
