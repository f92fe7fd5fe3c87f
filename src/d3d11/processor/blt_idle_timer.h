#pragma once

#include "core/forward.h"

namespace roz {

class Dx11VideoDevice;

// Notes the time of a Blt. When no other follows for a while, the clocks go down.
void NoteBlt(Dx11VideoDevice&);

// What the timer runs.
void CheckBltIdle(Dx11VideoDevice&);

}  // namespace roz
