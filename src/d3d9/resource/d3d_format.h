#pragma once

#include "core/resource/resource_format.h"

namespace roz {

// Formats of Direct3D 9: numbers, or four characters.
enum D3dFormat : u32 {
  kD3dR8G8B8 = 20,
  kD3dA8R8G8B8 = 21,
  kD3dX8R8G8B8 = 22,
  kD3dR5G6B5 = 23,
  kD3dX1R5G5B5 = 24,
  kD3dA1R5G5B5 = 25,
  kD3dA8B8G8R8 = 32,
  kD3dX8B8G8R8 = 33
};

// 0 or Invalid: the other side has no such format.
ResourceFormat SurfaceFormatFromD3d(u32 format);
u32 D3dFormatFromSurfaceFormat(ResourceFormat format);

// What the host is asked for when the library wants a surface for itself.
u32 GetAllocationFormat(ResourceFormat format);

}  // namespace roz
