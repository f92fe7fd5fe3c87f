#pragma once

#include "platform/types.h"

namespace roz {

enum class SurfaceFormat : u32 {  // bytes per element
  None = 0,
  R8 = 1 /*1*/,
  R16 = 5 /*2*/,
  RG8 = 7 /*2*/,
  RGB565 = 8 /*2*/,
  ARGB1555 = 10 /*2*/,
  R32I = 13 /*4*/,
  R32F = 14 /*4*/,
  RGB10A2 = 25 /*4*/,
  RGBA8 = 26 /*4*/,
  RGBA16 = 31 /*8*/,
  RGBA16F = 32 /*8*/,
  RGBA32I = 34 /*16*/,
  RGBA32F = 35 /*16*/,
  TiledLuma = 41 /*1*/,
  TiledChroma = 42 /*2*/,
  RG16 = 48 /*4*/,
  RG32I = 49 /*8*/,
  R16F = 50 /*2*/,
  RG16F = 51 /*4*/
};

}  // namespace roz
