#pragma once

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

// Clocks that an engine gets when its first context opens, on both front ends.
namespace roz {

// For the older encoder, whose clocks some revisions don't raise by themselves.
Result RaiseEncoderClocks(VideoDevice&, EngineKind);

// For all other engines, on GPUs where each may ask.
Result RequestEngineClocks(VideoDevice&, EngineKind);

}  // namespace roz
