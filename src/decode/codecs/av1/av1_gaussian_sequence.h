#pragma once

#include "platform/types.h"

namespace roz {

// Normally distributed noise, as the AV1 standard defines it.
extern const i16 kAv1GaussianSequence[2048];

}  // namespace roz
