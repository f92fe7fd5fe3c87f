/*
 * Scales pictures by draws or by kernels and lists the functions for it in kRows, with what each
 * one needs. The handler checks a call against its row before the function runs, so the functions
 * read surfaces and parameters directly, and a row has to change along with its function.
 * Rectangles come from the parameters, as floats or integers, or cover whole planes. Where weights
 * are needed, they are filled into a work surface first, and the draw then reads them from there.
 */
#include <algorithm>

#include "core/video/color_conversion.h"
#include "shader/operations/color_conversion_draws.h"
#include "shader/operations/scaling_draws.h"
#include "vp/hdr/matrix_buffer.h"
#include "vp/scale/filter_table.h"
#include "vp/scale/video_scaler.h"
#include "vp/steps/conversion_kernels.h"
#include "vp/steps/kernel_geometry.h"
#include "vp/steps/scaling_kernels.h"
#include "vp/test_channel/operation_row.h"

// Pictures that change their size. The first surface is the output.
namespace roz {
namespace {

// --- Between two texels

// scale(to, from, toRect, fromRect), for the first plane and, in NV12, for the second one.
template <typename Scale>
Result ScalePlanes(const OperationCall& c, Scale scale) {
  // The source is at 0 to 3 and the output at 5 to 8: 0, 1080, 0, 1920, a skipped word, then 0,
  // 540, 0, 960 halves a picture of 1920 by 1080.
  const OperationRects rects = OperationRects::FromFloats(c);
  const Result result = scale(c.GetPlane(0), c.GetPlane(1), rects.to, rects.from);
  if (result != kResultOk || c.surfaces[1]->format != ResourceFormat::NV12) return result;
  SurfaceBase *const to = c.GetPlane(0, 1), *const from = c.GetPlane(1, 1);
  // Row 21 marks no planes, so the output may have only one. This shows only after the first plane
  // has been scaled, and the call fails then.
  if (to == nullptr) return kResultFailed;
  return scale(to, from, to->ScaleRectToSurface(rects.to), from->ScaleRectToSurface(rects.from));
}

Result ScaleWithKernel(const OperationCall& c) {
  return ScalePlanes(c, [&](SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                            const FloatRect& fromRect) {
    return LaunchCopyBlit(c.device, to, from, toRect, fromRect);
  });
}

Result Scale(const OperationCall& c) {
  // Index 10 is the last one read and ends at byte 44, the size row 21 asks for.
  const u32 rotation = TruncateTo<u32>(c.GetFloat(10));
  return ScalePlanes(c, [&](SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                            const FloatRect& fromRect) {
    return ConversionDraws::RenderRgb(c.device, to, from, {toRect, fromRect, rotation}, to->format,
                                      from->format);
  });
}

// --- With weights out of a texture. The caller gives a third surface, which isn't used

Result ScaleCubic(const OperationCall& c) {
  WorkSurface weights;
  const Result result = FillCubicFilterTable(c.device, &weights);
  if (result != kResultOk) return result;
  const FloatRect toRect = c.GetWhole(0), fromRect = c.GetWhole(1);
  return c.operation == 47
             ? ScaleRgbCubic(c.device, c.GetPlane(0), c.GetPlane(1), weights.GetPlane(), toRect,
                             fromRect)
             : ConvertNv12ToRgbCubic(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1),
                                     weights.GetPlane(), toRect, fromRect, 0);
}

// Cubic weights, or those for the change of the size.
Result FillWeights(const OperationCall& c, bool areCubic, const OperationRects& rects,
                   WorkSurface* weights) {
  const FloatRect &to = rects.to, &from = rects.from;
  // An empty source would make the divisions below divide by zero. The ratios are output over
  // source: 1920 to 960 gives 0.5, and 540 to 1080 gives 2.
  if (!HasExtent(to) || !HasExtent(from)) return kResultFailed;
  if (areCubic) return FillCubicFilterTable(c.device, weights);
  return FillSincFilterTable(c.device, weights, (to.right - to.left) / (from.right - from.left),
                             (to.bottom - to.top) / (from.bottom - from.top), 0);
}

Result ScalePlaneByWeights(const OperationCall& c) {
  enum : i32 { kCubic = 1, kForSizes = 2 };
  const i32 kind = TruncateTo<i32>(c.GetFloat(10));
  // The fraction is gone by now, so 1.5 counts as cubic here, while ConvertByWeights compares the
  // float itself and refuses it.
  if (kind != kCubic && kind != kForSizes) return kResultFailed;
  const OperationRects rects = OperationRects::FromFloats(c);
  WorkSurface weights;
  const Result result = FillWeights(c, kind == kCubic, rects, &weights);
  if (result != kResultOk) return result;
  return ScaleYuvPlaneCubic(c.device, c.GetPlane(0), c.GetPlane(1), weights.GetPlane(), rects.to,
                            rects.from);
}

Result ConvertByWeights(const OperationCall& c) {
  constexpr f32 kCubic = 1, kForSizes = 2;
  // The kind is in parameter 19, which ends at byte 80, the size row 40 asks for. Parameters 12 to
  // 15 and 17 have already gone into c.matrix; 10 and 16 go to the draw.
  const f32 kind = c.GetFloat(19);
  if (kind != kCubic && kind != kForSizes) return kResultFailed;
  const OperationRects rects = OperationRects::FromFloats(c);
  WorkSurface weights;
  const Result result = FillWeights(c, kind == kCubic, rects, &weights);
  if (result != kResultOk) return result;
  SurfaceBase *const luma = c.GetPlane(1), *const chroma = c.GetPlane(1, 1);
  // c.matrix can be dereferenced because row 40 asks for OnlyCallers; without that option it would
  // be null.
  return ConvertNv12ByMatrixCubic(c.device, c.GetPlane(0), luma, chroma, weights.GetPlane(),
                                  luma->format, chroma->format, rects.to, rects.from, *c.matrix,
                                  TruncateTo<u32>(c.GetFloat(10)), c.GetFloat(16));
}

// --- Strong reductions

Result Reduce(const OperationCall& c) {
  // Operation 65 works on the second plane of both pictures, which its row demands with 0b11; 62
  // works on the first. The third surface gives its first plane either way.
  const u32 plane = c.operation == 65 ? 1 : 0;
  const auto reduce = plane == 0 ? ReduceLuma : ReduceChroma;
  return reduce(c.device, c.GetPlane(0, plane), c.GetPlane(1, plane), c.GetPlane(2),
                c.GetWhole(0, plane), c.GetWhole(1, plane), 0);
}

Result ReduceLast(const OperationCall& c) {
  const ReductionTuning tuning = {c.GetFloat(0), c.GetFloat(1)};
  if (c.operation == 63) {
    // Source and output share one rectangle, so this step keeps the size. It is taken from the
    // output for 63 and from the first source plane for 64.
    const FloatRect rect = c.GetWhole(0);
    return FinishReduction(c.device, c.GetPlane(0), c.GetPlane(1), rect, rect, 0, tuning);
  }
  const FloatRect rect = c.GetWhole(1);
  return FinishReductionToYuy2(c.device, c.GetPlane(0), c.GetPlane(1), c.GetPlane(1, 1), rect, rect,
                               0, tuning);
}

// --- As the processor scales videos

i32 GetFilter(const OperationCall& c) {
  constexpr i32 kKnown[] = {kFilter2x2, kFilter4x4, kFilter8x4, kFilter8x8};
  const i32 filter = i32(c.GetWord(8));
  // An unknown number doesn't fail here; it becomes kFilterAdaptive.
  return std::ranges::find(kKnown, filter) != std::end(kKnown) ? filter : kFilterAdaptive;
}

// Also to RGB, if the last parameter says so.
Result ScaleVideo(const OperationCall& c) {
  const OperationRects rects = OperationRects::FromIntegers(c);
  VideoResource *const to = c.surfaces[0], *const from = c.surfaces[1];
  VideoScaler scaler;
  if (c.GetWord(9) == 0) {
    return scaler.ScaleNv12(c.device, to, from, rects.to, rects.from, GetFilter(c));
  }
  // Made here and not through the row's matrix option, so the handler writes nothing back into the
  // caller's parameters.
  const ColorConversionMatrix matrix(c.device, kMatrixFromBt601, nullptr, true, false);
  return scaler.ScaleNv12ToRgb(c.device, to, from, rects.to, rects.from, matrix, GetFilter(c));
}

// Luma has eight taps, chroma four.
Result ScaleVideoPlane(const OperationCall& c) {
  constexpr u32 kLuma = 355;
  const OperationRects rects = OperationRects::FromIntegers(c);
  const bool isLuma = c.operation == kLuma;
  // The number must fit the plane: 355 runs only with kFilter8x8, 356 only with kFilter4x4, and
  // numbers unknown to GetFilter are refused.
  if (GetFilter(c) != (isLuma ? kFilter8x8 : kFilter4x4)) return kResultFailed;
  VideoScaler scaler;
  const auto scale = isLuma ? &VideoScaler::PolyphaseLuma : &VideoScaler::PolyphaseChroma;
  return (scaler.*scale)(c.device, c.surfaces[0], c.surfaces[1], rects.to, rects.from);
}

// --- Twice the size, along edges

constexpr f32 kSlope = 33, kOffset = 199.5f;

Result ScaleUpwards(const OperationCall& c) {
  return LaunchDirVertScale(c.device, c.surfaces[0], c.surfaces[1], kSlope, kOffset);
}

// The output lies on its side.
Result ScaleSideways(const OperationCall& c) {
  VideoResource* const to = c.surfaces[0];
  f32 rows[12];
  ColorConversionMatrix(c.device, kMatrixFromBt601, nullptr, true, false)
      .GetWithScaledOffsets(rows);
  MatrixBuffer matrix;
  const Result result = matrix.Write(c.device, rows);
  if (result != kResultOk) return result;
  // Height and width change places in the rectangle: an output 1080 wide and 1920 high gives one
  // of 1920 by 1080.
  return LaunchDirHorzScaleCsc(c.device, to, c.surfaces[1], c.surfaces[2], matrix.Get(),
                               {.toRect = FloatRect::FromSize(to->height, to->width),
                                .slope = kSlope,
                                .offset = kOffset,
                                .bilinear = 1});
}

// The numbers made with this behave alike, as ScaleVideo doesn't look at c.operation. It reads
// four words for each rectangle, the filter at 8 and the conversion at 9, together 40 bytes.
// Surfaces after the second are accepted but not read.
constexpr OperationRow MakeVideoScaling(u16 id) {
  return {id, 2, 40, ScaleVideo, {.mostSurfaces = OperationRow::kAnyNumber}};
}

// The kernel row of 21 has to precede the plain one, which has no condition and would hide it.
constexpr OperationRow kRows[] = {
    {21, 2, 44, ScaleWithKernel, {.condition = OperationCondition::PrefersKernels}},
    {21, 2, 44, Scale},
    {40,
     3,
     80,
     ConvertByWeights,
     {.twoPlanes = 0b10, .samplesPoints = true, .matrix = OperationMatrix::OnlyCallers}},
    {41, 3, 44, ScalePlaneByWeights},
    {47, 3, 0, ScaleCubic},
    {49, 3, 0, ScaleCubic, {.twoPlanes = 0b10, .samplesPoints = true}},
    {62, 3, 0, Reduce},
    {63, 2, 8, ReduceLast},
    {64, 2, 8, ReduceLast, {.twoPlanes = 0b10}},
    {65, 3, 0, Reduce, {.twoPlanes = 0b11}},
    MakeVideoScaling(168),
    MakeVideoScaling(169),
    MakeVideoScaling(170),
    MakeVideoScaling(171),
    MakeVideoScaling(172),
    MakeVideoScaling(173),
    MakeVideoScaling(174),
    MakeVideoScaling(175),
    MakeVideoScaling(176),
    MakeVideoScaling(177),
    {196, 2, 0, ScaleUpwards},
    {197, 3, 0, ScaleSideways},
    {355, 2, 36, ScaleVideoPlane, {.mostSurfaces = OperationRow::kAnyNumber}},
    {356, 2, 36, ScaleVideoPlane, {.mostSurfaces = OperationRow::kAnyNumber}}};

}  // namespace

std::span<const OperationRow> GetScalingOperations() { return kRows; }

}  // namespace roz
