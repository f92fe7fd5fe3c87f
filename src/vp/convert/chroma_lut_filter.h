#pragma once

#include "core/root_object.h"

namespace roz {

class ChromaLutFilter : public RootObject {};

}  // namespace roz
