/*
 * Runs operations on whole pictures by launching kernels on the caller's surfaces. The functions
 * take rectangles from the parameters or from whole planes, build the matrix or the set of
 * surfaces that a kernel needs, and return the result of the launch. Two of the conversions also
 * write their matrix into the parameters, so the order of reading and writing matters there. The
 * table at the end says what a call must bring and when the shader pipeline takes it instead.
 */
#include <algorithm>

#include "core/device/video_device.h"
#include "core/video/color_conversion.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/quad_mapping.h"
#include "vp/hdr/matrix_buffer.h"
#include "vp/kernels/conversion_kernels.h"
#include "vp/kernels/deinterlace_kernels.h"
#include "vp/kernels/gamma_pass.h"
#include "vp/kernels/pass_interfaces.h"
#include "vp/kernels/procamp_kernels.h"
#include "vp/kernels/scaling_kernels.h"
#include "vp/kernels/stereo_kernels.h"
#include "vp/kernels/substream_kernels.h"
#include "vp/operations/operation_rects.h"
#include "vp/operations/operation_row.h"

// Kernels that copy, convert, blend, adjust and deinterlace whole pictures. The first surface is
// the output.
namespace roz {
namespace {

FloatRect GetWhole(const PipelineCall& call, u32 surface, u32 plane = 0) {
  // A missing plane gives a default rectangle here, not a failure.
  const SurfaceBase* const memory = call.GetPlane(surface, plane);
  return memory != nullptr ? WholeSurface(*memory) : FloatRect();
}

// The caller gets the matrix that was used.
void ReturnMatrix(const PipelineCall& call, const ColorConversionMatrix& matrix) {
  // Overwrites words 0 to 11 of the parameters with the bits of twelve floats, so the row must ask
  // for at least 48 bytes, and the caller's values there must be read beforehand.
  f32 rows[12];
  matrix.GetWithScaledOffsets(rows);
  std::ranges::transform(rows, call.parameters,
                         [](f32 value) { return std::bit_cast<u32>(value); });
}

Result Copy(const PipelineCall& call) {
  const OperationRects rects = OperationRects::FromFloats(call);
  const Result result =
      LaunchCopyBlit(call.device, call.GetPlane(0), call.GetPlane(1), rects.to, rects.from);
  // Other formats are done after one plane. NV12 needs a second copy for its chroma, with both
  // rectangles scaled to that plane; the luma copy is already launched by then, even if a chroma
  // plane turns out to be missing.
  if (result != kResultOk || call.surfaces[1]->format != ResourceFormat::NV12) return result;
  SurfaceBase *const to = call.GetPlane(0, 1), *const from = call.GetPlane(1, 1);
  if (to == nullptr || from == nullptr) return kResultFailed;
  return LaunchCopyBlit(call.device, to, from, to->ScaleRectToSurface(rects.to),
                        from->ScaleRectToSurface(rects.from));
}

Result BlendSubstream(const PipelineCall& call) {
  const auto pass = CreateSubstreamBlendPass(*call.device);
  VideoResource* const substream = call.surfaces[1];
  // One rectangle serves as both source and target, so the substream keeps its size.
  const FloatRect whole = FloatRect::FromSize(substream->width, substream->height);
  return pass != nullptr ? pass->Blend(call.device, call.surfaces[0], substream, whole, whole)
                         : kResultFailed;
}

// Luma, chroma or packed pixels, by the operation.
Result Adjust(const PipelineCall& call) {
  constexpr u32 kLuma = 36, kChroma = 37;
  const auto launch = call.operation == kLuma     ? LaunchProcAmpY
                      : call.operation == kChroma ? LaunchProcAmpUV
                                                  : LaunchProcAmpYUY2;
  // The comparison gives plane 1 for chroma and plane 0 otherwise, so the rectangle is that of the
  // plane being adjusted.
  const FloatRect rect = GetWhole(call, 1, call.operation == kChroma);
  f32 procAmp[4];
  for (u32 i = 0; i < 4; ++i) procAmp[i] = call.GetFloat(i);
  return launch(call.device, procAmp, call.surfaces[0], call.surfaces[1], rect, rect);
}

Result ConvertToRgb(const PipelineCall& call) {
  f32 procAmp[4];
  // The rectangles lie in words 0 to 8, the adjustment in 12 to 15, a float for the kernel in 16
  // and the choice of matrix in 17, as a float that is truncated. That makes 18 words, the 72
  // bytes of the row.
  for (u32 i = 0; i < 4; ++i) procAmp[i] = call.GetFloat(12 + i);
  const ColorConversionMatrix matrix(call.device, TruncateTo<u32>(call.GetFloat(17)), procAmp, true,
                                     false);
  const OperationRects rects = OperationRects::FromFloats(call);
  const Result result =
      LaunchYuvToRgb(call.device, call.GetPlane(0), call.GetPlane(1), call.GetPlane(1, 1), rects.to,
                     rects.from, matrix, call.GetFloat(16));
  // Comes after the rectangles are read, as it overwrites their words. The caller gets the matrix
  // even when the launch failed.
  ReturnMatrix(call, matrix);
  return result;
}

Result BlendAndConvert(const PipelineCall& call) {
  // Read before ReturnMatrix writes over word 0. The row's 48 bytes are for the twelve words
  // returned, not for this one.
  const f32 gamma = call.GetFloat(0);
  const ColorConversionMatrix matrix(call.device, kMatrixFromBt601, nullptr, true, false);
  ReturnMatrix(call, matrix);
  const FloatRect video = GetWhole(call, 1), substream = GetWhole(call, 2);
  const auto getFrame = [&](u32 surface) { return call.surfaces[surface]->GetPlaneSet(kFrame); };
  return LaunchSubstreamBlendNV12andCSC(call.device, getFrame(0), getFrame(1), getFrame(2),
                                        {GetWhole(call, 0), video, video, substream, substream}, 0,
                                        matrix, gamma);
}

Result ConvertToYuy2(const PipelineCall& call) {
  const FloatRect rect = GetWhole(call, 1);
  return LaunchNv12ToYuy2Conversion(call.device, call.GetPlane(0), call.GetPlane(1),
                                    call.GetPlane(1, 1), rect, rect);
}

// An element of the source holds two pixels.
Result ConvertFromYuy2(const PipelineCall& call) {
  FloatRect rect = GetWhole(call, 1);
  // Makes the width count pixels: 960 elements become 1920, for both rectangles.
  rect.right *= 2;
  return LaunchYuy2ToNv12Conversion(call.device, call.GetPlane(0), call.GetPlane(0, 1),
                                    call.GetPlane(1), rect, rect, ConvertedLines::All);
}

Result ComposeViews(const PipelineCall& call) {
  constexpr u32 kLayouts = 3;
  const u32 layout = call.GetWord(0);
  // Layouts 0, 1 and 2 become the flags 1, 2 and 4 below; larger numbers fail.
  if (layout >= kLayouts) return kResultFailed;
  return ComposeViewsOclPass().Compose(call.device, call.surfaces[0], call.surfaces[1],
                                       call.surfaces[2], GetWhole(call, 0), {}, {}, 1 << layout);
}

Result MakeAnaglyph(const PipelineCall& call) {
  // The output's rectangle is used for both views too, whatever their own sizes are.
  const FloatRect rect = GetWhole(call, 0);
  return AnaglyphOclPass().Render(call.device, call.surfaces[0], call.surfaces[1], call.surfaces[2],
                                  rect, rect, rect);
}

Result ApplyGamma(const PipelineCall& call) {
  // Word 4 is the only one read, but the row has to ask for 20 bytes to cover it.
  const std::span<VideoResource* const> s = call.surfaces;
  return LaunchGamma(call.device, {s[0], 0}, {s[1], 0}, s[2], s[3], call.GetFloat(4), {s[4], 0},
                     {s[5], 0});
}

// --- Twice the size, along edges

constexpr f32 kSlope = 33, kOffset = 199.5f;

Result ScaleUpwards(const PipelineCall& call) {
  return LaunchDirVertScale(call.device, call.surfaces[0], call.surfaces[1], kSlope, kOffset);
}

// The output lies on its side.
Result ScaleSideways(const PipelineCall& call) {
  VideoResource* const to = call.surfaces[0];
  f32 rows[12];
  ColorConversionMatrix(call.device, kMatrixFromBt601, nullptr, true, false)
      .GetWithScaledOffsets(rows);
  MatrixBuffer matrix;
  const Result result = matrix.Write(call.device, rows);
  if (result != kResultOk) return result;
  // Height and width change places: an output 1080 wide and 1920 high gets a rectangle of 1920 x
  // 1080.
  return LaunchDirHorzScaleCsc(call.device, to, call.surfaces[1], call.surfaces[2], matrix.Get(),
                               {.toRect = FloatRect::FromSize(to->height, to->width),
                                .slope = kSlope,
                                .offset = kOffset,
                                .bilinear = 1});
}

// --- Deinterlacing

// The output, the previous field, this and the next one, the motion map and the new one.
Result Deinterlace(const PipelineCall& call) {
  constexpr u32 kChromaOperation = 344, kMapOperation = 345;
  const bool isOdd = call.GetByte(0) != 0, isChroma = call.operation == kChromaOperation;
  const std::span<VideoResource* const> s = call.surfaces;
  PassSurfaceSet set;
  set.planeIndex = isChroma;
  FillFieldSurfaces(&set, s[0], s[1], s[2], s[3], isChroma, isOdd);
  // The maps start at slot 8 for chroma and at 5 otherwise. The present map fills the first and
  // third of these slots and the new one the second: without chroma, surface 4 is in 5 and 7, and
  // surface 5 in 6.
  SurfaceBase** const maps = set.surfaces + (isChroma ? 8 : 5);
  maps[0] = maps[2] = call.GetPlane(4);
  maps[1] = call.GetPlane(5);
  // WholeSurface below dereferences this plane, so a null one has to end the call here.
  if (set.surfaces[0] == nullptr) return kResultFailed;
  // Of the three numbers that lead here, 346 is the one left for Caf7y.
  const DeinterlaceKernel kernel = isChroma                          ? DeinterlaceKernel::Ma2Chroma
                                   : call.operation == kMapOperation ? DeinterlaceKernel::MotionMap
                                                                     : DeinterlaceKernel::Caf7y;
  return DeinterlaceOclPass(kernel).Render(call.device, set, WholeSurface(*set.surfaces[0]), {},
                                           isOdd);
}

Result DoubleLines(const PipelineCall& call) {
  const bool isOdd = call.GetByte(0) != 0;
  PassSurfaceSet set;
  // Lines are doubled from one field, so the previous and the next one are passed as null.
  FillFieldSurfaces(&set, call.surfaces[0], nullptr, call.surfaces[1], nullptr, 0, isOdd);
  if (set.surfaces[0] == nullptr) return kResultFailed;
  return DeinterlaceOclPass(DeinterlaceKernel::Bob)
      .Render(call.device, set, WholeSurface(*set.surfaces[0]), {}, isOdd);
}

using enum OperationCondition;

// Number, surfaces, least bytes, function, condition, then whether more surfaces and whether
// fields are taken. Rows with a condition leave the call to the shader pipeline when it isn't met;
// the others run here in any case. The rows on fields don't need a frame in their surfaces.
constexpr OperationRow kRows[] = {{21, 2, 44, Copy, PrefersKernels},
                                  {26, 2, 0, BlendSubstream, PrefersKernels, true},
                                  {27, 2, 0, BlendSubstream, PrefersKernels, true},
                                  {36, 2, 16, Adjust, PrefersKernels},
                                  {37, 2, 16, Adjust, PrefersKernels},
                                  {38, 2, 16, Adjust, PrefersKernels},
                                  {39, 2, 72, ConvertToRgb, PrefersKernelsFrom143},
                                  {46, 3, 48, BlendAndConvert, PrefersKernels, true},
                                  {51, 2, 0, ConvertToYuy2, PrefersKernelsFrom143},
                                  {68, 3, 4, ComposeViews, PrefersKernels},
                                  {69, 3, 0, MakeAnaglyph, PrefersKernels},
                                  {104, 2, 0, ConvertFromYuy2, PrefersKernelsFrom143},
                                  {182, 6, 20, ApplyGamma},
                                  {196, 2, 0, ScaleUpwards},
                                  {197, 3, 0, ScaleSideways},
                                  {343, 2, 1, DoubleLines, Always, false, true},
                                  {344, 6, 1, Deinterlace, Always, false, true},
                                  {345, 6, 1, Deinterlace, Always, false, true},
                                  {346, 6, 1, Deinterlace, Always, false, true}};

}  // namespace

std::span<const OperationRow> GetPictureOperations() { return kRows; }

}  // namespace roz
