#pragma once

#include <cstddef>
#include <vector>

#include "core/forward.h"
#include "platform/types.h"

// Records that the steps of picture stabilisation hand to each other. GPU programs read some.
namespace roz {

struct BlockGeometry {
  u32 index = 0;
  u32 width = 0, height = 0;  // pixels
  u32 blocksAcross = 0, blocksDown = 0, blockCount = 0;
  u32 blockWidth = 0, blockHeight = 0;
};

// A picture at one of its sizes. 0 is the full one.
struct PyramidLevel : BlockGeometry {
  f32 scaleX = 0, scaleY = 0;  // to level 0
  u32 tileWidth = 0, tileHeight = 0, tileWords = 0, tileRows = 0;
  u32 mode = 0;
  u8 coarseFirst = 0, pad[3] = {};
  u32 option = 0;
};
static_assert(sizeof(PyramidLevel) == 68);

// Rounded sizes change the shape of a level a little.
inline f32 GetProportion(const PyramidLevel& from, const PyramidLevel& to) {
  return f32(from.height * to.width) / f32(from.width * to.height);
}

// Where to look for a block in the other picture.
struct BlockCandidate {
  i32 x = 0, y = 0, dx = 0, dy = 0;
  i32 candidateCount = 0, firstCandidate = 0;
};
static_assert(sizeof(BlockCandidate) == 24);

// For all blocks of a level, row by row.
struct CandidateList {
  std::vector<BlockCandidate> entries;
};

// How the last pictures moved and what shall be done about it. One belongs to a video processor.
struct StabilizationParams {
  static constexpr u32 kPictures = 7, kLevels = 10;

  // By picture, the newest one first. A picture whose last element is 0 can't be used.
  f32 transforms[kPictures][4][4] = {};

  u32 spare[5] = {};
  u8 spareBytes[3] = {}, logoRequest = 0;
  f32 zoom = 0;
  i32 centreIndex = 0;                // of the picture that is shown
  f32 topBorder = 0, leftBorder = 0;  // black, in pixels
  u8 hasBorders = 0, pad[3] = {};
  f32 fade = 0;

  // What was measured, by level; null until it was.
  i32 coarsestLevel = 0, finestLevel = 0;
  VideoResource* const* levelResults = nullptr;
  const PyramidLevel* levels = nullptr;

  i32 delayFrames = 0;              // of the shown picture behind the newest one
  u8 isMeasured = 0, pad2[3] = {};  // the newest picture; several may be used at once

  bool AreTransformsUsable() const {
    for (const auto& transform : transforms) {
      if (transform[3][3] == 0) return false;
    }
    return delayFrames != 0;
  }
};
static_assert(sizeof(StabilizationParams) == 520 &&
              offsetof(StabilizationParams, zoom) == 118 * sizeof(u32));

}  // namespace roz
