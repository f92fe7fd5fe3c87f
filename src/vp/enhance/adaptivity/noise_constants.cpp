#include "vp/enhance/adaptivity/noise_constants.h"

#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 CountWords(u32 bytes) { return DivideUp(bytes, 4); }

}  // namespace

ConstantWords DescribeContourMap(const ContourMap& map) {
  return {{32, map.width}, {48, map.height}, {80, 4 * map.pitch}, {96, map.options}};
}

ConstantWords DescribeContourBlocks(u32 across, u32 down, u32 pitch) {
  return {{16, across}, {32, down}, {48, 4 * pitch}};
}

ConstantWords DescribeContourOutput(const ContourOutput& output) {
  return {{48, 4 * output.mapPitch}, {80, output.width},   {96, output.height},
          {112, output.strength},    {144, output.pitch},  {160, output.left},
          {176, output.right},       {192, output.top},    {208, output.bottom},
          {224, output.byteOffset},  {240, output.options}};
}

ConstantWords DescribeNoiseSearch(const MnrParameters& parameters, const NoiseMaps& maps,
                                  u32 picturePitch) {
  const u32 words = CountWords(maps.width);
  return {{64, parameters.thresholds[2]}, {80, parameters.thresholds[0]},
          {96, parameters.thresholds[1]}, {112, words},
          {128, 4 * words - maps.width},  {144, maps.height},
          {160, picturePitch / 4},        {176, maps.pitch / 4},
          {192, maps.halfPitch / 4}};
}

ConstantWords DescribeNoiseSpreading(const MnrParameters& parameters, const NoiseMaps& maps) {
  const u32 evenWidth = 4 * CountWords(maps.width);
  return {{32, CountWords(evenWidth / 2)}, {48, DivideUp(maps.height, 2)},
          {64, maps.halfPitch / 4},        {96, maps.halfPitch / 4},
          {112, parameters.spreading[0]},  {128, parameters.spreading[1]},
          {144, parameters.spreading[2]},  {160, parameters.spreading[3]}};
}

ConstantWords DescribeNoiseJoining(const MnrParameters& parameters, const NoiseMaps& maps) {
  return {{48, CountWords(maps.width)}, {64, maps.height},     {80, maps.pitch / 4},
          {96, maps.halfPitch / 4},     {112, maps.pitch / 4}, {128, parameters.thresholds[0]},
          {160, maps.pitch / 4}};
}

ConstantWords DescribeNoiseSmoothing(const NoiseSmoothing& smoothing) {
  return {{16, CountWords(smoothing.fromStart)},
          {48, CountWords(smoothing.mapStart)},
          {96, CountWords(smoothing.toStart)},
          {112, CountWords(smoothing.width)},
          {128, smoothing.height},
          {144, CountWords(smoothing.fromPitch)},
          {160, smoothing.mapPitch / 4},
          {176, CountWords(smoothing.toPitch)},
          {192, smoothing.gain},
          {208, smoothing.window},
          {224, smoothing.mode},
          {240, smoothing.left / 4},
          {256, smoothing.top}};
}

}  // namespace roz
