#pragma once

#include "platform/types.h"

namespace roz {

// What a resource holds. The formats of its planes are SurfaceFormat's.
enum class ResourceFormat : u32 {
  Invalid = 0,
  XRGB8888 = 1,
  ARGB8888 = 2,
  RGB565 = 3,
  ARGB1555 = 4,
  RGB2101010 = 5,
  X8 = 6,
  XX88 = 7,
  X32B32G32R32F = 8,

  // Buffers for the decoder.
  MacroBlockData = 9,
  ResidualDifferenceData = 10,
  DeblockingData = 11,
  PictureParamsData = 12,
  InverseQuantizationData = 13,
  SliceControlData = 14,
  BitStreamData = 15,
  MotionVectorBuffer = 16,
  FilmGrainBuffer = 17,

  NV12Tiled = 18,    // NV12 as the decoder writes it: no field views
  NV12Stacked = 19,  // the top field before the bottom field: no frame view
  NV12 = 20,
  YV12 = 21,
  YUY2 = 22,
  UYVY = 23,
  AYUV8888 = 24,
  EAPI = 25,
  M2IA = 26,
  AYUV2101010 = 27,
  P010 = 28,

  ARGB8888_SRGB = 29,
  ABGR8888 = 30,
  ABGR8888_SRGB = 31,
  RGB2101010_XR_BIAS = 32,
  R16G16B16A16F = 33,
  R32G32 = 34,
  R32 = 35
};

// Ten bits of red, green and blue, whatever range they stand for.
constexpr bool IsTenBitRgb(ResourceFormat format) {
  return format == ResourceFormat::RGB2101010 || format == ResourceFormat::RGB2101010_XR_BIAS;
}

// Names for reports; an unknown format or mode has the name of number 0.
struct SurfaceFormatNameTable {
  static const char* Lookup(ResourceFormat format);
};

struct SwizzleModeNameTable {
  static const char* Lookup(u32 swizzleMode);
};

}  // namespace roz
