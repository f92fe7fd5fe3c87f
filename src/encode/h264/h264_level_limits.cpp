#include "encode/h264/h264_level_limits.h"

namespace roz {
namespace {

// clang-format off
constexpr H264LevelLimits kLevels[] = {
    {10, 99, 396},       {11, 396, 900},      {12, 396, 2376},     {13, 396, 2376},
    {20, 396, 2376},     {21, 792, 4752},     {22, 1620, 8100},    {30, 1620, 8100},
    {31, 3600, 18000},   {32, 5120, 20480},   {40, 8192, 32768},   {41, 8192, 32768},
    {42, 8704, 34816},   {50, 22080, 110400}, {51, 36864, 184320}, {52, 36864, 184320}};
// clang-format on

constexpr H264LevelLimits kNoLevel;

}  // namespace

const H264LevelLimits& GetH264LevelLimits(u32 level) {
  for (const H264LevelLimits& limits : kLevels) {
    if (limits.level == level) return limits;
  }
  return kNoLevel;
}

}  // namespace roz
