#include "vp/processor/stabilisation/motion_levels.h"

#include <algorithm>

#include "core/float_rect.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kLevels = StabilizationParams::kLevels;
constexpr u32 kBlockSize = 32;

void SetBlocks(PyramidLevel* level, u32 size, u32 across, u32 down) {
  level->blockWidth = level->blockHeight = size;
  level->tileWidth = level->tileHeight = level->tileRows = size;
  level->tileWords = size / 4;
  level->blocksAcross = across;
  level->blocksDown = down;
  level->blockCount = across * down;
}

// Blocks stand half a block from the edges.
u32 CountInnerBlocks(u32 length, u32 size) {
  return length >= 2 * size ? (length - size) / size : 1;
}

void SetRange(const LevelOptions& options, u32 standardTop, u32 standardBottom, LevelTable* table) {
  const auto choose = [](i32 wanted, u32 standard, u32 most) {
    return std::min(wanted >= 0 ? u32(wanted) : standard, most);
  };
  table->top = choose(options.top, standardTop, table->last);
  table->bottom = choose(options.bottom, standardBottom, table->top);
}

// Doubles a small picture until the full one is near.
LevelTable MakeBlockLevels(const LevelOptions& options) {
  constexpr f32 kNear = 2.7f;
  const f32 fullWidth = f32(options.width), fullHeight = f32(options.height);
  PyramidLevel rising[kLevels];
  LevelTable table;
  u32 height = std::min((options.coarseBlocks + 1) * kBlockSize, options.height);
  u32 width = TruncateTo<u32>(f32(height) * fullWidth / fullHeight);
  for (;; ++table.last) {
    PyramidLevel& level = rising[table.last];
    width = std::max(width, 1u);
    level.width = width;
    level.height = height;
    const bool hasHalves =
        table.last < LevelOptions::kHalfLevels && options.hasHalfBlocks[table.last];
    const u32 size = hasHalves ? kBlockSize / 2 : kBlockSize;
    SetBlocks(&level, size, CountInnerBlocks(width, size), CountInnerBlocks(height, size));
    level.coarseFirst = 1;

    const bool isFull = width == options.width && height == options.height;
    if (isFull || table.last + 1 == kLevels) break;
    const f32 ratioX = fullWidth / f32(width), ratioY = fullHeight / f32(height);
    if (ratioX <= kNear || ratioY <= kNear) {
      level.scaleX = ratioX;
      level.scaleY = ratioY;
      width = options.width;
      height = options.height;
    } else {
      level.scaleX = level.scaleY = 2;
      width *= 2;
      height *= 2;
    }
  }
  std::reverse_copy(rising, rising + table.last + 1, table.levels);
  table.levels[0].scaleX = table.levels[0].scaleY = 1;
  for (u32 i = 1; i <= table.last; ++i) {
    table.levels[i].scaleX *= table.levels[i - 1].scaleX;
    table.levels[i].scaleY *= table.levels[i - 1].scaleY;
  }
  SetRange(options, table.last, table.last >= 2 ? table.last - 2 : 0, &table);
  // The first search also covers the edges.
  PyramidLevel& top = table.levels[table.top];
  top.blockCount = (top.blocksAcross + 1) * (top.blocksDown + 1);
  return table;
}

LevelTable MakeDenseLevels(const LevelOptions& options) {
  const u32 size = options.blockSize;
  const u32 fewestRows = 2 * std::max(options.coarseBlocks, 1u);
  u32 width = options.width, height = options.height;
  LevelTable table;
  for (;; ++table.last) {
    PyramidLevel& level = table.levels[table.last];
    level.width = width;
    level.height = height;
    SetBlocks(&level, size, DivideUp(width, size), DivideUp(height, size));
    level.scaleX = f32(options.width) / f32(width);
    level.scaleY = f32(options.height) / f32(height);
    if (level.blocksDown <= fewestRows || table.last + 1 == kLevels) break;
    width = std::max(width / 2, 1u);
    height = std::max(height / 2, 1u);
  }
  SetRange(options, 1, 0, &table);
  return table;
}

}  // namespace

LevelTable MakeLevelTable(const LevelOptions& options) {
  LevelTable table = options.isDense ? MakeDenseLevels(options) : MakeBlockLevels(options);
  for (u32 i = 0; i <= table.last; ++i) {
    table.levels[i].index = i;
    table.levels[i].mode = options.mode;
    table.levels[i].option = i == 0 ? options.firstOption : 1;
  }
  return table;
}

}  // namespace roz
