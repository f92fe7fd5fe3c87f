#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

struct BufferBinding {
  SurfaceBase* surface = nullptr;
  u32 valueIndex = 0;
  bool written = false;
  u32 elementBytes = 0, count = 0;
};

struct ShaderDispatch {
  u32 operation = 0;
  i32 usageBit = -1;
  std::span<SurfaceBase* const> constants = {};
  std::span<const TextureInput> textures = {};
  std::span<const BufferBinding> buffers = {};
  u32 groups[3] = {1, 1, 1}, threads[2] = {1, 1}, localBytes = 0;
};

Result RunShaderDispatch(VideoDevice*, const ShaderDispatch&);

enum class CountRule : u8 { PitchHeight, WidthHeight, Fixed, PitchHeightAndHalf, Bytes16 };

enum class GroupRule : u8 { Caller, One, Row, Column, Fixed, Texture0 };

struct ShaderDispatchRow {  // constexpr beside its caller; place: index in the caller's surfaces,
                            // 0xFF none
  u16 operation = 0, alternative = 0;
  i8 usageBit = -1;
  u8 constants[3] = {0, 1, 0xFF};
  struct Texture {
    u8 place = 0xFF;
    SurfaceFormat format = SurfaceFormat::None;
    u8 addressMode = 2, filter = 0;
  } textures[4] = {};
  struct Buffer {
    u8 place = 0xFF, valueIndex = 0;
    bool written = false;
    u8 elementBytes = 4;
    CountRule count = CountRule::PitchHeight;
    u32 fixedCount = 0;
    SurfaceFormat format = SurfaceFormat::RGBA8;
    u8 sizePlace = 0xFF;
  } buffers[10] = {};
  u16 threads[2] = {1, 1};
  GroupRule groups = GroupRule::Caller;
  u16 fixedGroups[3] = {1, 1, 1};
};

Result RunShaderDispatch(VideoDevice*, const ShaderDispatchRow&, std::span<SurfaceBase* const>,
                         u32 groupsX, u32 groupsY, bool alternative = false);

}  // namespace roz
