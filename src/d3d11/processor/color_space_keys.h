#pragma once

#include "core/forward.h"
#include "core/video/color_space.h"

namespace roz {

// Which of the two ways the host has described a colour space.
enum class ColorSpaceKind { None, Bits, Dxgi };

struct ColorSpace11 {
  ColorSpaceKind kind = ColorSpaceKind::None;
  u32 value = 0;
};

// The colours that the host has named for a surface.
ColorSpace DescribeColors(const ColorSpace11&, const VideoResource&);

bool IsSt2084(const ColorSpace11&);

// The DXGI space of RGB pictures in the same colours.
u32 GetRgbSpace(u32 dxgiSpace);

// Where the described pictures have their chroma samples.
void SetChromaSiting(VideoResource* orNull, const ColorSpace11&);

}  // namespace roz
