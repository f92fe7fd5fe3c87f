#pragma once

#include "platform/types.h"

namespace roz {

// What a GPU program is told of the surfaces and buffers that it reads and writes. Addresses of
// images count 256 bytes. Sizes are given by the last element: one less than their count.

inline constexpr u32 kTwoDimensional = 9;

struct ImageDescriptor {  // up to family 142
  u32 address = 0;

  u32 addressHigh : 8 = 0;
  u32 pad1a : 12 = 0;
  u32 dataFormat : 6 = 0;
  u32 numberFormat : 4 = 0;
  u32 pad1b : 2 = 0;

  u32 lastColumn : 14 = 0;
  u32 lastRow : 14 = 0;
  u32 pad2 : 4 = 0;

  u32 channelX : 3 = 0;
  u32 channelY : 3 = 0;
  u32 channelZ : 3 = 0;
  u32 channelW : 3 = 0;
  u32 pad3a : 8 = 0;
  u32 tiling : 5 = 0;
  u32 pad3b : 3 = 0;
  u32 type : 4 = kTwoDimensional;

  u32 pad4a : 13 = 0;
  u32 lastOfPitch : 16 = 0;  // 14 bits before family 141
  u32 pad4b : 3 = 0;

  u32 pad5[3] = {};
};
static_assert(sizeof(ImageDescriptor) == 32);

struct ImageDescriptor143 {
  u32 address = 0;

  u32 addressHigh : 8 = 0;
  u32 pad1a : 12 = 0;
  u32 format : 9 = 0;  // of data and numbers
  u32 pad1b : 1 = 0;
  u32 lastColumnLow : 2 = 0;

  u32 lastColumnHigh : 14 = 0;
  u32 lastRow : 16 = 0;
  u32 pad2 : 1 = 0;
  u32 alwaysOn : 1 = 1;

  u32 channelX : 3 = 0;
  u32 channelY : 3 = 0;
  u32 channelZ : 3 = 0;
  u32 channelW : 3 = 0;
  u32 pad3a : 8 = 0;
  u32 tiling : 5 = 0;
  u32 pad3b : 3 = 0;
  u32 type : 4 = kTwoDimensional;

  u32 pad4[4] = {};
};
static_assert(sizeof(ImageDescriptor143) == 32);

struct BufferDescriptor {
  u32 address = 0;

  u32 addressHigh : 16 = 0;
  u32 stride : 14 = 0;  // bytes
  u32 pad1 : 1 = 0;
  u32 isSwizzled : 1 = 0;  // each thread has its own part

  u32 records = 0;
  u32 format = 0;
  u32 pad4[4] = {};  // in lists that also take images
};
static_assert(sizeof(BufferDescriptor) == 32);

}  // namespace roz
