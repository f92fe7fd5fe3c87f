#include "encode/xep/header/h264_level_limits.h"

namespace roz {
namespace {

// clang-format off
constexpr H264LevelLimits kLevels[] = {
    {10, 99,    396,    64000,     174000},
    {11, 396,   900,    192000,    500000},
    {12, 396,   2376,   384000,    1000000},
    {13, 396,   2376,   768000,    2000000},
    {20, 396,   2376,   2000000,   2000000},
    {21, 792,   4752,   4000000,   4000000},
    {22, 1620,  8100,   4000000,   4000000},
    {30, 1620,  8100,   10000000,  10000000},
    {31, 3600,  18000,  14000000,  14000000},
    {32, 5120,  20480,  20000000,  20000000},
    {40, 8192,  32768,  20000000,  25000000},
    {41, 8192,  32768,  50000000,  62500000},
    {42, 8704,  34816,  50000000,  62500000},
    {50, 22080, 110400, 135000000, 135000000},
    {51, 36864, 184320, 240000000, 240000000},
    {52, 36864, 184320}};
// clang-format on

constexpr H264LevelLimits kNoLevel;

}  // namespace

const H264LevelLimits& GetH264LevelLimits(u32 level) {
  for (const H264LevelLimits& limits : kLevels) {
    if (limits.level == level) return limits;
  }
  return kNoLevel;
}

u32 FindH264Level(u32 frameSize, u32 frameCount) {
  for (const H264LevelLimits& limits : kLevels) {
    if (frameSize <= limits.maxFrameSize && frameCount <= limits.maxBufferSize / frameSize) {
      return limits.level;
    }
  }
  return 51;
}

}  // namespace roz
