#pragma once

#include "core/forward.h"

namespace roz {

// Which changes of colours are wanted: granted to the user, unless a tuning tool decides.
struct ColorSwitches {
  explicit ColorSwitches(const VideoDevice&);

  bool HasAny() const { return vibrance || stretch || fleshTone || blueStretch; }

  bool vibrance = false, stretch = false, fleshTone = false, blueStretch = false;
};

}  // namespace roz
