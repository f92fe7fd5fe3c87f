#pragma once

#include <span>

#include "core/forward.h"
#include "gpu/commands/recycled_buffer_list.h"

namespace roz {

struct PassVertexSource {
  VideoResource* buffer = nullptr;
  u32 elementCount = 0, dwords = 0;
};

using PassPrimitiveList = std::span<const u32>;  // first vertices

void BuildQuad(const FloatRect* texture, const FloatRect& position, IndexedEntry out[4], u32 width,
               u32 height, u32 rotation = 0);

}  // namespace roz
