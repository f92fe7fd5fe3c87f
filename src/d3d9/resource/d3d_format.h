#pragma once

#include "core/resource/resource_format.h"

namespace roz {

// Formats of Direct3D 9: numbers, or four characters.
enum D3dFormat : u32 { kD3dX8R8G8B8 = 22 };

constexpr u32 MakeFourCc(const char (&text)[5]) {
  return u32(u8(text[0])) | u32(u8(text[1])) << 8 | u32(u8(text[2])) << 16 | u32(u8(text[3])) << 24;
}

// 0 or Invalid: the other side has no such format.
ResourceFormat SurfaceFormatFromD3d(u32 format);
u32 D3dFormatFromSurfaceFormat(ResourceFormat format);

// What the host is asked for when the library wants a surface for itself.
u32 GetAllocationFormat(ResourceFormat format);

}  // namespace roz
