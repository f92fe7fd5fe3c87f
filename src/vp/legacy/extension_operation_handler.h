#pragma once

#include "core/root_object.h"

namespace roz {

class ExtensionOperationHandler : public RootObject {};

}  // namespace roz
