#pragma once

#include "platform/types.h"

namespace roz {

// How the GPU sees the elements of a plane or buffer. Not to be mixed with ResourceFormat, which
// says what a whole picture is.
enum class SurfaceFormat : u32 {
  None = 0,
  R8 = 1,
  R16 = 5,
  RG8 = 7,
  RGB565 = 8,
  ARGB1555 = 10,
  R32I = 13,
  R32F = 14,
  RGB10A2 = 25,
  RGBA8 = 26,
  RGBA16 = 31,
  RGBA16F = 32,
  RGBA32I = 34,
  RGBA32F = 35,
  TiledLuma = 41,
  TiledChroma = 42,
  RG16 = 48,
  RG32I = 49,
  R16F = 50,
  RG16F = 51
};

// How a program reads the bits of a channel.
enum NumberFormat : u32 {
  kNumberUnorm = 0,
  kNumberSnorm = 1,
  kNumberUscaled = 2,
  kNumberSscaled = 3,
  kNumberUint = 4,
  kNumberSint = 5,
  kNumberSrgb = 6,
  kNumberFloat = 7,
  kNumberNone = 0xFFFFFFFF  // none fits; a colour target then takes what suits its surface
};

// Properties of a format; all are 0 for a format that the GPU does not have.
u32 BytesPerElementOfFormat(SurfaceFormat);
u32 BitsPerChannelOfFormat(SurfaceFormat);
u32 DataFormatOfFormat(SurfaceFormat);   // in image descriptors
u32 ColorFormatOfFormat(SurfaceFormat);  // in colour targets; 0 also: can't be one
bool IsFloatFormat(SurfaceFormat);

// As many elements of another format as hold `count` of this one; 0 when either has no size.
u32 ConvertElementCount(u32 count, SurfaceFormat from, SurfaceFormat to);

// The number format for a class (0 normalised, 1 integer, 2 scaled) and a sign (0 unsigned,
// 1 signed, 2 a third variant), or kNumberNone.
u32 SelectNumberFormat(SurfaceFormat, u32 numericClass, u32 sign);

// How a pixel program has to put out its colour for a target of this format.
u32 SelectExportFormat(SurfaceFormat, u32 numberFormat, u32 swap);

// What programs read in place of a channel, whose numbers are 0 to 3.
inline constexpr u8 kChannelZero = 4, kChannelOne = 5;

// Codes that descriptors carry.
u32 HardwareSwizzleCode(u32 channel);  // 0 to 3 x to w, or one of these
u32 HardwareNumberFormat(u32 numberFormat);
u32 ImageFormatCodeGenB(SurfaceFormat, u32 numberFormat);  // both in one code, from family 143 on

}  // namespace roz
