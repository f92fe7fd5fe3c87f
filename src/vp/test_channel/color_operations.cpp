/*
 * Turns numbered requests to measure brightness, reshape contrast or change colours into GPU work.
 * A table ties each number to the surfaces and parameter bytes that a call needs and to the
 * function that serves it, and GetColorOperations hands that table out. A function takes planes
 * and parameters from its OperationCall, derives rectangles, group counts and constants from the
 * plane sizes, starts a draw, kernel or filter pass and returns its Result. The functions keep
 * nothing between calls, so whatever one operation leaves for another has to be in the surfaces.
 */
#include <array>

#include "core/resource/resource_create_desc.h"
#include "shader/operations/blend_draws.h"
#include "shader/operations/picture_draws.h"
#include "vp/steps/gamma_pass.h"
#include "vp/steps/procamp_kernels.h"
#include "vp/steps/procamp_shader_pass.h"
#include "vp/test_channel/filter_pass.h"

// Statistics and histograms, contrast and colours.
namespace roz {
namespace {

using enum SurfaceFormat;

// --- Statistics and histograms

template <size_t count>
std::array<SurfaceBase*, count> GetPlanes(const OperationCall& c, u32 first) {
  // The array starts without values and the loop fills every place. GetPlanes<2>(c, 8) gives the
  // first planes of surfaces 8 and 9.
  std::array<SurfaceBase*, count> planes;
  for (u32 i = 0; i < count; ++i) planes[i] = c.GetPlane(first + i);
  return planes;
}

// Serves operations 10 to 14, which the table sends here. Surfaces 0 and 1 go first into each
// call, and the size always comes from surface 2, also where surface 3 is used beside it.
Result Measure(const OperationCall& c) {
  const u32 width = c.GetWidth(2), height = c.GetHeight(2);
  const auto first = GetPlanes<2>(c, 0);
  switch (c.operation) {
    case 10:
      return MeasureLumaRange(c.device, first[0], first[1], c.GetPlane(2), width, height);
    case 11:
      return MergeLumaRanges(c.device, first[0], first[1], c.GetPlane(2), c.GetPlane(3), width,
                             height);
    case 12:
      return SumLuma(c.device, first, c.GetPlane(2), width, height);
    case 13:
      return MergeLumaSums(c.device, first, GetPlanes<2>(c, 2), width, height);
    // Of the numbers in the table only 14 gets here. It is the one that takes the rectangle of
    // surface 2 as well as the planes.
    default:
      return CountLumaLevels(c.device, first, c.GetPlane(2), c.GetPicture(2));
  }
}

Result MergeHistograms(const OperationCall& c) {
  // Surfaces 0 to 7 come first, so 8 is the first of the remaining ones, and its size, counted in
  // RGBA32I elements, stands for all of them. Operation 15 uses two of those and 16 uses eight,
  // hence the 10 and 16 surfaces in the table.
  const PlaneSize size(c.GetPlane(8), RGBA32I);
  const auto to = GetPlanes<8>(c, 0);
  return c.operation == 15
             ? MergeHistograms4x8(c.device, to, GetPlanes<2>(c, 8), size.width, size.height)
             : MergeHistograms4x4(c.device, to, GetPlanes<8>(c, 8), size.width, size.height);
}

// --- Contrast

Result MapLuma(const OperationCall& c) {
  return ApplyLumaCurve(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                        c.GetPicture(1), {}, c.GetWord(0));
}

Result ScaleChroma(const OperationCall& c) {
  // The rectangle must be that of plane 1, as only chroma is drawn; the luma of the output is not
  // passed on at all.
  return ApplyChromaGain(c.device, c.GetPlane(0, 1), c.GetPlane(1, 1), c.GetFloat(0),
                         c.GetWhole(1, 1), {});
}

// Operations 19 and 20 share sources, curve and matrix and differ in the plane they write. Both
// need luma and chroma of the source, since a value in RGB depends on all three components.
Result MapInRgb(const OperationCall& c) {
  SurfaceBase *const luma = c.GetPlane(1), *const chroma = c.GetPlane(1, 1);
  if (c.operation == 20) {
    return ApplyRgbCurveToChroma(c.device, c.GetPlane(0, 1), luma, chroma, c.GetPlane(2),
                                 c.GetPicture(1), {}, *c.matrix);
  }
  // Only the luma variant uses the first parameter. It arrives as a float and is turned into an
  // integer here.
  return ApplyRgbCurveToLuma(c.device, c.GetPlane(0), luma, chroma, c.GetPlane(2), c.GetPicture(1),
                             {}, *c.matrix, TruncateTo<u32>(c.GetFloat(0)));
}

constexpr u32 kRowsOfGroups = 16;  // whatever the height

Result CountPictureLuma(const OperationCall& c) {
  // Counts four pixels of a line as one unit and rounds up, so that a last incomplete unit is
  // included. A width of 1920 gives 480 quads and, at 32 for each group, 15 groups across.
  const u32 quads = DivideUp(c.GetWidth(1), 4);
  // The program takes the source before the output, the reverse of the order in which the call
  // lists its surfaces.
  return RunFilterPass(c, kCountPictureLuma, {DivideUp(quads, 32), kRowsOfGroups},
                       ConstantWords().AddSize(16, quads, c.GetHeight(1)),
                       {c.GetPlane(1), c.GetPlane(0)});
}

// The size comes from surface 2, and the surfaces are bound in the order 2, 1, 0, 3. That order
// belongs to the program and must not be sorted to match the call.
Result MapAndCountLuma(const OperationCall& c) {
  const u32 quads = DivideUp(c.GetWidth(2), 4);
  return RunFilterPass(c, kMapAndCountLuma, {DivideUp(quads, 32), kRowsOfGroups},
                       ConstantWords()
                           .AddSize(32, quads, c.GetHeight(2))
                           .Add(64, PlaneSize(c.GetPlane(0), R32I).pitch),
                       {c.GetPlane(2), c.GetPlane(1), c.GetPlane(0), c.GetPlane(3)});
}

// With the gain that is given and with one that the program may leave behind; also by the luma, if
// that is wanted.
Result ScaleChromaOfPicture(const OperationCall& c) {
  // The width is first cut to an even number and then divided by 4, rounding up: 1920 and 1921
  // give 480, 1922 and 1923 give 481. Rows are those of chroma, half of the luma height.
  const u32 quads = ((c.GetWidth(0) & ~1u) + 2) / 4, rows = c.GetHeight(0) / 2;
  // For 1920 by 1080 this makes 480 quads and 540 rows, thus 15 by 68 groups; the last row of
  // groups is only partly used.
  const PassGroups groups = {DivideUp(quads, 32), DivideUp(rows, 8)};
  const u32 pitch = PlaneSize(c.GetPlane(1, 1), R32I).pitch;
  // Both programs bind this small surface as their last one, so it has to exist before either
  // starts. If it cannot be made, the call ends with that error and no pass runs.
  WorkSurface gain;
  const Result result =
      gain.Ensure(c.device, 4, 1, ResourceFormat::XRGB8888, {.heapType = kHeapPreferLocal});
  if (result != kResultOk) return result;
  if (c.operation == kScaleChroma.operation) {
    return RunFilterPass(
        c, kScaleChroma, groups,
        ConstantWords().AddSize(0, quads, rows).Add(48, pitch).Add(64, c.GetWord(0)),
        {c.GetPlane(0, 1), c.GetPlane(1, 1), gain.GetPlane()});
  }
  // Operation 342 adds the luma plane, whose size is the same number of quads with twice the rows.
  // It reads words 0 to 8, which are the 36 bytes that its row asks for, while 108 needs just word
  // 0.
  return RunFilterPass(c, kScaleChromaByLuma, groups,
                       ConstantWords()
                           .AddSize(0, quads, 2 * rows)
                           .AddSize(32, quads, rows)
                           .Add(80, pitch)
                           .Add(96, c.GetWord(0))
                           .AddRow(160, c.GetWord(1), c.GetWord(2), c.GetWord(3), c.GetWord(4))
                           .AddRow(176, c.GetWord(5), c.GetWord(6), c.GetWord(7), c.GetWord(8)),
                       {c.GetPlane(0), c.GetPlane(0, 1), c.GetPlane(1, 1), gain.GetPlane()});
}

// A single group does the work, as no picture is read here. The four parameter words are passed on
// as they are, each at an offset 16 after the one before.
Result MakeContrastCurve(const OperationCall& c) {
  return RunFilterPass(
      c, kMakeContrastCurve, {1},
      {{48, c.GetWord(0)}, {64, c.GetWord(1)}, {80, c.GetWord(2)}, {96, c.GetWord(3)}},
      {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3)});
}

// --- Colours

Result MapChroma(const OperationCall& c) {
  // These are fixed for all three operations, so a call has no parameters. The operation number
  // goes along to tell 30, 53 and 54 apart.
  constexpr f32 kParameters[] = {0.5859375f, 0.75f, 0.2f, 0.6f, 0.7f};
  return RunChromaLookup(c.device, c.GetPlane(0, 1), c.GetPlane(1, 1), c.GetPlane(2), c.GetPlane(1),
                         c.GetWhole(1, 1), {}, c.operation, kParameters);
}

// The values follow on from 36, so chroma is 37 and packed is 38. They have to agree with the
// numbers in kRows.
enum ProcAmpOperation : u32 { kAdjustLuma = 36, kAdjustChroma, kAdjustPacked };

// Hands over whole surfaces where Adjust below picks planes itself. The same rectangle serves as
// source and target, so nothing is scaled, and for chroma it is measured on plane 1 of the source.
Result AdjustWithKernel(const OperationCall& c) {
  const auto launch = c.operation == kAdjustLuma     ? LaunchProcAmpY
                      : c.operation == kAdjustChroma ? LaunchProcAmpUV
                                                     : LaunchProcAmpYUY2;
  const FloatRect rect = c.GetWhole(1, c.operation == kAdjustChroma);
  const f32 procAmp[] = {c.GetFloat(0), c.GetFloat(1), c.GetFloat(2), c.GetFloat(3)};
  return launch(c.device, procAmp, c.surfaces[0], c.surfaces[1], rect, rect);
}

Result Adjust(const OperationCall& c) {
  // The comparison gives 1 for chroma and 0 otherwise, which is used directly as the plane index.
  const u32 plane = c.operation == kAdjustChroma;
  SurfaceBase *const to = c.GetPlane(0, plane), *const from = c.GetPlane(1, plane);
  const FloatRect rect = c.GetWhole(1, plane);
  const f32 procAmp[] = {c.GetFloat(0), c.GetFloat(1), c.GetFloat(2), c.GetFloat(3)};
  // Packed pixels have to be dealt with first: their plane index is 0 too, so they would otherwise
  // be drawn as luma.
  if (c.operation == kAdjustPacked) {
    return ProcAmpShaderPass::RenderYuy2(c.device, procAmp, to, from, rect, rect);
  }
  const auto render = plane == 0 ? ProcAmpShaderPass::RenderLuma : ProcAmpShaderPass::RenderChroma;
  return render(c.device, procAmp, to, from, rect, rect);
}

Result ApplyGamma(const OperationCall& c) {
  const std::span<VideoResource* const> s = c.surfaces;
  // Reads only the fifth float, which is why the row wants 20 bytes although the four before it
  // are not used here.
  return LaunchGamma(c.device, {s[0], 0}, {s[1], 0}, s[2], s[3], c.GetFloat(4), {s[4], 0},
                     {s[5], 0});
}

Result GatherColors(const OperationCall& c) {
  SurfaceBase *const luma = c.GetPlane(1), *const chroma = c.GetPlane(1, 1);
  // Measured as R32I, an element covers four bytes of luma, so a line of 1920 pixels is 480 wide
  // and needs 15 groups.
  const PlaneSize size(luma, R32I);
  const u32 rows = size.height / 2;
  // Besides the sizes the program gets the last valid positions: 479 for a width of 480, and 539
  // for the chroma rows of 1080 lines.
  return RunFilterPass(c, kGatherColors, {DivideUp(size.width, 32), DivideUp(rows, 8)},
                       ConstantWords()
                           .AddSize(16, size.width, rows)
                           .AddSize(48, size.width, size.height)
                           .Add(96, size.width - 1)
                           .Add(128, (size.height - 1) / 2),
                       {luma, chroma, c.GetPlane(0)});
}

Result CountColors(const OperationCall& c) {
  return RunFilterPass(c, kCountColors, {3}, {{32, c.GetWord(0)}}, {c.GetPlane(1), c.GetPlane(0)});
}

Result ModelColors(const OperationCall& c) {
  return RunFilterPass(c, kModelColors, {1}, {{64, c.GetWord(0)}},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3), c.GetPlane(4),
                        c.GetPlane(5), c.GetPlane(6)});
}

// The surfaces are bound in the order 0, 1, 3, 4, 2. The grid is fixed at 4 by 32 groups, whatever
// the size of the table.
Result MakeColorTable(const OperationCall& c) {
  SurfaceBase* const table = c.GetPlane(0);
  return RunFilterPass(c, kMakeColorTable, {4, 32},
                       {{32, 1u}, {48, PlaneSize(table, R32I).pitch}, {64, c.GetWord(0)}},
                       {table, c.GetPlane(1), c.GetPlane(3), c.GetPlane(4), c.GetPlane(2)});
}

Result EnhanceColors(const OperationCall& c) {
  SurfaceBase *const to = c.GetPlane(0), *const toChroma = c.GetPlane(0, 1);
  const PlaneSize size(c.GetPlane(1), R8);
  // Rounded up for the groups and for the word at 272, while the sizes at 112 and 144 round down.
  // A width of 1922 gives 481 here and 480 there.
  const u32 quads = DivideUp(size.width, 4);
  // For 1920 by 1080 there are 60 by 68 groups: 480 quads by 8, and 540 pairs of lines by 8.
  // Chroma comes before luma among the surfaces, for the output and the source alike.
  return RunFilterPass(c, kEnhanceColors,
                       {DivideUp(quads, 8), DivideUp(DivideUp(size.height, 2), 8)},
                       ConstantWords()
                           .AddSize(112, size.width / 4, size.height / 2)
                           .AddSize(144, size.width / 4, size.height)
                           .Add(176, 1u)
                           .Add(192, 1u)
                           .Add(208, 1u)
                           .Add(224, PlaneSize(toChroma, R32I).pitch)
                           .Add(240, PlaneSize(to, R32I).pitch)
                           .Add(272, quads)
                           .Add(304, (size.height + 3) / 2),
                       {toChroma, to, c.GetPlane(1, 1), c.GetPlane(1), c.GetPlane(2), c.GetPlane(3),
                        c.GetPlane(4), c.GetPlane(5), c.GetPlane(6)});
}

// The grid is fixed and there are no constants, so nothing depends on the size of the surfaces.
Result MakeRegionTables(const OperationCall& c) {
  return RunFilterPass(c, kMakeRegionTables, {32, 32}, {},
                       {c.GetPlane(0), c.GetPlane(1), c.GetPlane(2)});
}

Result CorrectChroma(const OperationCall& c) {
  SurfaceBase *const luma = c.GetPlane(0), *const chroma = c.GetPlane(0, 1);
  // Measured in bytes, so that width / 4 is the number of 4-byte units in a line of chroma. The
  // luma of the output is bound as well, and its pitch is passed in bytes.
  const PlaneSize size(chroma, R8);
  return RunFilterPass(c, kCorrectChroma, {size.width / 32, size.height / 8},
                       {{80, PlaneSize(luma, R8).pitch},
                        {96, size.width / 4},
                        {112, size.height},
                        {128, c.GetWord(0)}},
                       {luma, chroma, c.GetPlane(1, 1)});
}

constexpr auto kWithKernels = OperationCondition::PrefersKernels;
constexpr auto kMatrix = OperationMatrix::FromBt709Full;

// A row holds the number, the surfaces, the parameter bytes and the function. Bit n of twoPlanes
// stands for surface n: 0b10 for operation 19 means that only the source needs chroma. Operations
// 36 to 38 have two rows, and the one with a condition comes first, so that the plain one is what
// remains when kernels are not preferred.
constexpr OperationRow kRows[] = {
    {10, 3, 0, Measure},
    {11, 4, 0, Measure},
    {12, 3, 0, Measure},
    {13, 4, 0, Measure},
    {14, 3, 0, Measure},
    {15, 10, 0, MergeHistograms},
    {16, 16, 0, MergeHistograms},
    {17, 4, 4, MapLuma},
    {18, 2, 4, ScaleChroma, {.twoPlanes = 0b11}},
    {19, 3, 48, MapInRgb, {.twoPlanes = 0b10, .matrix = kMatrix}},
    {20, 3, 48, MapInRgb, {.twoPlanes = 0b11, .matrix = kMatrix}},
    {30, 3, 0, MapChroma, {.twoPlanes = 0b11}},
    {36, 2, 16, AdjustWithKernel, {.condition = kWithKernels}},
    {36, 2, 16, Adjust},
    {37, 2, 16, AdjustWithKernel, {.twoPlanes = 0b11, .condition = kWithKernels}},
    {37, 2, 16, Adjust, {.twoPlanes = 0b11}},
    {38, 2, 16, AdjustWithKernel, {.condition = kWithKernels}},
    {38, 2, 16, Adjust},
    {53, 3, 0, MapChroma, {.twoPlanes = 0b11}},
    {54, 3, 0, MapChroma, {.twoPlanes = 0b11}},
    {55, 2, 0, GatherColors, {.twoPlanes = 0b10}},
    {56, 2, 4, CountColors},
    {57, 7, 4, ModelColors},
    {58, 5, 4, MakeColorTable},
    {59, 7, 0, EnhanceColors, {.twoPlanes = 0b11}},
    {60, 3, 0, MakeRegionTables},
    {106, 2, 0, CountPictureLuma},
    {107, 4, 0, MapAndCountLuma},
    {108, 2, 4, ScaleChromaOfPicture, {.twoPlanes = 0b11}},
    {109, 4, 16, MakeContrastCurve},
    {141, 2, 4, CorrectChroma, {.twoPlanes = 0b11}},
    {182, 6, 20, ApplyGamma},
    {342, 2, 36, ScaleChromaOfPicture, {.twoPlanes = 0b11}}};

}  // namespace

// The table has static storage, so the span stays valid as long as the program runs.
std::span<const OperationRow> GetColorOperations() { return kRows; }

}  // namespace roz
