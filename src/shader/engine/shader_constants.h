#pragma once

#include <span>

#include "core/forward.h"
#include "gpu/commands/recycled_buffer_list.h"

namespace roz {

// Vertices that a pass brings itself, and the first one of each triangle.
struct PassVertexSource {
  VideoResource* buffer = nullptr;
  u32 elementCount = 0, dwords = 0;  // `dwords` for each element
};
using PassPrimitiveList = std::span<const u32>;

// Corners of a rectangle as constants 0 to 3 of a vertex program: {x, y, u, v}, clockwise from the
// top left. The texture turns by `rotation` degrees, its rectangle is in texels of a surface of the
// given size. Without a texture, or with a rotation that is no right angle, u and v stay as they
// are.
void BuildQuad(const FloatRect* texture, const FloatRect& position, IndexedEntry out[4], u32 width,
               u32 height, u32 rotation = 0);

}  // namespace roz
