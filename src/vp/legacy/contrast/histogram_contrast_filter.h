#pragma once

#include "core/root_object.h"

namespace roz {

class HistogramContrastFilter : public RootObject {};

}  // namespace roz
