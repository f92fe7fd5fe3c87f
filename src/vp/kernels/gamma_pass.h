/*
 * Gives GammaPass a type of its own under RootObject, with no added members.
 */
#pragma once

#include "core/root_object.h"

namespace roz {

class GammaPass : public RootObject {};

}  // namespace roz
