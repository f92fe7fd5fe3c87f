#pragma once

#include <algorithm>

#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "platform/rounding.h"
#include "shader/operations/shader_pass.h"

namespace roz {

// Where colours are measured and changed. The programs work on blocks of four pixels by two rows.
struct ColorArea {
  ColorArea(const VideoResource& picture, const FloatRect& rect)
      : width(picture.width),
        height(picture.height),
        left(TruncateTo<u32>(rect.left)),
        top(TruncateTo<u32>(rect.top)),
        columns(TruncateTo<u32>(rect.right - rect.left)),
        rows(TruncateTo<u32>(rect.bottom - rect.top)) {}

  u32 CountBlocksAcross() const { return DivideUp(width, 4); }
  u32 CountBlocksDown() const { return DivideUp(height, 2); }

  // Four registers for the sizes of both planes, and four for the first and the last block, from
  // these offsets on.
  ConstantWords& AddTo(ConstantWords& constants, u32 sizes, u32 edges) const {
    return constants.AddSize(sizes, width / 4, height / 2)
        .AddSize(sizes + 32, width / 4, height)
        .Add(edges, DivideUp(left, 4))
        .Add(edges + 16, (std::max(left + columns, 1u) - 1) / 4)
        .Add(edges + 32, DivideUp(top, 2))
        .Add(edges + 48, (std::max(top + rows, 1u) - 1) / 2);
  }

  u32 width, height;  // of the picture
  u32 left, top, columns, rows;
};

}  // namespace roz
