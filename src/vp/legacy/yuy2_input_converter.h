#pragma once

#include "core/root_object.h"

namespace roz {

class Yuy2InputConverter : public RootObject {};

}  // namespace roz
