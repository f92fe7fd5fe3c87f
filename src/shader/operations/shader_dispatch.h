#pragma once

#include <initializer_list>
#include <span>

#include "core/device/job_tags.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

struct BufferBinding {
  SurfaceBase* surface = nullptr;
  u32 valueIndex = 0;  // which of the program's buffers this is
  bool written = false;
  u32 elementBytes = 0, count = 0;
};

// One pre-built operation of the compute kind, with all that it reads and writes. Constants and
// textures take the slots 0, 1, 2, ... in their order, buffers those that the program's record has.
struct ShaderDispatch {
  u32 operation = 0;
  JobTag jobTag = kTagNone;
  std::span<SurfaceBase* const> constants = {};
  std::span<const TextureInput> textures = {};
  std::span<const BufferBinding> buffers = {};
  std::span<const ColorTarget> targets = {};  // pictures that are written; slots 0, 1, ...
  u32 groups[3] = {1, 1, 1}, threads[2] = {1, 1};
  u32 localBytes = 0;  // 0: as much as the program's record says
};

// In a DeviceLock of its own. Fails, and dispatches nothing, where the GPU lacks the operation.
Result RunShaderDispatch(VideoDevice*, const ShaderDispatch&);

// How many elements a buffer has, by the size of a surface.
enum class CountRule : u8 { PitchHeight, WidthHeight, Fixed, PitchHeightAndHalf, Bytes16 };

// Where the thread groups come from. One, Row and Column leave out counts of the caller's;
// Texture0: a group for each 32 bytes by 32 rows.
enum class GroupRule : u8 { Caller, One, Row, Column, Fixed, Texture0 };

// A dispatch as constant data. A place is an index in the list of surfaces that the caller hands
// over; 0xFF: none. The list ends with the two blocks of constants, which no place names.
struct ShaderDispatchRow {
  u16 operation = 0, alternative = 0;
  JobTag jobTag = kTagNone;
  u8 moreConstants = 0xFF;  // a place
  struct Texture {          // read as integers
    u8 place = 0xFF;
    SurfaceFormat format = SurfaceFormat::None;
    u8 addressMode = 2, filter = 0;
  } textures[5] = {};
  struct Buffer {
    u8 place = 0xFF, valueIndex = 0;
    bool written = false;
    u8 elementBytes = 4;
    CountRule count = CountRule::PitchHeight;
    u32 fixedCount = 0;
    SurfaceFormat format = SurfaceFormat::RGBA8;  // in which the surface is measured
    u8 sizePlace = 0xFF;                          // whose size counts; none: its own
  } buffers[10] = {};
  u16 threads[2] = {1, 1};
  GroupRule groups = GroupRule::Caller;
  u16 fixedGroups[3] = {1, 1, 1};  // the third one always counts
};

// Buffers that have as many elements of 1, 4 or 16 bytes as their surface.
constexpr ShaderDispatchRow::Buffer ReadBuffer(u8 place, u8 valueIndex, u8 elementBytes,
                                               CountRule count = CountRule::PitchHeight) {
  const SurfaceFormat format = elementBytes == 1   ? SurfaceFormat::R8
                               : elementBytes == 4 ? SurfaceFormat::R32I
                                                   : SurfaceFormat::RGBA32I;
  return {place, valueIndex, false, elementBytes, count, 0, format};
}

constexpr ShaderDispatchRow::Buffer WrittenBuffer(u8 place, u8 valueIndex, u8 elementBytes,
                                                  CountRule count = CountRule::PitchHeight) {
  ShaderDispatchRow::Buffer buffer = ReadBuffer(place, valueIndex, elementBytes, count);
  buffer.written = true;
  return buffer;
}

// The same with as many elements as another surface has.
constexpr ShaderDispatchRow::Buffer SizedLike(u8 place, ShaderDispatchRow::Buffer buffer) {
  buffer.sizePlace = place;
  return buffer;
}

using SurfaceList = std::initializer_list<SurfaceBase*>;  // lives as long as the call

Result RunShaderDispatch(VideoDevice*, const ShaderDispatchRow&, std::span<SurfaceBase* const>,
                         u32 groupsX, u32 groupsY, bool alternative = false);

}  // namespace roz
