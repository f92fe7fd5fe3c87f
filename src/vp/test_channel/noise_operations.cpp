#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "core/resource/resource_create_desc.h"
#include "core/resource/write_buffer.h"
#include "shader/operations/blend_draws.h"
#include "shader/operations/picture_draws.h"
#include "shader/operations/plane_shaders.h"
#include "shader/operations/surface_draws.h"
#include "vp/enhance/adaptivity/noise_constants.h"
#include "vp/test_channel/filter_pass.h"

// Detail, and what coding leaves in a picture: artefacts, blocks and noise.
namespace roz {
namespace {

using enum SurfaceFormat;

// --- Detail and artefacts

Result Sharpen(const OperationCall& c) {
  const auto sharpen = c.operation == 52 ? SharpenPlane : SharpenByNeighbours;
  return sharpen(c.device, c.GetPlane(0), c.GetPlane(1), c.GetWhole(1), {}, c.GetFloat(0));
}

Result MergeArtefactMaps(const OperationCall& c) {
  const auto get = [&](u32 index) { return c.GetFloat(index); };
  return RemoveArtefacts(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                         {get(0), get(1), get(2), get(3), get(4), get(5), get(6)});
}

Result MapMosquitoNoise(const OperationCall& c) {
  const auto run = c.operation == 34 ? StartMosquitoMap : FinishMosquitoMap;
  return run(c.device, c.GetPlane(0), c.GetPlane(1), c.GetFloat(0), c.GetFloat(1));
}

Result MapBlocks(const OperationCall& c) {
  constexpr f32 kStrength = 0.0625f;
  return c.operation == 66 ? StartBlockMap(c.device, c.GetPlane(0), c.GetPlane(1))
                           : FinishBlockMap(c.device, c.GetPlane(0), c.GetPlane(1), kStrength);
}

// --- False contours

constexpr u32 GetContourPitch(u32 width) { return RoundUp(DivideUp(width, 4), 64); }

Result MapContours(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  return RunFilterPass(c, kMapContours, {DivideUp(width, 224), 4 * DivideUp(height, 224)},
                       DescribeContourMap({width, height, GetContourPitch(width), c.GetWord(5)}),
                       {c.GetPlane(1), c.GetPlane(0), c.GetPlane(2)});
}

Result SmoothContourMap(const OperationCall& c) {
  const u32 across = c.GetWord(1), down = c.GetWord(2);
  return RunFilterPass(c, kSmoothContourMap, {DivideUp(across, 56), DivideUp(down, 13)},
                       DescribeContourBlocks(across, down, c.GetWord(3)),
                       {c.GetPlane(1), c.GetPlane(0)});
}

Result SmoothContours(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  SurfaceBase* const picture = c.GetPlane(0);
  return RunFilterPass(c, kSmoothContours, {DivideUp(width, 64), DivideUp(height, 16)},
                       DescribeContourOutput({.width = width,
                                              .height = height,
                                              .mapPitch = c.GetWord(2),
                                              .strength = i32(c.GetWord(6)),
                                              .pitch = PlaneSize(picture, R8).pitch,
                                              .right = width / 4,
                                              .bottom = height}),
                       {c.GetPlane(3), picture, c.GetPlane(1), c.GetPlane(2), c.GetPlane(4)});
}

Result MapChromaContours(const OperationCall& c) {
  SurfaceBase* const chroma = c.GetPlane(0, 1);
  const PlaneSize size(chroma, R8);
  return RunFilterPass(
      c, kMapChromaContours, {DivideUp(size.width, 256), DivideUp(size.height, 64)},
      DescribeContourMap({.height = size.height, .pitch = GetContourPitch(size.width)}),
      {c.GetPlane(1), chroma});
}

Result SmoothChromaContours(const OperationCall& c) {
  SurfaceBase* const chroma = c.GetPlane(0, 1);
  const PlaneSize size(chroma, R8);
  return RunFilterPass(c, kSmoothChromaContours,
                       {DivideUp(size.width, 128), DivideUp(size.height, 16)},
                       DescribeContourOutput({.width = size.width,
                                              .height = size.height,
                                              .mapPitch = c.GetWord(2),
                                              .strength = i32(c.GetWord(6)),
                                              .pitch = size.pitch,
                                              .right = size.width / 2,
                                              .bottom = size.height}),
                       {c.GetPlane(3, 1), chroma, c.GetPlane(1), c.GetPlane(2)});
}

// --- Blocks that the coding left

// Differences by block, which the second pass turns into maps.
Result FindBlocks(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  const u32 across = width / 8, down = height / 8;
  SurfaceBase* const luma = c.GetPlane(0);
  WorkSurface sums[2];
  for (WorkSurface& surface : sums) {
    const Result result = surface.Ensure(c.device, across * down, 1, ResourceFormat::XRGB8888,
                                         {.heapType = kHeapPreferLocal});
    if (result != kResultOk) return result;
  }
  const PassGroups groups = {DivideUp(across, 8), DivideUp(down, 8)};
  const Result result = RunFilterPass(
      c, kMeasureBlockEdges, groups,
      {{80, width}, {96, height}, {112, PlaneSize(luma, R32I).pitch}, {160, c.GetWord(0)}},
      {luma, sums[0].GetPlane(), sums[1].GetPlane(), c.GetPlane(1), c.GetPlane(2)});
  if (result != kResultOk) return result;
  return RunFilterPass(c, kMapBlockEdges, groups, {{64, across}, {80, down}},
                       {sums[0].GetPlane(), sums[1].GetPlane(), c.GetPlane(3), c.GetPlane(4)});
}

Result CopyPlanes(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  return RunFilterPass(c, kCopyLumaAndChroma,
                       {DivideUp(DivideUp(width, 4), 8), DivideUp(height, 8)},
                       {{64, width},
                        {80, height},
                        {96, PlaneSize(c.GetPlane(0), R32I).pitch},
                        {112, PlaneSize(c.GetPlane(1), R32I).pitch}},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)});
}

Result SmoothBlocks(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  const bool isAcross = c.operation == kSmoothBlocksAcross.operation;
  return RunFilterPass(c, isAcross ? kSmoothBlocksAcross : kSmoothBlocksDown,
                       {DivideUp(width / 8, 8), DivideUp(height / 8, 8)},
                       {{64, width}, {80, height}, {96, PlaneSize(c.GetPlane(0), R32I).pitch}},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(3), c.GetPlane(2)});
}

// --- Mixtures of a picture and a cleaner one

Result MixWhole(const OperationCall& c) {
  return MixPictures(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetFloat(0));
}

Result MixPart(const OperationCall& c) {
  return MixPicturePart(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPicture(0), {},
                        c.GetFloat(0));
}

// --- Spectrum

Result SamplePicture(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(1), R8);
  return RunFilterPass(c, kSamplePicture, {4, 16},
                       {{16, size.pitch}, {32, size.width}, {48, size.height}, {64, 256u}},
                       {c.GetPlane(1), c.GetPlane(0)});
}

// Three factors for each step of a transform with radix four, from 4 to 256 samples.
std::vector<f32> MakeTwiddleFactors() {
  std::vector<f32> factors;
  for (u32 samples = 4; samples <= 256; samples *= 4) {
    for (u32 k = 0; k < samples / 4; ++k) {
      for (u32 j = 1; j <= 3; ++j) {
        const f64 angle = 2 * std::numbers::pi * j * k / samples;
        factors.insert(factors.end(), {f32(std::cos(angle)), f32(-std::sin(angle))});
      }
    }
  }
  return factors;
}

Result TransformSamples(const OperationCall& c) {
  const std::vector<f32> factors = MakeTwiddleFactors();
  const u32 bytes = u32(factors.size() * sizeof(f32));
  WorkSurface table;
  Result result =
      table.Ensure(c.device, bytes, 1, ResourceFormat::X8, {.heapType = kHeapPreferLocal});
  if (result == kResultOk) {
    result = WriteBuffer(c.device, table.Get(), kLockWriteOnly, factors.data(), bytes);
  }
  if (result != kResultOk) return result;
  return RunFilterPass(c, kTransformSamples, {128}, {},
                       {c.GetPlane(1), c.GetPlane(0), table.GetPlane()});
}

Result SumSpectrum(const OperationCall& c) {
  return RunFilterPass(c, kSumSpectrum, {128}, {}, {c.GetPlane(1), c.GetPlane(0)});
}

// --- Mosquito noise. The strength is in per cent

MnrParameters GetNoiseParameters(const OperationCall& c) {
  MnrParameters parameters;
  ComputeMnrParameters(720, 480, f32(c.GetWord(0)) / 100, parameters);
  return parameters;
}

// Here both maps have the pitch of the full size.
NoiseMaps GetNoiseMaps(u32 width, u32 height) {
  return {width, height, RoundUp(width, 16), RoundUp(width, 16)};
}

Result FindNoise(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  SurfaceBase* const picture = c.GetPlane(0);
  return RunFilterPass(c, kFindMosquitoNoise,
                       {DivideUp(DivideUp(width, 4), 62), DivideUp(height, 4)},
                       DescribeNoiseSearch(GetNoiseParameters(c), GetNoiseMaps(width, height),
                                           PlaneSize(picture, R8).pitch),
                       {c.GetPlane(1), c.GetPlane(2), picture});
}

Result SpreadNoise(const OperationCall& c) {
  const u32 width = c.GetWord(2), height = c.GetWord(3);
  const u32 quads = DivideUp(RoundUp(width, 4) / 2, 4);
  return RunFilterPass(c, kSpreadMosquitoMap,
                       {DivideUp(quads, 16), DivideUp(DivideUp(height, 2), 16)},
                       DescribeNoiseSpreading(GetNoiseParameters(c), GetNoiseMaps(width, height)),
                       {c.GetPlane(0), c.GetPlane(1)});
}

Result JoinNoise(const OperationCall& c) {
  const u32 width = c.GetWord(2), height = c.GetWord(3);
  return RunFilterPass(c, kJoinMosquitoMaps, {DivideUp(width, 64), DivideUp(height, 4)},
                       DescribeNoiseJoining(GetNoiseParameters(c), GetNoiseMaps(width, height)),
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4)});
}

// The third surface holds the picture between two runs.
Result SmoothNoise(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  const MnrParameters parameters = GetNoiseParameters(c);
  f32 weights[64];
  FillMnrConstants(weights, parameters, f32(parameters.range) / 100);
  WorkSurface table;
  Result result =
      table.Ensure(c.device, 256, 1, ResourceFormat::XRGB8888, {.heapType = kHeapPreferLocal});
  if (result == kResultOk) {
    result = WriteBuffer(c.device, table.Get(), kLockWriteOnly, weights, sizeof(weights));
  }
  if (result != kResultOk) return result;

  SurfaceBase *const map = c.GetPlane(1), *const between = c.GetPlane(2), *const to = c.GetPlane(3);
  const u32 pitch = PlaneSize(c.GetPlane(0), R8).pitch;
  const auto smooth = [&](SurfaceBase* output, SurfaceBase* input, f32 gain) {
    return RunFilterPass(c, kSmoothMosquitoNoise,
                         {DivideUp(DivideUp(width, 4), 62), DivideUp(height, 4)},
                         DescribeNoiseSmoothing({.width = width,
                                                 .height = height,
                                                 .fromPitch = pitch,
                                                 .toPitch = pitch,
                                                 .mapPitch = RoundUp(width, 16),
                                                 .gain = gain}),
                         {input, map, table.GetPlane(), output});
  };
  const f32 gain = f32(parameters.gain) / 100 + 1;
  if (parameters.hasSecondRun <= 0) return smooth(to, c.GetPlane(0), gain);
  result = smooth(between, c.GetPlane(0), gain);
  return result == kResultOk ? smooth(to, between, gain / 2) : result;
}

// --- Noise against another picture, and its strength

Result ComparePictures(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  return RunFilterPass(c, kComparePictures, {DivideUp(width, 250), DivideUp(height, 8)},
                       ConstantWords().AddSize(0, width, height).AddSize(32, width, height),
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2)});
}

Result SumRows(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  return RunFilterPass(c, kSumDifferenceRows, {1, height},
                       ConstantWords().AddSize(0, width, height).AddSize(32, width, height),
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)});
}

Result SumAll(const OperationCall& c) {
  return RunFilterPass(c, kSumDifferences, {1}, {{16, c.GetWord(0)}},
                       {c.GetPlane(0), c.GetPlane(1)});
}

Result MeasureBlockiness(const OperationCall& c) {
  const u32 width = c.GetWidth(0), height = c.GetHeight(0);
  return RunFilterPass(c, kMeasureBlockiness, {std::max(width / 8, 1u), DivideUp(height, 256)},
                       ConstantWords().AddSize(0, width / 4, height),
                       {c.GetPlane(0), c.GetPlane(1)});
}

Result Denoise(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(0), R8);
  return RunFilterPass(c, kDenoiseAlongMotion, {size.width / 64, size.height / 8},
                       ConstantWords()
                           .Add(176, size.pitch)
                           .Add(192, size.width / 8)
                           .AddRow(208, c.GetWord(0), c.GetWord(1), c.GetWord(2), c.GetWord(3)),
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4),
                        c.GetPlane(5), c.GetPlane(6), c.GetPlane(7)});
}

Result ReduceNoiseGroups(const OperationCall& c) {
  return RunFilterPass(c, kReduceNoiseGroups, {PlaneSize(c.GetPlane(0), R8).width / 64},
                       {{64, c.GetWord(0)}},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)});
}

// --- Noise, detail and contrast at once

// The parameters: modes, strength of the detail, and the difference that counts as noise.
Result FilterLuma(const OperationCall& c) {
  constexpr u32 kGroupWidth = 32, kGroupHeight = 8, kRows = 128;
  const u32 elements = c.GetWidth(1) / 4;
  const u32 width = RoundUp(elements, kGroupWidth);
  const f32 perStep = 0.9f / (c.GetFloat(2) - 1.5f);
  const ConstantWord words[] = {{184, elements},
                                {188, c.GetHeight(1)},
                                {192, perStep * 255},
                                {196, 0.1f - perStep * 1.5f},
                                {200, 0.1f},
                                {208, c.GetFloat(1)},
                                {212, 40.0f / 255},
                                {216, 50.0f / 255},
                                {220, 1.0f},
                                {224, 0.12f},
                                {228, 0.15f},
                                {232, 0.15f},
                                {240, c.GetWord(0)},
                                {244, 2u},
                                {248, 1u}};
  ConstantBlock threads, constants;
  Result result = threads.WriteThreads(
      c.device,
      {.width = width, .height = kRows, .groupWidth = kGroupWidth, .groupHeight = kGroupHeight});
  if (result == kResultOk) result = constants.Write(c.device, words);
  if (result != kResultOk) return result;
  return RunDualPlaneShader(c.device, c.operation,
                            {.to = c.GetPlane(0),
                             .toHistory = c.GetPlane(6),
                             .from = c.GetPlane(1),
                             .fromHistory = c.GetPlane(2),
                             .curve = c.GetPlane(3),
                             .previousHistogram = c.GetPlane(5),
                             .histogram = c.GetPlane(4),
                             .threads = threads.GetPlane(),
                             .constants = constants.GetPlane()});
}

constexpr OperationRow::Options kCompute = {.needed = &Gpu::hasKernels};

constexpr OperationRow kRows[] = {{24, 2, 4, Sharpen},
                                  {33, 4, 28, MergeArtefactMaps},
                                  {34, 2, 8, MapMosquitoNoise},
                                  {35, 2, 8, MapMosquitoNoise},
                                  {52, 2, 4, Sharpen},
                                  {66, 2, 0, MapBlocks},
                                  {67, 2, 0, MapBlocks},
                                  {87, 3, 24, MapContours},
                                  {88, 5, 28, SmoothContours},
                                  {90, 2, 16, SmoothContourMap},
                                  {91, 2, 0, MapChromaContours, {.twoPlanes = 0b01}},
                                  {92, 4, 28, SmoothChromaContours, {.twoPlanes = 0b1001}},
                                  {93, 5, 4, FindBlocks},
                                  {95, 4, 0, CopyPlanes},
                                  {96, 4, 0, SmoothBlocks},
                                  {97, 4, 0, SmoothBlocks},
                                  {110, 3, 4, MixWhole},
                                  {111, 3, 4, MixPart},
                                  {112, 2, 0, SamplePicture},
                                  {113, 2, 0, TransformSamples},
                                  {114, 2, 0, SumSpectrum},
                                  {115, 3, 4, FindNoise},
                                  {116, 2, 16, SpreadNoise},
                                  {118, 5, 16, JoinNoise},
                                  {119, 4, 4, SmoothNoise},
                                  {127, 3, 0, ComparePictures},
                                  {128, 4, 0, SumRows},
                                  {129, 2, 4, SumAll},
                                  {130, 2, 0, MeasureBlockiness},
                                  {131, 8, 16, Denoise},
                                  {132, 4, 4, ReduceNoiseGroups},
                                  {193, 7, 12, FilterLuma, kCompute},
                                  {198, 7, 12, FilterLuma, kCompute}};

}  // namespace

std::span<const OperationRow> GetNoiseOperations() { return kRows; }

}  // namespace roz
