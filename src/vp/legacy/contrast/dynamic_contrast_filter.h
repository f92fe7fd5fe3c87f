/*
 * Gives DynamicContrastFilter a type of its own under RootObject, with no added members.
 */
#pragma once

#include "core/root_object.h"

namespace roz {

class DynamicContrastFilter : public RootObject {};

}  // namespace roz
