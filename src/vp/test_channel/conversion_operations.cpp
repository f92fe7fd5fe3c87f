/*
 * Fills surfaces and converts pictures between RGB and the layouts of YUV, or copies planes
 * unchanged. The table leads from an operation number to a function, with a kernel version ahead
 * of the shader version where there are both. A function picks the planes that the layout calls
 * for, sets rectangles or group counts and starts the work. Most conversions cover the whole
 * source without scaling; only operation 39 takes its rectangles from the parameters.
 */
#include <algorithm>

#include "shader/operations/color_conversion_draws.h"
#include "shader/operations/plane_shaders.h"
#include "shader/operations/scaling_draws.h"
#include "shader/operations/surface_draws.h"
#include "vp/steps/conversion_kernels.h"
#include "vp/test_channel/filter_pass.h"

// Pictures in another format or layout. The first surface is the output.
namespace roz {
namespace {

using enum SurfaceFormat;

Result Fill(const OperationCall& c) {
  // The colour word is read in the format of the output itself, so the same word means different
  // colours on different surfaces.
  SurfaceBase* const to = c.GetPlane(0);
  return FillRect(c.device, to, c.GetWhole(0), to->format, c.GetWord(0));
}

// --- To RGB

Result ConvertToRgbWithKernel(const OperationCall& c) {
  // The rectangles come from floats at the start of the parameters. The float at index 16 lies at
  // byte 64, within the 72 bytes that the row demands.
  const OperationRects rects = OperationRects::FromFloats(c);
  return LaunchYuvToRgb(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1), rects.to,
                        rects.from, *c.matrix, c.GetFloat(16));
}

Result ConvertToRgb(const OperationCall& c) {
  const OperationRects rects = OperationRects::FromFloats(c);
  // Unlike the kernel version this one also uses the float at index 10, turned into an integer.
  return ConversionDraws::FromNv12(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1),
                                   {rects.to, rects.from, TruncateTo<u32>(c.GetFloat(10))},
                                   *c.matrix, c.GetFloat(16));
}

Result ConvertWhole(const OperationCall& c) {
  const FloatRect rect = c.GetWhole(1);
  SurfaceBase *const to = c.GetPlane(0), *const luma = c.GetPlane(1);
  SurfaceBase *const second = c.GetPlane(1, 1), *const third = c.GetPlane(1, 2);
  // Operations 42 and 43 take no matrix and no parameters. What is left is 61, which uses the
  // matrix of its row and the first float.
  if (c.operation == 42) return ConvertNv12ToRgb(c.device, to, luma, second, rect, rect, 0);
  if (c.operation == 43) return ConvertYv12ToRgb(c.device, to, luma, second, third, rect, rect, 0);
  SurfaceBase* const planes[] = {luma, second, third};
  return ConversionDraws::FromThreePlanes(c.device, to, planes, {rect, rect}, *c.matrix,
                                          c.GetFloat(0));
}

// --- Between layouts of YUV

Result ConvertToYuy2WithKernel(const OperationCall& c) {
  const FloatRect rect = c.GetWhole(1);
  return LaunchNv12ToYuy2Conversion(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1), rect,
                                    rect);
}

Result ConvertToYuy2(const OperationCall& c) {
  const FloatRect rect = c.GetWhole(1);
  return ConvertNv12ToYuy2(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1), rect, rect, 0);
}

// An element of the source holds two pixels.
Result ConvertFromYuy2WithKernel(const OperationCall& c) {
  FloatRect rect = c.GetWhole(1);
  // The rectangle is used for source and target, and both are counted in pixels: a plane 960
  // elements wide gives a right edge of 1920.
  rect.right *= 2;
  return LaunchYuy2ToNv12Conversion(c.device, c.GetPlane(0), c.GetPlane(0, 1), c.GetPlane(1), rect,
                                    rect, ConvertedLines::All);
}

Result ConvertFromYuy2(const OperationCall& c) {
  // Measured in bytes, the source has two for each pixel, so from.width / 2 is the width in
  // pixels. A line of 3840 bytes is 1920 pixels and takes 60 groups of 32.
  const PlaneSize from(c.GetPlane(1), R8), to(c.GetPlane(0), R32I);
  // Only the first plane of the output is bound. The product of pitch and height tells the program
  // where the elements after the luma lines begin: 512 elements a line and 1080 lines give 552960.
  return RunFilterPass(c, kConvertPackedToNv12,
                       {DivideUp(from.width / 2, 32), DivideUp(from.height, 32)},
                       ConstantWords()
                           .Add(0, PlaneSize(c.GetPlane(1), RGBA32I).pitch)
                           .AddRow(16, to.pitch, to.pitch * to.height, from.width / 2, from.height),
                       {c.GetPlane(0), c.GetPlane(1)});
}

Result SeparateChroma(const OperationCall& c) {
  // Measured on the interleaved chroma of the source. Planes 1 and 2 of the output each get one
  // component, and its luma is left as it is.
  const FloatRect rect = c.GetWhole(1, 1);
  return SplitChroma(c.device, c.GetPlane(0, 1), c.GetPlane(0, 2), c.GetPlane(1, 1), rect, rect, 0);
}

// --- Planes as they are

// A group for each 16 bytes that both have; the constants count those of the source.
Result CopyPlane(const OperationCall& c) {
  const PlaneSize size(c.GetPlane(1), R8), from(c.GetPlane(1), RGBA32I), to(c.GetPlane(0), RGBA32I);
  // Stays at the full source size even if fewer groups run. With 120 elements a line in the source
  // and 100 in the output, 100 groups run across and 120 are counted. The smaller size keeps the
  // pass inside both planes.
  const ThreadGrid counted = {from.width, from.height, 1, 1};
  return RunFilterPass(
      c, kCopyPlane, {std::min(to.width, from.width), std::min(to.height, from.height)},
      ConstantWords().AddSize(0, size.width, size.height).Add(40, 1u).Add(48, to.pitch),
      {c.GetPlane(0), c.GetPlane(1)}, &counted);
}

// Luma, then chroma: into planes of their own, or both into packed pixels.
Result ConvertPlanes(const OperationCall& c) {
  constexpr u32 kPlanes = 189, kPackedLuma = 190, kPackedChroma = 191;
  // True for 190 and 191, which do the same here: either number runs both packed shaders, one for
  // luma and one for chroma.
  const bool isPacked = c.operation != kPlanes;
  SurfaceBase* const toLuma = c.GetPlane(0);
  // A packed output may have a single plane, and then both shaders draw into that one. For 189 the
  // second plane is required, as its row says.
  SurfaceBase* const toChroma = isPacked && c.GetPlane(0, 1) == nullptr ? toLuma : c.GetPlane(0, 1);
  // Holds the luma size of the source and serves both shaders, chroma included, so it is written
  // once. Each later step runs only if the one before it succeeded.
  ConstantBlock threads;
  Result result =
      threads.WriteThreads(c.device, {.width = c.GetWidth(1), .height = c.GetHeight(1)});
  if (result == kResultOk) {
    result = RunPlaneShader(c.device, isPacked ? kPackedLuma : kPlanes, toLuma,
                            isPacked ? RGBA8 : R8, c.GetPlane(1), R8, threads.GetPlane());
  }
  if (result == kResultOk) {
    result = RunPlaneShader(c.device, isPacked ? kPackedChroma : kPlanes, toChroma,
                            isPacked ? RGBA8 : RG8, c.GetPlane(1, 1), RG8, threads.GetPlane());
  }
  return result;
}

Result FillHalf(const OperationCall& c) {
  return RunHalfHeightPlaneShader(c.device, c.GetPlane(0), c.GetPlane(1));
}

constexpr auto kFrom143 = OperationCondition::PrefersKernelsFrom143;
constexpr auto kCallers = OperationMatrix::Callers;
constexpr auto kBt601 = OperationMatrix::FromBt601;
// A pointer to a member: rows name the feature that they need, and it can be looked up in
// whichever Gpu is in use.
constexpr bool Gpu::*kKernels = &Gpu::hasKernels;

// Bit n of twoPlanes or threePlanes stands for surface n, so 50 takes two planes from the source
// and gives three. Operations 189 to 192 need kernels and have no second row to fall back on.
constexpr OperationRow kRows[] = {
    {39,
     2,
     72,
     ConvertToRgbWithKernel,
     {.twoPlanes = 0b10, .matrix = kCallers, .condition = kFrom143}},
    {39, 2, 72, ConvertToRgb, {.twoPlanes = 0b10, .matrix = kCallers}},
    {42, 2, 0, ConvertWhole, {.twoPlanes = 0b10, .samplesPoints = true}},
    {43, 2, 0, ConvertWhole, {.threePlanes = 0b10, .samplesPoints = true}},
    {45, 1, 4, Fill},
    {50, 2, 0, SeparateChroma, {.twoPlanes = 0b10, .threePlanes = 0b01}},
    {51, 2, 0, ConvertToYuy2WithKernel, {.twoPlanes = 0b10, .condition = kFrom143}},
    {51, 2, 0, ConvertToYuy2, {.twoPlanes = 0b10, .samplesPoints = true}},
    {61, 2, 48, ConvertWhole, {.threePlanes = 0b10, .samplesPoints = true, .matrix = kBt601}},
    {72, 2, 0, CopyPlane},
    {104, 2, 0, ConvertFromYuy2WithKernel, {.twoPlanes = 0b01, .condition = kFrom143}},
    {104, 2, 0, ConvertFromYuy2},
    {189, 2, 0, ConvertPlanes, {.twoPlanes = 0b11, .needed = kKernels}},
    {190, 2, 0, ConvertPlanes, {.twoPlanes = 0b10, .needed = kKernels}},
    {191, 2, 0, ConvertPlanes, {.twoPlanes = 0b10, .needed = kKernels}},
    {192, 2, 0, FillHalf, {.needed = kKernels}}};

}  // namespace

std::span<const OperationRow> GetConversionOperations() { return kRows; }

}  // namespace roz
