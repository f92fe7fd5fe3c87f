#pragma once

#include "core/resource/resource_format.h"

namespace roz {

// Programs count blue first, as most RGB pictures have it. In these, red and blue are exchanged on
// the way from and to the surface.
constexpr bool HasRedFirst(ResourceFormat format) {
  return format == ResourceFormat::ABGR8888 || format == ResourceFormat::ABGR8888_SRGB ||
         format == ResourceFormat::R16G16B16A16F || IsTenBitRgb(format);
}

}  // namespace roz
