/*
 * Scales pictures and planes in two ways. The operations in the table read integer rectangles and
 * hand the work to a VideoScaler, with the filter named by parameter word 8. The two
 * BuildPassChain functions are called directly, read rectangles as floats and draw with filter
 * weights from a texture that RunWithWeights creates for that one call and destroys afterwards.
 * They check surfaces and parameters themselves before anything is created.
 */
#include "vp/operations/scaling_operations.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/video/color_conversion.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_draws.h"
#include "shader/operations/scaling_filter_weights.h"
#include "shader/pipeline/point_sampling.h"
#include "vp/kernels/kernel_geometry.h"
#include "vp/operations/operation_rects.h"
#include "vp/operations/operation_row.h"
#include "vp/scale/filter_table.h"
#include "vp/scale/video_scaler.h"

namespace roz {
namespace {

// A value outside the list is no error here but becomes kFilterAdaptive. ScalePlane relies on
// this: it compares the result with the one filter it accepts.
i32 GetFilter(const PipelineCall& call) {
  constexpr i32 kKnown[] = {kFilter2x2, kFilter4x4, kFilter8x4, kFilter8x8};
  const i32 filter = i32(call.GetWord(8));
  return std::ranges::find(kKnown, filter) != std::end(kKnown) ? filter : kFilterAdaptive;
}

// Also to RGB, if the last parameter says so.
Result Scale(const PipelineCall& call) {
  const OperationRects rects = OperationRects::FromIntegers(call);
  VideoResource *const to = call.surfaces[0], *const from = call.surfaces[1];
  VideoScaler scaler;
  // Word 9 is the last of the 40 bytes that the table asks for. Zero keeps NV12, and any other
  // value converts to RGB with the BT.601 matrix.
  if (call.GetWord(9) == 0) {
    return scaler.ScaleNv12(call.device, to, from, rects.to, rects.from, GetFilter(call));
  }
  const ColorConversionMatrix matrix(call.device, kMatrixFromBt601, nullptr, true, false);
  return scaler.ScaleNv12ToRgb(call.device, to, from, rects.to, rects.from, matrix,
                               GetFilter(call));
}

// Luma has eight taps, chroma four.
Result ScalePlane(const PipelineCall& call) {
  constexpr u32 kLuma = 355;
  const OperationRects rects = OperationRects::FromIntegers(call);
  const bool isLuma = call.operation == kLuma;
  // The tap count is fixed by the operation, so the filter parameter can't choose another one; a
  // request that names a different filter fails instead of being scaled differently.
  if (GetFilter(call) != (isLuma ? kFilter8x8 : kFilter4x4)) return kResultFailed;
  VideoScaler scaler;
  const auto scale = isLuma ? &VideoScaler::PolyphaseLuma : &VideoScaler::PolyphaseChroma;
  return (scaler.*scale)(call.device, call.surfaces[0], call.surfaces[1], rects.to, rects.from);
}

// Operations 168 to 177 behave alike, as Scale never looks at the number. They need 40 bytes
// because Scale reads word 9; ScalePlane stops at word 8 and needs 36.
constexpr auto MakeScaling(u16 id) { return OperationRow{id, 2, 40, Scale, {}, true}; }

constexpr OperationRow kRows[] = {MakeScaling(168),
                                  MakeScaling(169),
                                  MakeScaling(170),
                                  MakeScaling(171),
                                  MakeScaling(172),
                                  MakeScaling(173),
                                  MakeScaling(174),
                                  MakeScaling(175),
                                  MakeScaling(176),
                                  MakeScaling(177),
                                  {355, 2, 36, ScalePlane, {}, true},
                                  {356, 2, 36, ScalePlane, {}, true}};

}  // namespace

std::span<const OperationRow> GetScalingOperations() { return kRows; }

// --- Weights out of a texture

namespace {

enum class Weights { Cubic, ForSizes };

// draw(weights, rects)
template <typename Draw>
Result RunWithWeights(const PipelineCall& call, Weights weights, Draw draw) {
  const OperationRects rects = OperationRects::FromFloats(call);
  const FloatRect &to = rects.to, &from = rects.from;
  // Also keeps the divisions below from having a zero divisor.
  if (!HasExtent(to) || !HasExtent(from)) return kResultFailed;
  VideoResource* texture = nullptr;
  Result result = CreateCubicWeightTexture(call.device, &texture);
  if (result == kResultOk && weights == Weights::ForSizes) {
    // The factors are output over input: from 960 to 1920 wide gives 2, from 1920 to 960 gives
    // 0.5.
    result =
        FillSincFilterTable(call.device, texture, (to.right - to.left) / (from.right - from.left),
                            (to.bottom - to.top) / (from.bottom - from.top), 0);
  }
  if (result == kResultOk) result = draw(PlaneOf(texture, kFrame, 0), rects);
  // Reached after a failed fill or draw too, so that the texture doesn't leak.
  if (texture != nullptr) call.device->DestroyResource(texture);
  return result;
}

// The count is in words of four bytes: 11 words need at least 44 bytes, and more is accepted. The
// number of surfaces must match exactly.
bool HasAll(const PipelineCall& call, u32 parameterWords) {
  return call.surfaces.size() == 3 && call.parameters != nullptr &&
         call.parameterBytes >= 4 * parameterWords;
}

}  // namespace

Result BuildPassChainSingle(const PipelineCall& call) {
  if (!HasAll(call, 11)) return kResultFailed;
  // The float is truncated before the test, so 1.9 counts as 1 and picks the cubic weights, while
  // 0.9 becomes 0 and fails.
  const i32 weights = TruncateTo<i32>(call.GetFloat(10));
  SurfaceBase *const to = call.GetPlane(0), *const from = call.GetPlane(1);
  if (weights < 1 || weights > 2 || to == nullptr || from == nullptr) return kResultFailed;
  return RunWithWeights(call, weights == 1 ? Weights::Cubic : Weights::ForSizes,
                        [&](SurfaceBase* texture, const OperationRects& rects) {
                          return ScaleYuvPlaneCubic(call.device, to, from, texture, rects.to,
                                                    rects.from);
                        });
}

Result BuildPassChainDual(const PipelineCall& call, const ColorConversionMatrix& matrix) {
  if (!HasAll(call, 20)) return kResultFailed;
  const f32 weights = call.GetFloat(19);
  SurfaceBase *const to = call.GetPlane(0), *const luma = call.GetPlane(1),
                     *const chroma = call.GetPlane(1, 1);
  // Unlike in BuildPassChainSingle the float is compared as it is, so 1.9 fails here.
  if ((weights != 1 && weights != 2) || to == nullptr || chroma == nullptr) return kResultFailed;
  // It has to be a named local: it then lives until the return expression is done, and the draw
  // happens inside that expression.
  const PointSampling pointSampling(call.device);  // the weights are the filter
  return RunWithWeights(call, weights == 1 ? Weights::Cubic : Weights::ForSizes,
                        [&](SurfaceBase* texture, const OperationRects& rects) {
                          return ConvertNv12ByMatrixCubic(
                              call.device, to, luma, chroma, texture, luma->format, chroma->format,
                              rects.to, rects.from, matrix, TruncateTo<u32>(call.GetFloat(10)),
                              call.GetFloat(16));
                        });
}

}  // namespace roz
