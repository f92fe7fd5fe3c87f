#pragma once

#include "core/root_object.h"

namespace roz {

class VideoProcessorCaps : public RootObject {};

}  // namespace roz
