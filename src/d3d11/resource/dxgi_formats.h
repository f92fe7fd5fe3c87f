#pragma once

#include "core/resource/resource_format.h"

namespace roz {

// Formats of Direct3D 11 by their published numbers.
enum DxgiFormat : u32 {
  kDxgiNone = 0,
  kDxgiRgba32F = 2,
  kDxgiRgba16F = 10,
  kDxgiRg32Typeless = 15,
  kDxgiRg32F = 16,
  kDxgiRg32U = 17,
  kDxgiRg32I = 18,
  kDxgiRgb10A2 = 24,
  kDxgiRgba8 = 28,
  kDxgiRgba8Srgb = 29,
  kDxgiR32U = 42,
  kDxgiRg8 = 49,
  kDxgiR8 = 61,
  kDxgiBgra8 = 87,
  kDxgiBgrx8 = 88,
  kDxgiRgb10XrA2 = 89,
  kDxgiBgra8Srgb = 91,
  kDxgiAyuv = 100,
  kDxgiNv12 = 103,
  kDxgiP010 = 104,
  kDxgi420Opaque = 106,
  kDxgiYuy2 = 107
};

// Invalid or kDxgiNone: the other side has no such format. Buffers for the decoder go by their
// type, 1 to 9.
ResourceFormat MapDxgiFormatToSurfaceFormat(u32 dxgiFormat, u32 decoderBufferType, bool isBuffer);
u32 MapSurfaceFormatToDxgi(ResourceFormat);
u32 GetDecoderBufferType(ResourceFormat);  // 0: none

}  // namespace roz
