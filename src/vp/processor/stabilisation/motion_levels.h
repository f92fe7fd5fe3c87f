#pragma once

#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {

// What decides in which sizes a picture is searched for motion, and in which blocks.
struct LevelOptions {
  static constexpr u32 kHalfLevels = 6;

  u32 width = 0, height = 0;  // of the full picture

  // Dense: by halves from the full picture down, all of it in blocks of `blockSize`, two sizes
  // searched. Else from a small picture up, in blocks of 32, the three smallest sizes searched.
  bool isDense = false;
  u32 blockSize = 32;
  bool hasHalfBlocks[kHalfLevels] = {};  // blocks of 16 instead of 32; the smallest size first

  u32 coarseBlocks = 1;           // where the sizes end, or begin: in rows of blocks
  i32 top = -1, bottom = -1;      // levels that are searched instead; -1: the standard ones
  u32 mode = 0, firstOption = 1;  // for the search, the latter only in the full picture
  bool hasResults = true;         // else the caller keeps what is found

  bool operator==(const LevelOptions&) const = default;
};

// The sizes of a picture; the full one comes first.
struct LevelTable {
  PyramidLevel levels[StabilizationParams::kLevels];
  u32 last = 0;             // the smallest one
  u32 top = 0, bottom = 0;  // the smallest and the largest that are searched
};

LevelTable MakeLevelTable(const LevelOptions&);

}  // namespace roz
