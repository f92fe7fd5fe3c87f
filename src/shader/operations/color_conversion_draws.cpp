/*
 * Converts YUV surfaces of several layouts to RGB, and stretches, turns or reorders the channels
 * of pictures, by describing shader draws. The YUV entry points decide how the surfaces are viewed
 * as textures and meet in DrawYuvToRgb, which adds matrix, exponent and job tag. RGB goes through
 * DrawStretched, except for the bicubic draw, which fills in its own. YUY2 to NV12 needs no
 * matrix, so it is two such stretches. Apart from FromNv12, which is linear throughout, equal
 * extents allow point sampling and other sizes take a mixing filter. Nothing is kept between
 * calls.
 */
#include "shader/operations/color_conversion_draws.h"

#include <algorithm>
#include <cmath>

#include "core/float_rect.h"
#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"

namespace roz {
namespace {

using enum SurfaceFormat;

constexpr u8 kZero = kChannelZero, kOne = kChannelOne;

// Leaves out the rotation, so code for which a quarter turn matters has to test that as well, as
// DrawStretched does.
bool HaveSameSize(const ScaledPlacement& placement) {
  return HaveSameSize(placement.toRect, placement.fromRect);
}

// What differs between the layouts of YUV.
struct YuvSource {
  // A view, not an owner: callers build the list as a temporary inside the call to DrawYuvToRgb,
  // so it must be used up before that call returns.
  std::span<const TextureInput> planes;
  u32 width = 0, height = 0;  // that the rectangle refers to
  std::span<const IndexedEntry> vertexEntries = {};
};

// Zero for the vertex register in which FromNv12 passes half a texel. The other users of program
// 39 hand this over, so that the register is set for each of them; program 61 gets no entry.
constexpr IndexedEntry kNoStep = Register(4, 0);

// Without an exponent the program has no register for it.
Result DrawYuvToRgb(VideoDevice* device, u32 operation, SurfaceBase* to, const YuvSource& source,
                    const ScaledPlacement& placement, const FloatRect& texels,
                    const ColorConversionMatrix& matrix, const f32* exponent) {
  const auto rows = MatrixRows(matrix, 0);
  // Holds four entries in either case; the length given to the draw drops the last one when there
  // is no exponent, so the 1 here is then not sent.
  const IndexedEntry constants[] = {rows[0], rows[1], rows[2],
                                    Register(3, exponent != nullptr ? *exponent : 1)};
  // A null exponent comes only from FromNv12FourTaps, hence the tag for cubic scaling. An exponent
  // of 2.2 gives kTagGamma, and exactly 1 gives no tag, though register 3 is still sent.
  const JobTag jobTag = exponent == nullptr ? kTagCubicScaling
                        : *exponent != 1    ? kTagGamma
                                            : kTagNone;
  return RunShaderDraw(device, {.operation = operation,
                                .jobTags = {jobTag},
                                .textures = source.planes,
                                .pixelConstants = {constants, exponent != nullptr ? 4u : 3u},
                                .targets = ColorTargets{{to, to->format, kNumberUnorm, 1}},
                                .textureRect = &texels,
                                .positionRect = placement.toRect,
                                .width = source.width,
                                .height = source.height,
                                .rotation = placement.rotation,
                                .vertexEntries = source.vertexEntries});
}

struct PackedLayout {
  // The indices belong to two different views: luma counts within the two bytes of an RG8 element,
  // u and v within the four bytes of an RGBA8 element.
  u8 luma, u, v;  // channels
};

// Luma from single pixels, chroma from pairs
Result DrawPacked(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                  const ScaledPlacement& placement, const ColorConversionMatrix& matrix,
                  f32 exponent, PackedLayout layout) {
  // For luma only. Chroma stays linear even at equal size, because one RGBA8 element covers two
  // pixels and has to be spread over both.
  const u32 filter = HaveSameSize(placement) ? kFilterPoint : kFilterLinear;
  return DrawYuvToRgb(
      device, 39, to,
      {.planes =
           TextureInputs{
               {from,
                {.format = RG8, .channels = {layout.luma, kOne, kZero, kZero}, .filter = filter}},
               {from,
                {.format = RGBA8,
                 .channels = {layout.u, layout.v, kZero, kZero},
                 .filter = kFilterLinear}}},
       .width = from->GetWidthInFormat(RG8),
       .height = from->height,
       .vertexEntries = {&kNoStep, 1}},
      placement, placement.fromRect, matrix, &exponent);
}

// The rectangles are in elements.
Result DrawStretched(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                     const ScaledPlacement& placement, const ScaledPlacement& elements,
                     SurfaceFormat toFormat, SurfaceFormat fromFormat, const u8 channels[4]) {
  // A quarter turn swaps the sides, so equal extents then no longer prove that pixels fall one on
  // one; a half turn keeps them.
  const bool isUpright = placement.rotation == 0 || placement.rotation == 180;
  const bool isExact = isUpright && HaveSameSize(placement);
  // Nothing from below the last row that is seen is mixed in.
  const u32 height = std::min(CountSamples(std::ceil(placement.fromRect.bottom)), from->height);
  const FloatRect texels = isExact ? elements.fromRect : MapWithHalfTexel(elements.fromRect);
  // The view ends at the same height that the draw gets below, since the texel rectangle refers to
  // that size. With 1080 rows seen of a surface of 1088, both are 1080; changing only one would
  // shift the picture.
  TextureInput input = {
      from,
      {.format = fromFormat, .filter = isExact ? kFilterPoint : kFilterLinear, .height = height}};
  // The parameter is really a pointer and cannot initialise the array in the view, so the four
  // values are copied in afterwards.
  std::copy_n(channels, 4, input.view.channels);
  return RunShaderDraw(device, {.operation = 21,
                                .textures = {&input, 1},
                                .targets = ColorTargets{{to, toFormat}},
                                .textureRect = &texels,
                                .positionRect = elements.toRect,
                                .width = from->GetWidthInFormat(fromFormat),
                                .height = height,
                                .rotation = placement.rotation});
}

}  // namespace

Result ConversionDraws::FromNv12(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                                 SurfaceBase* chroma, const ScaledPlacement& placement,
                                 const ColorConversionMatrix& matrix, f32 exponent) {
  // Both views are cut to the part that is seen, because the linear filter would otherwise mix in
  // columns and rows beyond it at the right and bottom edges.
  const u32 width = std::min(CountSamples(placement.fromRect.right), luma->width);
  const u32 height = std::min(CountSamples(placement.fromRect.bottom), luma->height);
  const FloatRect part = chroma->ScaleRectToSurface(FloatRect::FromSize(width, height));
  // Half a luma texel as a fraction of the cut width, not of the surface's: 0.5 / 1920 for 1920
  // columns. The width divides here, so the source rectangle has to end right of zero.
  const IndexedEntry halfTexel = Register(4, 0.5f / f32(width));
  return DrawYuvToRgb(device, 39, to,
                      {.planes = TextureInputs{{luma,
                                                {.channels = {0, kOne, kZero, kZero},
                                                 .filter = kFilterLinear,
                                                 .width = width,
                                                 .height = height}},
                                               {chroma,
                                                {.channels = {0, 1, kZero, kZero},
                                                 .filter = kFilterLinear,
                                                 .width = CountSamples(part.right - part.left),
                                                 .height = CountSamples(part.bottom - part.top)}}},
                       .width = width,
                       .height = height,
                       .vertexEntries = {&halfTexel, 1}},
                      placement, MapWithHalfTexel(placement.fromRect), matrix, &exponent);
}

// Unlike FromNv12, views the whole surfaces and uses the source rectangle unchanged. Four taps
// serve only luma that is scaled; chroma is linear in both cases.
Result ConversionDraws::FromNv12FourTaps(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                                         SurfaceBase* chroma, const ScaledPlacement& placement,
                                         const ColorConversionMatrix& matrix) {
  const u32 filter = HaveSameSize(placement) ? kFilterPoint : kFilterFourTap;
  return DrawYuvToRgb(
      device, 39, to,
      {.planes =
           TextureInputs{{luma, {.channels = {0, kOne, kZero, kZero}, .filter = filter}},
                         {chroma, {.channels = {0, 1, kZero, kZero}, .filter = kFilterLinear}}},
       .width = luma->width,
       .height = luma->height,
       .vertexEntries = {&kNoStep, 1}},
      placement, placement.fromRect, matrix, nullptr);
}

Result ConversionDraws::FromYuy2(VideoDevice* device, SurfaceBase* to, SurfaceBase* yuy2,
                                 const ScaledPlacement& placement,
                                 const ColorConversionMatrix& matrix, f32 exponent) {
  // The bytes run Y U Y V: each RG8 pair has luma first, and the RGBA8 element has U at 1 and V at
  // 3.
  return DrawPacked(device, to, yuy2, placement, matrix, exponent, {0, 1, 3});
}

Result ConversionDraws::FromUyvy(VideoDevice* device, SurfaceBase* to, SurfaceBase* uyvy,
                                 const ScaledPlacement& placement,
                                 const ColorConversionMatrix& matrix, f32 exponent) {
  // The bytes run U Y V Y, so luma is second in each pair, with U at 0 and V at 2.
  return DrawPacked(device, to, uyvy, placement, matrix, exponent, {1, 0, 2});
}

Result ConversionDraws::FromThreePlanes(VideoDevice* device, SurfaceBase* to,
                                        SurfaceBase* const planes[3],
                                        const ScaledPlacement& placement,
                                        const ColorConversionMatrix& matrix, f32 exponent) {
  const auto getInput = [](SurfaceBase* plane, u32 filter) -> TextureInput {
    return {plane, {.format = R8, .channels = {0, kOne, kZero, kZero}, .filter = filter}};
  };
  // Only the first plane may be read by points; its size is also the one the rectangle refers to.
  // The other two may be smaller, so they stay linear.
  const u32 filter = HaveSameSize(placement) ? kFilterPoint : kFilterLinear;
  return DrawYuvToRgb(
      device, 61, to,
      {.planes = TextureInputs{getInput(planes[0], filter), getInput(planes[1], kFilterLinear),
                               getInput(planes[2], kFilterLinear)},
       .width = planes[0]->GetWidthInFormat(R8),
       .height = planes[0]->height},
      placement, placement.fromRect, matrix, &exponent);
}

Result ConversionDraws::RenderRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                                  const ScaledPlacement& placement, SurfaceFormat toFormat,
                                  SurfaceFormat fromFormat) {
  constexpr u8 kChannels[4] = {0, 1, 2, 3};
  // Only the element rectangles depend on the formats. The placement stays in pixels, from which
  // DrawStretched judges equal size and finds the last row.
  return DrawStretched(device, to, from, placement,
                       {to->ScaleRectToPlane(placement.toRect, toFormat),
                        from->ScaleRectToPlane(placement.fromRect, fromFormat)},
                       toFormat, fromFormat, kChannels);
}

Result ConversionDraws::RenderRgbBicubic(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                                         const FloatRect& toRect, const FloatRect& fromRect,
                                         SurfaceFormat format) {
  constexpr u32 kClamp = 2, kBorder = 6;
  constexpr f32 kBlack[4] = {};
  const bool isExact = HaveSameSize(toRect, fromRect);
  const FloatRect texels = isExact ? fromRect : MapWithHalfTexel(fromRect);
  // Four taps reach past the edge of the surface, where the border supplies zeros in all four
  // channels. An exact copy reads no neighbours, so it clamps and needs no border.
  return RunShaderDraw(
      device, {.operation = 21,
               .jobTags = {kTagCubicScaling},
               .textures = TextureInputs{{from,
                                          {.format = format,
                                           .addressMode = isExact ? kClamp : kBorder,
                                           .filter = isExact ? kFilterPoint : kFilterFourTap,
                                           .border = isExact ? nullptr : kBlack}}},
               .targets = ColorTargets{{to, format, kNumberUnorm}},
               .textureRect = &texels,
               .positionRect = toRect,
               .width = from->GetWidthInFormat(format),
               .height = from->height});
}

Result ConversionDraws::RenderRgbSwizzled(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                                          const ScaledPlacement& placement, SurfaceFormat toFormat,
                                          SurfaceFormat fromFormat, const u8 channels[4]) {
  // The placement serves twice, since the caller already counts in elements; equal size is
  // therefore judged in elements too.
  return DrawStretched(device, to, from, placement, placement, toFormat, fromFormat, channels);
}

Result ConversionDraws::ConvertYuy2ToNv12(VideoDevice* device, SurfaceBase* luma,
                                          SurfaceBase* chroma, SurfaceBase* yuy2,
                                          const ScaledPlacement& placement) {
  constexpr u8 kLuma[4] = {0, kZero, kZero, kZero}, kChroma[4] = {1, 3, kZero, kZero};
  const Result result = RenderRgbSwizzled(device, luma, yuy2, placement, R8, RG8, kLuma);
  // The chroma is not drawn after a failure here. If the chroma draw fails instead, the luma has
  // already been written.
  if (result != kResultOk) return result;
  ScaledPlacement pairs = placement;
  // The target shrinks both ways, but the source only across: an RGBA8 element spans two pixels,
  // while YUY2 has chroma in every row. A picture of 1920 by 1080 reads 960 by 1080 elements into
  // 960 by 540, so the sizes differ and the linear filter mixes rows. Halving the source's bottom
  // as well would lose the lower half.
  for (f32* const edge : {&pairs.toRect.left, &pairs.toRect.top, &pairs.toRect.right,
                          &pairs.toRect.bottom, &pairs.fromRect.left, &pairs.fromRect.right}) {
    *edge /= 2;
  }
  return RenderRgbSwizzled(device, chroma, yuy2, pairs, RG8, RGBA8, kChroma);
}

}  // namespace roz
