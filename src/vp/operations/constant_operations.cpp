/*
 * Runs a compute shader, or a short chain of them, for each numbered operation that analyses or
 * enhances pictures. A row of the table leads to a function that takes group counts and constants
 * from the surfaces' sizes and the caller's words, and most functions hand them to Run, which sets
 * up and starts the pass. No state is kept between calls: what one operation leaves for another
 * lies in the caller's surfaces.
 */
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "core/resource/write_buffer.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/enhance/adaptivity/mnr_parameters.h"
#include "vp/enhance/common/shader_pass.h"
#include "vp/enhance/passes/picture_shaders.h"
#include "vp/operations/operation_row.h"
#include "vp/processor/passes/dispatch_rows.h"

// Single passes of the filters that analyse and enhance pictures, each with its constants.
namespace roz {
namespace {

using enum SurfaceFormat;
using Words = std::initializer_list<ConstantWord>;
using Planes = std::initializer_list<SurfaceBase*>;

// Rounds up, so that a last partial unit still gets a group: 1080 rows in units of 224 give (1080
// + 223) / 224 = 5. The unit must not be zero.
constexpr u32 DivideUp(u32 value, u32 unit) { return (value + unit - 1) / unit; }
constexpr u32 RoundUp(u32 value, u32 unit) { return DivideUp(value, unit) * unit; }

// Counts of thread groups, not of threads; {3} alone means three across and one down, in two
// dimensions.
struct Groups {
  u32 across, down = 1, dimensions = 2;
};

// Two registers: a size, and the steps from one texel to the next.
struct TexelSize {
  u32 offset, width, height;
};

// Sets up and starts one pass; the first step that fails ends it and gives the result. Words go in
// at their offsets, and each size adds six more: 1920 x 1080 at offset 16 puts 1920, 1080 and 1 at
// 16, 20 and 24, then 1/1920, 1/1080 and 1 at 32, 36 and 40. Planes are passed on in the order of
// the list, which often differs from that of the caller's surfaces.
Result Run(const PipelineCall& call, const ShaderDispatchRow& row, Groups groups, Words words,
           Planes planes, std::initializer_list<TexelSize> sizes = {}) {
  std::vector<ConstantWord> constants(words);
  for (const TexelSize& size : sizes) {
    const u32 offset = size.offset;
    constants.insert(constants.end(), {{offset, size.width},
                                       {offset + 4, size.height},
                                       {offset + 8, 1u},
                                       {offset + 16, 1.0f / f32(size.width)},
                                       {offset + 20, 1.0f / f32(size.height)},
                                       {offset + 24, 1.0f}});
  }
  ShaderPass pass(row, true);
  Result result = pass.SetThreads(call.device, groups.across * row.threads[0],
                                  groups.down * row.threads[1], groups.dimensions);
  if (result == kResultOk) result = pass.SetConstants(call.device, constants);
  return result == kResultOk ? pass.Run(call.device, planes) : result;
}

// --- Colours

Result GatherColors(const PipelineCall& c) {
  SurfaceBase *const luma = c.GetPlane(1), *const chroma = c.GetPlane(1, 1);
  const PlaneSize size(luma, R32I);
  // Half as many rows as the luma plane has. A height of 1080 gives 540 rows in 68 groups, and 539
  // as the last row in the constant at 128.
  const u32 rows = size.height / 2;
  return Run(c, kShaderOp55, {DivideUp(size.width, 32), DivideUp(rows, 8)},
             {{96, size.width - 1}, {128, (size.height - 1) / 2}}, {luma, chroma, c.GetPlane(0)},
             {{16, size.width, rows}, {48, size.width, size.height}});
}

Result CountColors(const PipelineCall& c) {
  return Run(c, kShaderOp56, {3}, {{32, c.GetWord(0)}}, {c.GetPlane(1), c.GetPlane(0)});
}

Result ModelColors(const PipelineCall& c) {
  return Run(c, kShaderOp57, {1}, {{64, c.GetWord(0)}},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4),
              c.GetPlane(5), c.GetPlane(6)});
}

Result MakeColorTable(const PipelineCall& c) {
  SurfaceBase* const table = c.GetPlane(0);
  return Run(c, kShaderOp58, {4, 32},
             {{32, 1u}, {48, PlaneSize(table, R32I).pitch}, {64, c.GetWord(0)}},
             {table, c.GetPlane(1), c.GetPlane(3), c.GetPlane(4), c.GetPlane(2)});
}

Result EnhanceColors(const PipelineCall& c) {
  SurfaceBase *const to = c.GetPlane(0), *const toChroma = c.GetPlane(0, 1);
  const PlaneSize size(c.GetPlane(1), R8);
  // Four columns are handled as one element, and eight elements make a group: 1920 columns are 480
  // quads in 60 groups.
  const u32 quads = DivideUp(size.width, 4);
  return Run(c, kShaderOp59, {DivideUp(quads, 8), DivideUp(DivideUp(size.height, 2), 8)},
             {{176, 1u},
              {192, 1u},
              {208, 1u},
              {224, PlaneSize(toChroma, R32I).pitch},
              {240, PlaneSize(to, R32I).pitch},
              {272, quads},
              {304, (size.height + 3) / 2}},
             {toChroma, to, c.GetPlane(1, 1), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
              c.GetPlane(4), c.GetPlane(5), c.GetPlane(6)},
             {{112, size.width / 4, size.height / 2}, {144, size.width / 4, size.height}});
}

Result MakeRegionTables(const PipelineCall& c) {
  return Run(c, kShaderOp60, {32, 32}, {}, {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2)});
}

Result CorrectChroma(const PipelineCall& c) {
  SurfaceBase *const luma = c.GetPlane(0), *const chroma = c.GetPlane(0, 1);
  // The groups and the constants at 96 and 112 follow the chroma plane; of the luma plane only the
  // pitch is passed.
  const PlaneSize size(chroma, R8);
  return Run(c, kShaderOp141, {size.width / 32, size.height / 8},
             {{80, PlaneSize(luma, R8).pitch},
              {96, size.width / 4},
              {112, size.height},
              {128, c.GetWord(0)}},
             {luma, chroma, c.GetPlane(1, 1)});
}

// --- Noise of a plane

Result MapNoise(const PipelineCall& c) {
  // At 1920 x 1080 this makes 9 groups across and 4 * 5 = 20 down. The constant at 80 is four
  // times the quads rounded up to 64: 480 quads become 512, and 2048 is passed.
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  return Run(
      c, kShaderOp87, {DivideUp(width, 224), 4 * DivideUp(height, 224)},
      {{32, width}, {48, height}, {80, 4 * RoundUp(DivideUp(width, 4), 64)}, {96, c.GetWord(5)}},
      {c.GetPlane(1), c.GetPlane(0), c.GetPlane(2)});
}

// Only words 2 and 6 are read, but the row has to ask for seven words, 28 bytes, to cover the last
// one.
Result SmoothLuma(const PipelineCall& c) {
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  SurfaceBase* const picture = c.GetPlane(0);
  return Run(c, kShaderOp88, {DivideUp(width, 64), DivideUp(height, 16)},
             {{48, 4 * c.GetWord(2)},
              {80, width},
              {96, height},
              {112, c.GetWord(6)},
              {144, PlaneSize(picture, R8).pitch},
              {176, width / 4},
              {208, height}},
             {c.GetPlane(3), picture, c.GetPlane(1), c.GetPlane(2), c.GetPlane(4)});
}

Result SmoothNoiseMap(const PipelineCall& c) {
  // The size comes from words 1 and 2 and not from a surface, unlike in the two passes above.
  const u32 width = c.GetWord(1), height = c.GetWord(2);
  return Run(c, kShaderOp90, {DivideUp(width, 56), DivideUp(height, 13)},
             {{16, width}, {32, height}, {48, 4 * c.GetWord(3)}}, {c.GetPlane(1), c.GetPlane(0)});
}

Result MapChromaNoise(const PipelineCall& c) {
  SurfaceBase* const chroma = c.GetPlane(0, 1);
  const PlaneSize size(chroma, R8);
  return Run(c, kShaderOp91, {DivideUp(size.width, 256), DivideUp(size.height, 64)},
             {{48, size.height}, {80, 4 * RoundUp(DivideUp(size.width, 4), 64)}},
             {c.GetPlane(1), chroma});
}

// The counterpart of SmoothLuma for the second plane of surfaces 0 and 3. Groups are twice as
// wide, 128 against 64, and the constant at 176 is half the width where luma gives a quarter.
Result SmoothChroma(const PipelineCall& c) {
  SurfaceBase* const chroma = c.GetPlane(0, 1);
  const PlaneSize size(chroma, R8);
  return Run(c, kShaderOp92, {DivideUp(size.width, 128), DivideUp(size.height, 16)},
             {{48, 4 * c.GetWord(2)},
              {80, size.width},
              {96, size.height},
              {112, c.GetWord(6)},
              {144, size.pitch},
              {176, size.width / 2},
              {208, size.height}},
             {c.GetPlane(3, 1), chroma, c.GetPlane(1), c.GetPlane(2)});
}

// --- Blocks that the coding left

// Differences by block, which the second pass turns into maps.
Result FindBlocks(const PipelineCall& c) {
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  // Only whole blocks of 8 x 8 count: 1920 x 1080 gives 240 x 135 blocks, hence 32400 elements in
  // each buffer and 30 x 17 groups.
  const u32 across = width / 8, down = height / 8;
  SurfaceBase* const luma = c.GetPlane(0);
  WorkSurface sums[2];
  for (WorkSurface& surface : sums) {
    const Result result =
        surface.Ensure(c.device, across * down, 1, ResourceFormat::XRGB8888, {.heapType = 5});
    if (result != kResultOk) return result;
  }
  const Groups groups = {DivideUp(across, 8), DivideUp(down, 8)};
  const Result result =
      Run(c, kShaderOp93, groups,
          {{80, width}, {96, height}, {112, PlaneSize(luma, R32I).pitch}, {160, c.GetWord(0)}},
          {luma, sums[0].GetPlane(), sums[1].GetPlane(), c.GetPlane(1), c.GetPlane(2)});
  // The second pass reads what the first one wrote into the sums, so it must not run after a
  // failure.
  if (result != kResultOk) return result;
  return Run(c, kShaderOp94, groups, {{64, across}, {80, down}},
             {sums[0].GetPlane(), sums[1].GetPlane(), c.GetPlane(3), c.GetPlane(4)});
}

Result SmoothBlocks(const PipelineCall& c) {
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  return Run(c, kShaderOp95, {DivideUp(DivideUp(width, 4), 8), DivideUp(height, 8)},
             {{64, width},
              {80, height},
              {96, PlaneSize(c.GetPlane(0), R32I).pitch},
              {112, PlaneSize(c.GetPlane(1), R32I).pitch}},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)});
}

// Across, then down.
Result SmoothBlockEdges(const PipelineCall& c) {
  // Operations 96 and 97 share this function and differ in the shader alone; sizes, constants and
  // planes are the same, with surface 3 ahead of surface 2.
  constexpr u32 kAcross = 96;
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  return Run(c, c.operation == kAcross ? kShaderOp96 : kShaderOp97,
             {DivideUp(width / 8, 8), DivideUp(height / 8, 8)},
             {{64, width}, {80, height}, {96, PlaneSize(c.GetPlane(0), R32I).pitch}},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(3), c.GetPlane(2)});
}

// --- Mixtures of two pictures

Result MixPictures(const PipelineCall& c) {
  return RunShaderOp110(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetFloat(0));
}

Result MixRegion(const PipelineCall& c) {
  // The parameters have no words for a region, so the whole of the first surface is used.
  const FloatRect rect = FloatRect::FromSize(c.surfaces[0]->width, c.surfaces[0]->height);
  return RunShaderOp111(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), rect, {},
                        c.GetFloat(0));
}

// --- Spectrum

Result SamplePicture(const PipelineCall& c) {
  // The group count is fixed, so a larger picture doesn't get more groups; the shader learns its
  // size and pitch from the constants.
  const PlaneSize size(c.GetPlane(1), R8);
  return Run(c, kShaderOp112, {4, 16},
             {{16, size.pitch}, {32, size.width}, {48, size.height}, {64, 256u}},
             {c.GetPlane(1), c.GetPlane(0)});
}

// Three factors for each step of a transform with radix four, from 4 to 256 samples.
std::vector<f32> MakeTwiddleFactors() {
  // The steps 4, 16, 64 and 256 follow each other without gaps and give 3 + 12 + 48 + 192 = 255
  // pairs, or 2040 bytes. A change of order or count moves the later pairs in the buffer that the
  // shader reads.
  std::vector<f32> factors;
  for (u32 samples = 4; samples <= 256; samples *= 4) {
    for (u32 k = 0; k < samples / 4; ++k) {
      for (u32 j = 1; j <= 3; ++j) {
        // Each pair is a cosine and a negated sine: for 16 samples, k = 1 and j = 2 the angle is
        // pi / 4 and the pair about (0.707, -0.707). The f64 is narrowed only at the end, which
        // keeps the rounding small.
        const f64 angle = 2 * std::numbers::pi * j * k / samples;
        factors.insert(factors.end(), {f32(std::cos(angle)), f32(-std::sin(angle))});
      }
    }
  }
  return factors;
}

// The table is built and uploaded anew in each call, before the pass that reads it.
Result TransformSamples(const PipelineCall& c) {
  const std::vector<f32> factors = MakeTwiddleFactors();
  const u32 bytes = u32(factors.size() * sizeof(f32));
  WorkSurface table;
  Result result = table.Ensure(c.device, bytes, 1, ResourceFormat::X8, {.heapType = 5});
  if (result == kResultOk) {
    result = WriteBuffer(c.device, table.Get(), kLockWriteOnly, factors.data(), bytes);
  }
  if (result != kResultOk) return result;
  return Run(c, kShaderOp113, {128}, {}, {c.GetPlane(1), c.GetPlane(0), table.GetPlane()});
}

Result MakeSpectrum(const PipelineCall& c) {
  return Run(c, kShaderOp114, {128}, {}, {c.GetPlane(1), c.GetPlane(0)});
}

// --- Mosquito noise. The strength is in per cent

MnrParameters GetNoiseParameters(const PipelineCall& c) {
  MnrParameters parameters;
  // The size is 720 x 480 whatever the picture's, so the four passes of this section ask for the
  // same parameters when they get the same strength. A word of 50 becomes 0.5.
  ComputeMnrParameters(720, 480, f32(c.GetWord(0)) / 100, parameters);
  return parameters;
}

Result FindNoise(const PipelineCall& c) {
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  // 720 columns give 180 quads and a stride of 180; 724 give 181 quads, but a stride of 736 / 4 =
  // 184. The other passes of this section compute the stride in the same way, so change them
  // together.
  const u32 quads = DivideUp(width, 4), stride = RoundUp(width, 16) / 4;
  const MnrParameters parameters = GetNoiseParameters(c);
  SurfaceBase* const picture = c.GetPlane(0);
  // The constant at 128 is how many columns the last quad has beyond the picture: 2 for a width of
  // 718. The thresholds go in as 2, 0 and 1, not in their own order.
  return Run(c, kShaderOp115, {DivideUp(quads, 62), DivideUp(height, 4)},
             {{64, parameters.thresholds[2]},
              {80, parameters.thresholds[0]},
              {96, parameters.thresholds[1]},
              {112, quads},
              {128, 4 * quads - width},
              {144, height},
              {160, PlaneSize(picture, R8).pitch / 4},
              {176, stride},
              {192, stride}},
             {c.GetPlane(1), c.GetPlane(2), picture});
}

Result SpreadNoiseMap(const PipelineCall& c) {
  // The caller's size is halved both ways: 720 x 480 gives 240 rows and 360 / 4 = 90 quads. The
  // stride still follows the full width and is 180.
  const u32 width = RoundUp(c.GetWord(2), 4), rows = DivideUp(c.GetWord(3), 2);
  const u32 quads = DivideUp(width / 2, 4), stride = RoundUp(width, 16) / 4;
  const MnrParameters parameters = GetNoiseParameters(c);
  return Run(c, kShaderOp116, {DivideUp(quads, 16), DivideUp(rows, 16)},
             {{32, quads},
              {48, rows},
              {64, stride},
              {96, stride},
              {112, parameters.spreading[0]},
              {128, parameters.spreading[1]},
              {144, parameters.spreading[2]},
              {160, parameters.spreading[3]}},
             {c.GetPlane(0), c.GetPlane(1)});
}

Result MakeNoiseFilter(const PipelineCall& c) {
  // Word 1 isn't read; the size is in words 2 and 3, as for SpreadNoiseMap. One stride serves four
  // of the constants.
  const u32 width = c.GetWord(2), height = c.GetWord(3), stride = RoundUp(width, 16) / 4;
  return Run(c, kShaderOp118, {DivideUp(width, 64), DivideUp(height, 4)},
             {{48, DivideUp(width, 4)},
              {64, height},
              {80, stride},
              {96, stride},
              {112, stride},
              {128, GetNoiseParameters(c).thresholds[0]},
              {160, stride}},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4)});
}

// The third surface holds the picture between two runs.
Result SmoothNoise(const PipelineCall& c) {
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  const MnrParameters parameters = GetNoiseParameters(c);
  f32 weights[64];
  // The range is in hundredths, like the gain below: 30 becomes 0.3. The weights have to be
  // uploaded before a run reads them as its third plane.
  FillMnrConstants(weights, parameters, f32(parameters.range) / 100);
  WorkSurface table;
  Result result = table.Ensure(c.device, 256, 1, ResourceFormat::XRGB8888, {.heapType = 5});
  if (result == kResultOk) {
    result = WriteBuffer(c.device, table.Get(), kLockWriteOnly, weights, sizeof(weights));
  }
  if (result != kResultOk) return result;

  SurfaceBase *const map = c.GetPlane(1), *const between = c.GetPlane(2), *const to = c.GetPlane(3);
  // Counted in units of four bytes. It is taken from surface 0 and used in both runs, even where
  // the input is surface 2.
  const u32 pitch = DivideUp(PlaneSize(c.GetPlane(0), R8).pitch, 4);
  const auto smooth = [&](SurfaceBase* output, SurfaceBase* input, f32 gain) {
    return Run(c, kShaderOp119, {DivideUp(DivideUp(width, 4), 62), DivideUp(height, 4)},
               {{112, DivideUp(width, 4)},
                {128, height},
                {144, pitch},
                {160, RoundUp(width, 16) / 4},
                {176, pitch},
                {192, gain}},
               {input, map, table.GetPlane(), output});
  };
  const f32 gain = f32(parameters.gain) / 100 + 1;
  // A single run writes straight to the output. With two, the first goes to surface 2 at full gain
  // and the second reads that at half of it: a gain parameter of 20 gives 1.2, then 0.6.
  if (parameters.hasSecondRun <= 0) return smooth(to, c.GetPlane(0), gain);
  result = smooth(between, c.GetPlane(0), gain);
  return result == kResultOk ? smooth(to, between, gain / 2) : result;
}

// --- Strength of the noise

Result CompareColumns(const PipelineCall& c) {
  // Groups step by 250 columns and 8 rows, so 1920 x 1080 gives 8 by 135.
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  return Run(c, kShaderOp127, {DivideUp(width, 250), DivideUp(height, 8)}, {},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2)},
             {{0, width, height}, {32, width, height}});
}

Result SumRows(const PipelineCall& c) {
  // One group for each row, so their number grows with the full height.
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  return Run(c, kShaderOp128, {1, height}, {},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)},
             {{0, width, height}, {32, width, height}});
}

Result SumAll(const PipelineCall& c) {
  return Run(c, kShaderOp129, {1}, {{16, c.GetWord(0)}}, {c.GetPlane(0), c.GetPlane(1)});
}

Result SumColumns(const PipelineCall& c) {
  const u32 width = c.surfaces[0]->width, height = c.surfaces[0]->height;
  // At least one group, since a picture narrower than 8 columns would otherwise get width / 8 = 0.
  return Run(c, kShaderOp130, {std::max(width / 8, 1u), DivideUp(height, 256)}, {},
             {c.GetPlane(0), c.GetPlane(1)}, {{0, width / 4, height}});
}

// --- Changes of the scene

Result MeasureRegions(const PipelineCall& c) {
  constexpr u32 kSide = 3;
  // Three regions each way, by the size of surface 1: 1920 x 1080 gives 480 quads, so a region has
  // 160 quads by 360 rows and the pass 5 groups across. Remainders are dropped.
  const u32 quads = c.surfaces[1]->width / 4, height = c.surfaces[1]->height;
  // A first plane in R16 takes another shader, while the operation and its row stay the same.
  const bool isWide = c.GetPlane(1)->format == SurfaceFormat::R16;
  return Run(c, isWide ? kShaderOp199 : kShaderOp158, {DivideUp(quads / kSide, 32), 16, 3},
             {{48, quads / kSide}, {64, height / kSide}, {80, kSide}},
             {c.GetPlane(1), c.GetPlane(0)}, {{16, quads, height}});
}

Result CompareRegions(const PipelineCall& c) {
  return Run(c, kShaderOp159, {9, 3}, {},
             {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4)});
}

// Number, count of surfaces, least bytes of parameters, function. The count must cover the highest
// surface and the bytes the highest word that a function reads, as the functions don't check them
// again: SmoothNoiseMap reads word 3, hence 16 bytes. Shaders 94 and 199 have no row, since
// FindBlocks and MeasureRegions run them.
constexpr OperationRow kRows[] = {
    {55, 2, 0, GatherColors},      {56, 2, 4, CountColors},       {57, 7, 4, ModelColors},
    {58, 5, 4, MakeColorTable},    {59, 7, 0, EnhanceColors},     {60, 3, 0, MakeRegionTables},
    {87, 3, 24, MapNoise},         {88, 5, 28, SmoothLuma},       {90, 2, 16, SmoothNoiseMap},
    {91, 2, 0, MapChromaNoise},    {92, 4, 28, SmoothChroma},     {93, 5, 4, FindBlocks},
    {95, 4, 0, SmoothBlocks},      {96, 4, 0, SmoothBlockEdges},  {97, 4, 0, SmoothBlockEdges},
    {110, 3, 4, MixPictures},      {111, 3, 4, MixRegion},        {112, 2, 0, SamplePicture},
    {113, 2, 0, TransformSamples}, {114, 2, 0, MakeSpectrum},     {115, 3, 4, FindNoise},
    {116, 2, 16, SpreadNoiseMap},  {118, 5, 16, MakeNoiseFilter}, {119, 4, 4, SmoothNoise},
    {127, 3, 0, CompareColumns},   {128, 4, 0, SumRows},          {129, 2, 4, SumAll},
    {130, 2, 0, SumColumns},       {141, 2, 4, CorrectChroma},    {158, 2, 0, MeasureRegions},
    {159, 5, 0, CompareRegions}};

}  // namespace

std::span<const OperationRow> GetConstantOperations() { return kRows; }

}  // namespace roz
