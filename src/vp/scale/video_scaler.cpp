/*
 * Scales NV12 with filters from weight tables, either through the scaler shaders or through
 * polyphase kernels that do luma and chroma in separate calls. Both ways compare the incoming
 * request with the stored one, prepare again only if it differs or the last preparation failed,
 * and then launch with what is kept. They share request_, isReady_, the layout and the tables, so
 * one object should serve only one way: a request made ready by one would look ready to the other,
 * which then skips its own preparation.
 */
#include "vp/scale/video_scaler.h"

#include "capability/debugtext/debug_text.h"
#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/scale/filter_table.h"
#include "vp/steps/kernel_geometry.h"
#include "vp/steps/scaling_kernels.h"

namespace roz {
namespace {

constexpr u32 kProfileId = 55, kWhite = 0xFFFFFFFF, kBlue = 0x00FF0000;

// Ties a filter to its shader operations and debug names for YUV and RGB targets. Each number
// needs a row in the table of RunScalerShader, which fails without one.
struct Variant {
  i32 filter;
  u32 operation, rgbOperation;
  const char *name, *rgbName;
};

// For RGB this names 176, the operation of the ordinary 4x4 filter, so halving has a shader of its
// own only for NV12 targets.
constexpr Variant kHalvingVariant = {kFilter4x4, 188, 176, "NV12toNV12 4x4 2:1", "NV12toRGB 4x4"};
constexpr Variant kVariants[] = {
    {kFilterAdaptive, 168, 173, "NV12toNV12 ContentAdaptive", "NV12toRGB ContentAdaptive"},
    {kFilter2x2, 172, 177, "NV12toNV12 2x2", "NV12toRGB 2x2"},
    {kFilter4x4, 171, 176, "NV12toNV12 4x4", "NV12toRGB 4x4"},
    {kFilter8x8, 169, 174, "NV12toNV12 8x8", "NV12toRGB 8x8"},
    {kFilter8x4, 170, 175, "NV12toNV12 8x4", "NV12toRGB 8x4"}};

// Gives null for a filter that has no variant, such as -1, 0 or 1, which Scale turns into a
// failure.
const Variant* FindVariant(const ScalerRequest& request) {
  // Has to come first, as a halving request also carries kFilter4x4 and would match the ordinary
  // variant below.
  if (request.isHalfSize != 0) return &kHalvingVariant;
  for (const Variant& variant : kVariants) {
    if (variant.filter == request.filter) return &variant;
  }
  return nullptr;
}

}  // namespace

Result VideoScaler::EnsureBuffers(VideoDevice* device, const ScalerRequest& request) {
  constexpr u32 kFourTapWords = 256, kMatrixWords = 60;
  constexpr ResourceCreateDesc kConstants = {.heapType = kHeapPreferLocal, .accessKind = 2};
  const auto ensure = [&](WorkSurface& surface, u32 words) {
    return surface.Ensure(device, words, 1, ResourceFormat::XRGB8888, kConstants);
  };
  // After a failure the later steps are passed over, so the first error is the one returned.
  Result result = kResultOk;
  // The 2x2 operations, 172 and 177, bind no weight tables. Other filters get all three, even
  // where their shader binds fewer.
  if (request.filter != kFilter2x2) {
    if (result == kResultOk) result = ensure(horizontalTable_, kCoefficientCount);
    if (result == kResultOk) result = ensure(verticalTable_, kCoefficientCount);
    if (result == kResultOk) result = ensure(fourTapTable_, kFourTapWords);
  }
  if (result == kResultOk && request.isRgb != 0) result = ensure(matrix_, kMatrixWords);
  return result;
}

Result VideoScaler::Scale(VideoDevice* device, VideoResource* to, VideoResource* from,
                          const ScalerRequest& request) {
  const Variant* const variant = FindVariant(request);
  SurfacePlanes* const target = to->GetPlaneSet(kFrame);
  SurfacePlanes* const source = from->GetPlaneSet(kFrame);
  // Checked before request_ is touched, so a refused call leaves the prepared state usable for the
  // next one.
  if (variant == nullptr || target == nullptr || source == nullptr || !HasExtent(request.toRect) ||
      !HasExtent(request.fromRect)) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kProfileId);
  // Update stores the new request even if the preparation then fails. isReady_ stays false in that
  // case, so the same request isn't taken for prepared next time.
  if (request_.Update(request)) isReady_ = false;
  Result result = isReady_ ? kResultOk : EnsureBuffers(device, request);
  if (result == kResultOk && !isReady_) result = BuildShaderConstants(device);
  if (result != kResultOk) return result;
  isReady_ = true;

  const bool isRgb = request.isRgb != 0;
  // Tables that the filter doesn't need are passed along too, since RunScalerShader binds only
  // those that its row counts. RGB goes into a single plane, hence no chroma target.
  const ScalerSurfaces surfaces = {.to = target->GetPlane(0),
                                   .toChroma = isRgb ? nullptr : target->GetPlane(1),
                                   .luma = source->GetPlane(0),
                                   .chroma = source->GetPlane(1),
                                   .horizontalTable = horizontalTable_.GetPlane(),
                                   .verticalTable = verticalTable_.GetPlane(),
                                   .fourTapTable = fourTapTable_.GetPlane(),
                                   .matrix = matrix_.GetPlane(),
                                   .threadBlock = threads_.GetPlane(),
                                   .parameterBlock = parameters_.GetPlane()};
  // If the launch fails, isReady_ stays set: the tables still fit the request, and the next call
  // can launch at once.
  result = RunScalerShader(device, isRgb ? variant->rgbOperation : variant->operation, surfaces,
                           request.fromRect, layout_.threads);
  const u32 background = isRgb || request.filter == kFilter4x4 ? kBlue : 0;
  DrawDebugText(device, to, isRgb ? variant->rgbName : variant->name, 10, 10, kWhite, background);
  return result;
}

// The null matrix keeps isRgb at 0, by which Scale picks the NV12 operation and both target
// planes.
Result VideoScaler::ScaleNv12(VideoDevice* device, VideoResource* to, VideoResource* from,
                              const FloatRect& toRect, const FloatRect& fromRect, i32 filter) {
  return Scale(device, to, from, ScalerRequest::Create(device, toRect, fromRect, filter, nullptr));
}

// The matrix values become part of the request, so a new matrix with unchanged sizes also makes
// the scaler prepare again.
Result VideoScaler::ScaleNv12ToRgb(VideoDevice* device, VideoResource* to, VideoResource* from,
                                   const FloatRect& toRect, const FloatRect& fromRect,
                                   const ColorConversionMatrix& matrix, i32 filter) {
  return Scale(device, to, from, ScalerRequest::Create(device, toRect, fromRect, filter, &matrix));
}

Result VideoScaler::RunPolyphase(VideoDevice* device, VideoResource* to, VideoResource* from,
                                 const ScalerRequest& request) {
  // Must precede the ratios, which divide by the target's width and height.
  if (!HasExtent(request.toRect) || !HasExtent(request.fromRect)) return kResultFailed;
  const FilterProfileScope scope(device, kProfileId);
  // The filter tells the planes apart: 8x8 means luma, and anything else is handled as chroma.
  const bool isLuma = request.filter == kFilter8x8;
  const f32 ratioX = request.GetRatioX(), ratioY = request.GetRatioY();
  if (request_.Update(request)) isReady_ = false;
  if (!isReady_) {
    // The layout comes first because it supplies the numbers of taps that the tables are filled
    // for. It is kept with them, and later calls with the same request launch from it.
    layout_ = ScalerLayout::ForKernel(request);
    Result result = EnsureBuffers(device, request);
    // Does nothing once an error is set, so a failed buffer or horizontal table stops the filling
    // and its result is returned.
    const auto fill = [&](WorkSurface& table, u32 taps, f32 ratio) {
      if (result != kResultOk) return;
      result = isLuma ? FillCoefficientTable(device, table.Get(), taps, 32, ratio)
                      : FillWindowedSincTable32(device, table.Get(), taps, ratio);
    };
    fill(horizontalTable_, layout_.tapsAcross, ratioX);
    fill(verticalTable_, layout_.tapsDown, ratioY);
    if (result != kResultOk) return result;
    isReady_ = true;
  }
  const ScalerThreads& threads = layout_.threads;
  // Asks for both shares of local memory, whereas in RunScalerShader the operation's row decides.
  const PolyphaseLaunch launch = {.toRect = request.toRect,
                                  .fromRect = request.fromRect,
                                  .ratios = {ratioX, ratioY},
                                  .sourceRows = layout_.sourceRows,
                                  .rowsPerItem = layout_.rowsPerItem,
                                  .global = {threads.global[0], threads.global[1]},
                                  .local = {threads.local[0], threads.local[1]},
                                  .localBytes = threads.sharedBytes + threads.extraSharedBytes};
  // Both kernels take the same arguments, so the plane decides only which of them is called.
  const Result result = (isLuma ? LaunchPolyphaseFilterY : LaunchPolyphaseFilterUV)(
      device, to, from, horizontalTable_.Get(), verticalTable_.Get(), launch);
  DrawDebugText(device, to, isLuma ? "NV12toNV12 Y 8x8" : "NV12toNV12 UV 4x4", 10, 10, kWhite, 0);
  return result;
}

// kFilter8x8 also marks the request as luma, which selects the coefficient table and the Y kernel
// in RunPolyphase.
Result VideoScaler::PolyphaseLuma(VideoDevice* device, VideoResource* to, VideoResource* from,
                                  const FloatRect& toRect, const FloatRect& fromRect) {
  return RunPolyphase(device, to, from,
                      ScalerRequest::Create(device, toRect, fromRect, kFilter8x8, nullptr));
}

// kFilter4x4 leads RunPolyphase to the windowed sinc tables and the UV kernel. The rectangles are
// passed on as given, not halved for the smaller plane.
Result VideoScaler::PolyphaseChroma(VideoDevice* device, VideoResource* to, VideoResource* from,
                                    const FloatRect& toRect, const FloatRect& fromRect) {
  return RunPolyphase(device, to, from,
                      ScalerRequest::Create(device, toRect, fromRect, kFilter4x4, nullptr));
}

}  // namespace roz
