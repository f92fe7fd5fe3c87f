/*
 * Builds the shader draws that scale, rotate and convert video planes. Each public function picks
 * an operation number and the views of its inputs, then hands over to a shared helper or fills in
 * the draw itself; all end in RunShaderDraw and return its result. The order of the inputs
 * matters, because the helpers take the size of the draw from the first one, which therefore must
 * not be null. Source rectangles are converted to the elements in which that input is seen, and
 * the constants are measured in the same elements.
 */
#include "shader/operations/scaling_draws.h"

#include <algorithm>

#include "shader/operations/quad_mapping.h"
#include "shader/operations/scaling_filter_weights.h"
#include "shader/operations/shader_draw.h"

namespace roz {

namespace {

using enum SurfaceFormat;

constexpr u8 kZero = kChannelZero;

// What goes where.
struct Placement {
  // Holds references, so both rectangles must outlive it. The callers build it from their own
  // parameters for the length of one call, with the target's rectangle first.
  const FloatRect &toRect, &fromRect;
  u32 rotation = 0;
};

// Puts the plane's single byte in the first channel and zero in the others. The separate U and V
// planes of YV12 go through here too, with the default filter.
TextureInput SampleLuma(SurfaceBase* plane, u32 filter = kFilterLinear) {
  return {plane, {.format = R8, .channels = {0, kZero, kZero, kZero}, .filter = filter}};
}

// The two indices say which bytes of a texel the shader receives first and second, so one program
// can read layouts that order their bytes differently.
TextureInput SamplePair(SurfaceBase* plane, SurfaceFormat format, u8 first, u8 second) {
  return {plane,
          {.format = format, .channels = {first, second, kZero, kZero}, .filter = kFilterLinear}};
}

TextureInput SampleChroma(SurfaceBase* plane) { return SamplePair(plane, RG8, 0, 1); }

TextureInput SampleWeights(SurfaceBase* table) { return {table, {.format = RGBA32F, .sign = 1}}; }

// The first input's elements are pixels, or bytes of one.
Result DrawRgb(VideoDevice* device, u32 operation, SurfaceBase* to, TextureInputs inputs,
               const Placement& placement, std::span<const u32> filterWeights = {}) {
  const SurfaceBase& first = *inputs.begin()->surface;
  const SurfaceFormat format = inputs.begin()->view.format;
  // A packed first input is seen with one texel for each pixel, so the rectangle holds as it is. A
  // view in R8 needs it converted to bytes first. Either way it then moves by half a texel, so 0
  // to 1920 becomes 0.5 to 1920.5 and linear filtering starts at a texel's centre.
  const bool isPacked = format != R8;
  const FloatRect texels = MapWithHalfTexel(
      isPacked ? placement.fromRect : first.ScaleRectToPlane(placement.fromRect, format));
  return RunShaderDraw(device, {.operation = operation,
                                .textures = inputs,
                                .targets = ColorTargets{{to, RGBA8, kNumberUnorm, 1}},
                                .textureRect = &texels,
                                .positionRect = placement.toRect,
                                .width = first.GetWidthInFormat(format),
                                .height = first.height,
                                .rotation = placement.rotation,
                                .filterWeights = filterWeights});
}

Result ScalePlane(VideoDevice* device, u32 operation, SurfaceBase* to, SurfaceBase* from,
                  SurfaceBase* weights, const FloatRect& toRect, const FloatRect& fromRect) {
  // The source rectangle goes in as pixels, without the half texel that DrawRgb adds. Register 0
  // holds the source's size and register 1 its reciprocal, so the shader can go from normalised
  // coordinates to texels and back. The target keeps its own format, which is why one helper
  // serves both YUV and RGB.
  return RunShaderDraw(
      device, {.operation = operation,
               .jobTags = {kTagCubicScaling},
               .textures = TextureInputs{{from}, SampleWeights(weights)},
               .pixelConstants = Registers{Register(0, f32(from->width), f32(from->height)),
                                           ReciprocalSize(1, from->width, from->height)},
               .targets = ColorTargets{{to, to->format, kNumberUnorm}},
               .textureRect = &fromRect,
               .positionRect = toRect,
               .width = from->width,
               .height = from->height});
}

// From one pixel of the target to the next, in the texture's own measure.
IndexedEntry GetStep(const Placement& placement, u32 width) {
  const FloatRect &from = placement.fromRect, &to = placement.toRect;
  // The ratio of the widths gives source pixels for each target pixel, and the division by the
  // texture's width normalises it: 1920 pixels drawn to 960 from a texture 1920 wide give 2 /
  // 1920. The target rectangle must not have a width of zero. Callers put the result among the
  // vertex entries, as register 4.
  return Register(4, (from.right - from.left) / (to.right - to.left) * (1.0f / f32(width)));
}

// The input's elements are bytes, whatever it holds.
Result Reduce(VideoDevice* device, u32 operation, const ColorTarget& to, TextureInputs inputs,
              const FloatRect& position, const Placement& placement, const IndexedEntry& first,
              const IndexedEntry& second, std::span<const IndexedEntry> vertexEntries = {}) {
  const SurfaceBase& from = *inputs.begin()->surface;
  // The source rectangle is scaled to bytes and gets no half texel. The target's position comes as
  // a separate argument because each stage writes elements of another size; placement.toRect is
  // not read here.
  const FloatRect texels = from.ScaleRectToPlane(placement.fromRect, R8);
  return RunShaderDraw(device, {.operation = operation,
                                .textures = inputs,
                                .pixelConstants = Registers{first, second},
                                .targets = {&to, 1},
                                .textureRect = &texels,
                                .positionRect = position,
                                .width = from.GetWidthInFormat(R8),
                                .height = from.height,
                                .rotation = placement.rotation,
                                .vertexEntries = vertexEntries});
}

}  // namespace

// --- YUV to RGB

Result ConvertNv12ToRgbFourTaps(VideoDevice* device, ScalingFilterState& filter, SurfaceBase* to,
                                SurfaceBase* luma, SurfaceBase* chroma, const FloatRect& toRect,
                                const FloatRect& fromRect, u32 rotation) {
  // Only luma is read with four taps; chroma stays linear. The filter's words depend on both
  // rectangles, so they are fetched anew for each draw.
  return DrawRgb(device, 42, to, {SampleLuma(luma, kFilterFourTap), SampleChroma(chroma)},
                 {toRect, fromRect, rotation}, filter.GetWords(toRect, fromRect));
}

Result ConvertNv12ToRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                        SurfaceBase* chroma, const FloatRect& toRect, const FloatRect& fromRect,
                        u32 rotation) {
  // The same program as with four taps, but both planes are linear and no filter words are passed.
  return DrawRgb(device, 42, to, {SampleLuma(luma), SampleChroma(chroma)},
                 {toRect, fromRect, rotation});
}

Result ConvertYuy2ToRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* yuy2,
                        const FloatRect& toRect, const FloatRect& fromRect, u32 rotation) {
  // One surface is bound twice. Its bytes run Y0 U Y1 V, so the RG8 view has one texel for each
  // pixel with luma in byte 0, and the RGBA8 view has one for every two pixels with U and V in
  // bytes 1 and 3. The RG8 view must come first, since it tells DrawRgb that texels are pixels.
  return DrawRgb(device, 42, to, {SamplePair(yuy2, RG8, 0, 1), SamplePair(yuy2, RGBA8, 1, 3)},
                 {toRect, fromRect, rotation});
}

Result ConvertUyvyToRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* uyvy,
                        const FloatRect& toRect, const FloatRect& fromRect, u32 rotation) {
  // Here the bytes run U Y0 V Y1, so luma is byte 1 of the pair, and U and V are bytes 0 and 2 of
  // the four. With the indices swapped, the program for YUY2 and NV12 serves unchanged.
  return DrawRgb(device, 42, to, {SamplePair(uyvy, RG8, 1, 0), SamplePair(uyvy, RGBA8, 0, 2)},
                 {toRect, fromRect, rotation});
}

Result ConvertYv12ToRgbFourTaps(VideoDevice* device, ScalingFilterState& filter, SurfaceBase* to,
                                SurfaceBase* luma, SurfaceBase* v, SurfaceBase* u,
                                const FloatRect& toRect, const FloatRect& fromRect, u32 rotation) {
  // The parameters have V before U, but U is bound first. Swapping the two bindings would exchange
  // the colour differences.
  return DrawRgb(device, 43, to, {SampleLuma(luma, kFilterFourTap), SampleLuma(u), SampleLuma(v)},
                 {toRect, fromRect, rotation}, filter.GetWords(toRect, fromRect));
}

Result ConvertYv12ToRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* v,
                        SurfaceBase* u, const FloatRect& toRect, const FloatRect& fromRect,
                        u32 rotation) {
  // U is bound before V here as well, because the program is the one used with four taps.
  return DrawRgb(device, 43, to, {SampleLuma(luma), SampleLuma(u), SampleLuma(v)},
                 {toRect, fromRect, rotation});
}

// --- With weights out of a texture

Result ScaleYuvPlaneCubic(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                          SurfaceBase* weights, const FloatRect& toRect,
                          const FloatRect& fromRect) {
  return ScalePlane(device, 41, to, from, weights, toRect, fromRect);
}

Result ScaleRgbCubic(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, SurfaceBase* weights,
                     const FloatRect& toRect, const FloatRect& fromRect) {
  return ScalePlane(device, 47, to, from, weights, toRect, fromRect);
}

Result ConvertNv12ToRgbCubic(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                             SurfaceBase* chroma, SurfaceBase* weights, const FloatRect& toRect,
                             const FloatRect& fromRect, u32 rotation) {
  // All measures are in bytes of luma, because that plane is seen as R8. The weights sit between
  // luma and chroma in the list of textures, and the reciprocal size goes both to the pixel
  // shader, as register 1, and to the vertex entries, as register 4.
  const u32 width = luma->GetWidthInFormat(R8), height = luma->height;
  const FloatRect texels = luma->ScaleRectToPlane(fromRect, R8);
  return RunShaderDraw(
      device,
      {.operation = 49,
       .textures =
           TextureInputs{{luma, {.format = R8}}, SampleWeights(weights), SampleChroma(chroma)},
       .pixelConstants =
           Registers{Register(0, f32(width), f32(height)), ReciprocalSize(1, width, height)},
       .targets = ColorTargets{{to, RGBA8, kNumberUnorm, 1}},
       .textureRect = &texels,
       .positionRect = toRect,
       .width = width,
       .height = height,
       .rotation = rotation,
       .vertexEntries = Registers{ReciprocalSize(4, width, height)}});
}

// Texels beyond the source's rectangle stay out of the filter.
Result ConvertNv12ByMatrixCubic(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                                SurfaceBase* chroma, SurfaceBase* weights, SurfaceFormat lumaFormat,
                                SurfaceFormat chromaFormat, const FloatRect& toRect,
                                const FloatRect& fromRect, const ColorConversionMatrix& matrix,
                                u32 rotation, f32 alpha) {
  // The views end where the source's rectangle ends, or at the surface's edge if that comes first:
  // a rectangle down to 1080 on a surface of 1088 rows gives a view of 1080. They still begin at
  // the surface's origin, so fromRect can be passed on without an offset.
  const FloatPoint used = {std::min(fromRect.right, f32(luma->width)),
                           std::min(fromRect.bottom, f32(luma->height))};
  const u32 width = CountSamples(used.x), height = CountSamples(used.y);
  // Chroma is cut in the same proportion as luma, so that both views end at the same place in the
  // picture.
  const FloatPoint usedChroma = chroma->ScaleSizeToSurface(used);
  TextureInput chromaInput = SamplePair(chroma, chromaFormat, 0, 1);
  chromaInput.view.width = CountSamples(usedChroma.x);
  chromaInput.view.height = CountSamples(usedChroma.y);

  // The matrix fills registers 0 to 2, with the offsets in the fourth column. The size, its
  // reciprocal and alpha follow in 3 to 5, so the first index must stay 0. An alpha other than 1
  // also adds a second tag to the job.
  const auto rows = MatrixRows(matrix, 0);
  return RunShaderDraw(
      device,
      {.operation = 40,
       .jobTags = {kTagCubicScaling, alpha != 1 ? kTagGamma : kTagNone},
       .textures = TextureInputs{{luma, {.format = lumaFormat, .width = width, .height = height}},
                                 SampleWeights(weights),
                                 chromaInput},
       .pixelConstants = Registers{rows[0], rows[1], rows[2], Register(3, f32(width), f32(height)),
                                   ReciprocalSize(4, width, height), Register(5, alpha)},
       .targets = ColorTargets{{to, to->format, kNumberUnorm, 1}},
       .textureRect = &fromRect,
       .positionRect = toRect,
       .width = width,
       .height = height,
       .rotation = rotation,
       .vertexEntries = Registers{ReciprocalSize(4, width, height)}});
}

// --- Other layouts of the chroma

Result SplitChroma(VideoDevice* device, SurfaceBase* toFirst, SurfaceBase* toSecond,
                   SurfaceBase* chroma, const FloatRect& toRect, const FloatRect& fromRect,
                   u32 rotation) {
  const u32 width = chroma->GetWidthInFormat(RG8);
  const FloatRect texels = MapWithHalfTexel(chroma->ScaleRectToPlane(fromRect, RG8));
  // Both targets are written in one draw as RGBA8, four one-byte samples to an element, so 960
  // samples across are 240 elements. The position is worked out from toFirst alone, so toSecond
  // needs the same layout. The step passed along is the distance between neighbouring samples of
  // chroma.
  return RunShaderDraw(device, {.operation = 50,
                                .textures = TextureInputs{SampleChroma(chroma)},
                                .targets = ColorTargets{{toFirst, RGBA8, kNumberUnorm},
                                                        {toSecond, RGBA8, kNumberUnorm}},
                                .textureRect = &texels,
                                .positionRect = toFirst->ScaleRectToPlane(toRect, RGBA8),
                                .width = width,
                                .height = chroma->height,
                                .rotation = rotation,
                                .vertexEntries = Registers{GetStep({toRect, fromRect}, width)}});
}

Result ConvertNv12ToYuy2(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                         SurfaceBase* chroma, const FloatRect& toRect, const FloatRect& fromRect,
                         u32 rotation) {
  const u32 width = luma->GetWidthInFormat(R8);
  const FloatRect texels = MapWithHalfTexel(luma->ScaleRectToPlane(fromRect, R8));
  // An RGBA8 element of the target holds two YUY2 pixels, so the position is scaled with RG8 as
  // the format of one pixel: 1920 pixels become 960 elements. The step is measured in texels of
  // luma.
  return RunShaderDraw(device, {.operation = 51,
                                .textures = TextureInputs{SampleLuma(luma), SampleChroma(chroma)},
                                .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
                                .textureRect = &texels,
                                .positionRect = to->ScaleRectToPlane(toRect, RGBA8, RG8),
                                .width = width,
                                .height = luma->height,
                                .rotation = rotation,
                                .vertexEntries = Registers{GetStep({toRect, fromRect}, width)}});
}

// --- Stages of a strong reduction

Result ReduceLuma(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                  SurfaceBase* coefficients, const FloatRect& toRect, const FloatRect& fromRect,
                  u32 rotation) {
  const u32 width = luma->GetWidthInFormat(R8), height = luma->height;
  // toRect is used as the position without scaling, so it must already be in the target's one-byte
  // elements. Luma comes before the coefficients because Reduce measures the first input.
  return Reduce(device, 62, {to, R8, kNumberUnorm},
                {{luma, {.format = R8}}, {coefficients, {.format = RGBA32F}}}, toRect,
                {toRect, fromRect, rotation}, Register(0, f32(width), f32(height)),
                ReciprocalSize(1, width, height));
}

Result ReduceChroma(VideoDevice* device, SurfaceBase* to, SurfaceBase* chroma,
                    SurfaceBase* coefficients, const FloatRect& toRect, const FloatRect& fromRect,
                    u32 rotation) {
  const u32 width = chroma->GetWidthInFormat(R8), height = chroma->height;
  // Chroma is seen as single bytes, but register 0 counts pairs: 1920 bytes give 960. Register 1
  // stays the reciprocal in bytes, so a whole pair is two of its steps. The position is scaled to
  // RG8, one element for each pair written.
  return Reduce(device, 65, {to, RG8, kNumberUnorm},
                {{chroma, {.format = R8}}, {coefficients, {.format = RGBA32F}}},
                to->ScaleRectToPlane(toRect, RG8), {toRect, fromRect, rotation},
                Register(0, f32(width) * 0.5f, f32(height)), ReciprocalSize(1, width, height));
}

Result FinishReduction(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                       const FloatRect& toRect, const FloatRect& fromRect, u32 rotation,
                       ReductionTuning tuning) {
  // This stage has no table of coefficients and does not pass the size: the reciprocal moves to
  // register 0 and the tuning takes register 1, unlike in the stages before.
  return Reduce(device, 63, {to, R8, kNumberUnorm}, {{luma, {.format = R8}}},
                to->ScaleRectToPlane(toRect, R8), {toRect, fromRect, rotation},
                ReciprocalSize(0, luma->GetWidthInFormat(R8), luma->height),
                Register(1, tuning.a, tuning.b));
}

Result FinishReductionToYuy2(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                             SurfaceBase* chroma, const FloatRect& toRect,
                             const FloatRect& fromRect, u32 rotation, ReductionTuning tuning) {
  // Named because it is needed twice, for the draw and for the step. As in ConvertNv12ToYuy2, each
  // element written holds two pixels; luma must stay the first input, since the step and the
  // reciprocal are measured by its width.
  const Placement placement = {toRect, fromRect, rotation};
  const u32 width = luma->GetWidthInFormat(R8);
  return Reduce(device, 64, {to, RGBA8, kNumberUnorm},
                {{luma, {.format = R8}}, {chroma, {.format = RG8, .filter = kFilterLinear}}},
                to->ScaleRectToPlane(toRect, RGBA8, RG8), placement,
                ReciprocalSize(0, width, luma->height), Register(1, tuning.a, tuning.b),
                Registers{GetStep(placement, width)});
}

}  // namespace roz
