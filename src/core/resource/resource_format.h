#pragma once

#include "platform/types.h"

namespace roz {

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
  MacroBlockData,
  ResidualDifferenceData = 10,
  DeblockingData,
  PictureParamsData,
  InverseQuantizationData,
  SliceControlData,
  BitStreamData = 15,
  MotionVectorBuffer,
  FilmGrainBuffer,
  NV12Tiled = 18,
  NV12Stacked = 19,
  NV12 = 20,
  YV12 = 21,
  YUY2 = 22,
  UYVY = 23,
  AYUV8888 = 24,
  EAPI,
  M2IA,
  AYUV2101010,
  P010 = 28,
  ARGB8888_SRGB,
  ABGR8888 = 30,
  ABGR8888_SRGB,
  RGB2101010_XR_BIAS = 32,
  R16G16B16A16F = 33,
  R32G32,
  R32 = 35
};

}  // namespace roz
