/*
 * Turns requests for picture statistics, contrast curves, artefact removal, anaglyphs and
 * sharpening into single shader draws. Each public function picks an operation number and
 * describes surfaces, rectangles and constants, directly or through a shared helper, and
 * RunShaderDraw does the rest. No state is kept here, so the multi-pass jobs rely on the caller:
 * ranges, sums and histograms are first measured from luma and then merged, and the mosquito and
 * block maps are started before they are finished. The view formats must agree between such
 * passes, since a later pass often reads several values of the earlier one as one wider texel.
 */
#include "shader/operations/picture_draws.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "platform/rounding.h"
#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_dispatch.h"
#include "shader/operations/shader_draw.h"

namespace roz {

namespace {

using enum SurfaceFormat;

// Bounds both lists of a MultiDraw. MergeHistograms4x4 needs the full eight on either side, as it
// reads eight surfaces and writes eight.
constexpr u32 kMostTargets = 8;

// False for what RunShaderDraw could not even be asked: the surface gives the measures.
bool IsThere(const SurfaceBase* surface) {
  // The trace is the only sign of which check refused the draw, because the callers just return
  // kResultFailed.
  if (surface == nullptr) ROZ_LOG(kLogVideoProcess);
  return surface != nullptr;
}

// One format for a whole list of surfaces, used for targets and textures alike; each side reads
// only the field meant for it. The span doesn't own its list, so the list has to live until the
// draw has been made.
struct SurfaceView {
  std::span<SurfaceBase* const> surfaces;
  SurfaceFormat format;
  u32 numberFormat = kNumberUnorm;      // of targets
  u32 numericClass = kClassNormalised;  // of textures
};

// Several textures into several targets.
struct MultiDraw {
  TextureInput textures[kMostTargets];
  ColorTarget targets[kMostTargets];
  u32 textureCount = 0, targetCount = 0;

  // Copies without checking the count, so neither list may exceed kMostTargets. ReduceToQuarter
  // tests this at run time, and the histogram functions guarantee it by the fixed extents of their
  // spans.
  MultiDraw(const SurfaceView& to, const SurfaceView& from) {
    for (SurfaceBase* const surface : to.surfaces) {
      targets[targetCount++] = {surface, to.format, to.numberFormat};
    }
    for (SurfaceBase* const surface : from.surfaces) {
      textures[textureCount++] = {surface,
                                  {.format = from.format, .numericClass = from.numericClass}};
    }
  }
  // Both spans point into this object's own arrays. It must therefore be a named local that
  // outlives the call to RunShaderDraw, not a temporary inside a helper.
  std::span<const TextureInput> GetTextures() const { return {textures, textureCount}; }
  std::span<const ColorTarget> GetTargets() const { return {targets, targetCount}; }
};

Result ReduceToQuarter(VideoDevice* device, u32 operation, const SurfaceView& to,
                       const SurfaceView& from, u32 width, u32 height) {
  // An empty source list is refused before element 0 is read, and a list of eight is refused too:
  // seven is the most that passes here. Only the first source is tested for null, since it alone
  // is dereferenced for the measures.
  const bool fits = !from.surfaces.empty() && from.surfaces.size() < kMostTargets &&
                    to.surfaces.size() < kMostTargets;
  if (!fits || !IsThere(from.surfaces[0])) return kResultFailed;
  const MultiDraw lists(to, from);
  // The first source stands for all of them: its size sets the scale of the texture coordinates,
  // so the sources of one call should be equally large. The height is divided by 4 here, but the
  // width only through the wider view format. The lower bound of 1 keeps a source of fewer than
  // four rows from giving a height of zero.
  const SurfaceBase& source = *from.surfaces[0];
  const FloatRect grid = QuarterGrid(width, height);
  return RunShaderDraw(device,
                       {.operation = operation,
                        .jobTags = {kTagContrastDraw},
                        .textures = lists.GetTextures(),
                        .targets = lists.GetTargets(),
                        .textureRect = &grid,
                        .positionRect = grid,
                        .width = source.GetWidthInFormat(from.format),
                        .height = std::max(1u, source.height / 4),
                        .vertexEntries = Registers{Register(4, 0, 1.0f / f32(source.height))}});
}

// Adds up histograms of blocks: four in a row, `rows` below each other.
Result MergeHistograms(VideoDevice* device, u32 operation, std::span<SurfaceBase* const, 8> to,
                       std::span<SurfaceBase* const> from, u32 width, u32 height, u32 rows) {
  // Element 0 exists without a test for emptiness, because both callers pass spans with a fixed
  // extent of two or eight.
  if (!IsThere(from[0])) return kResultFailed;
  const MultiDraw lists({to, RGBA32I, kNumberUint},
                        {.surfaces = from, .format = R32I, .numericClass = kClassInteger});
  // Seen as R32I, each RGBA32I texel counts as four, so four histograms in a row span 16 texels.
  // That is why the width is divided by 16 below, but the height only by `rows`.
  const u32 fromWidth = from[0]->GetWidthInFormat(R32I), fromHeight = from[0]->height;
  // Width and height count the blocks of the input. The first term is a quarter rounded up: 120
  // blocks give 495 / 16 = 30, and 121 give 499 / 16 = 31, so a partial group at the edge still
  // gets its own result.
  const FloatRect grid = FloatRect::FromSize((4 * width + 15) / 16, DivideUp(height, rows));
  return RunShaderDraw(
      device,
      {.operation = operation,
       .jobTags = {kTagContrastDraw},
       .textures = lists.GetTextures(),
       .pixelConstants = Registers{Register(0, 2.0f / f32(fromWidth), 2.0f / f32(fromHeight))},
       .targets = lists.GetTargets(),
       .textureRect = &grid,
       .positionRect = grid,
       .width = std::max(1u, fromWidth / 16),
       .height = std::max(1u, fromHeight / rows)});
}

// Shared by the luma and chroma passes, which differ in operation, mapping and the optional
// register 4. The curve is filtered linearly, so a value that falls between two entries blends
// them instead of jumping.
Result ApplyCurveInRgb(VideoDevice* device, u32 operation, SurfaceBase* to, SurfaceBase* luma,
                       SurfaceBase* chroma, SurfaceBase* curve, const ElementMapping& mapping,
                       const ColorConversionMatrix& matrix,
                       std::span<const IndexedEntry> moreConstants) {
  // Registers 0 to 2 take the matrix rows, 3 a fixed one, and 4 whatever the caller adds. There is
  // room for just one more entry, so `moreConstants` may hold one or none; its size also decides
  // how many registers are sent.
  IndexedEntry constants[5];
  std::ranges::copy(MatrixRows(matrix, 0), constants);
  constants[3] = Register(3, 1);
  std::ranges::copy(moreConstants, constants + 4);
  return RunShaderDraw(
      device,
      {.operation = operation,
       .jobTags = {kTagContrastDraw},
       .textures =
           TextureInputs{
               {luma, {.format = RGBA8}},
               {chroma, {.format = RGBA8}},
               {curve, {.format = R32F, .filter = kFilterLinear, .numericClass = kClassScaled}}},
       .pixelConstants = {constants, 4 + moreConstants.size()},
       .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
       .textureRect = &mapping.texels,
       .positionRect = mapping.position,
       .width = mapping.width,
       .height = mapping.height});
}

// A picture into a map that may have another size.
Result DrawMap(VideoDevice* device, u32 operation, JobTag jobTag, const ColorTarget& to,
               const TextureInput& from, const FloatRect& position,
               std::span<const f32> parameters = {}) {
  // The source is dereferenced at once and has to exist, as do the surfaces whose size the callers
  // pass as `position`. The quad samples the whole source whatever the size of the target
  // rectangle, which is what scales the picture to the map.
  const SurfaceBase& source = *from.surface;
  const FloatRect texels = WholeSurface(source);
  // Register 1 starts as zeros, so a single parameter leaves its other values at 0. Without
  // parameters only register 0 is sent.
  IndexedEntry constants[] = {ReciprocalSize(0, source.width, source.height), Register(1, 0)};
  std::ranges::copy(parameters, constants[1].f);
  return RunShaderDraw(device, {.operation = operation,
                                .jobTags = {jobTag},
                                .textures = {&from, 1},
                                .pixelConstants = {constants, parameters.empty() ? 1u : 2u},
                                .targets = {&to, 1},
                                .textureRect = &texels,
                                .positionRect = position,
                                .width = source.width,
                                .height = source.height});
}

}  // namespace

// --- Statistics

Result MeasureLumaRange(VideoDevice* device, SurfaceBase* least, SurfaceBase* greatest,
                        SurfaceBase* luma, u32 width, u32 height) {
  // Writes R8 so that MergeLumaRanges can read the results as RGBA8, four neighbours to a texel.
  // That lets the merge be repeated on its own output, each time with a quarter of the width and
  // height.
  return ReduceToQuarter(device, 10, {SurfaceList{least, greatest}, R8}, {SurfaceList{luma}, RGBA8},
                         width, height);
}

Result MergeLumaRanges(VideoDevice* device, SurfaceBase* least, SurfaceBase* greatest,
                       SurfaceBase* fromLeast, SurfaceBase* fromGreatest, u32 width, u32 height) {
  return ReduceToQuarter(device, 11, {SurfaceList{least, greatest}, R8},
                         {SurfaceList{fromLeast, fromGreatest}, RGBA8}, width, height);
}

Result SumLuma(VideoDevice* device, std::span<SurfaceBase* const> sums, SurfaceBase* luma,
               u32 width, u32 height) {
  // Sums leave the byte range, so the targets are R32F. MergeLumaSums reads them back as RGBA32F
  // and gets four neighbouring sums from one texel.
  return ReduceToQuarter(device, 12, {sums, R32F, kNumberFloat}, {SurfaceList{luma}, RGBA8}, width,
                         height);
}

Result MergeLumaSums(VideoDevice* device, std::span<SurfaceBase* const> sums,
                     std::span<SurfaceBase* const> fromSums, u32 width, u32 height) {
  return ReduceToQuarter(device, 13, {sums, R32F, kNumberFloat}, {fromSums, RGBA32F}, width,
                         height);
}

// --- Histograms

Result CountLumaLevels(VideoDevice* device, std::span<SurfaceBase* const, 2> histograms,
                       SurfaceBase* luma, const FloatRect& rect) {
  if (!IsThere(luma)) return kResultFailed;
  // The view keeps the surface's own format but reads it as integers, so the shader gets raw
  // levels rather than fractions.
  const MultiDraw lists(
      {histograms, RGBA32I, kNumberUint},
      {.surfaces = {&luma, 1}, .format = luma->format, .numericClass = kClassInteger});

  // One counter for each of 32 bins. 16 of them share four words, a byte each; the other 16 take
  // the upper halves of the same bytes.
  constexpr u32 kBins = 32;
  // Register 0 holds a step of two texels as a fraction of the surface, and the bins follow from
  // register 1 on.
  IndexedEntry constants[1 + kBins] = {
      Register(0, 2.0f / f32(luma->width), 2.0f / f32(luma->height))};
  // Each entry is the amount to add for one hit in that bin. Bin 5 gives word 1 and a shift of 8,
  // so 256; bin 21 lands on the same byte but starts from 16, so 4096. Adding entries thus counts
  // two bins in one byte, and each half can hold no more than 15 before it spills into its
  // neighbour.
  for (u32 bin = 0; bin < kBins; ++bin) {
    const u32 one = bin < 16 ? 1 : 16;
    constants[1 + bin] = {1 + bin, {.u = {}}};
    constants[1 + bin].u[bin % 16 / 4] = one << 8 * (bin % 4);
  }
  // The size comes from the rectangle, not the surface. Each target texel stands for 16 by 8 luma
  // texels, rounded up, so 1920 by 1080 gives 120 by 135 blocks; that is the size
  // MergeHistograms4x8 then expects.
  const u32 width = TruncateTo<u32>(rect.right - rect.left);
  const u32 height = TruncateTo<u32>(rect.bottom - rect.top);
  return RunShaderDraw(
      device, {.operation = 14,
               .jobTags = {kTagContrastDraw},
               .textures = lists.GetTextures(),
               .pixelConstants = constants,
               .targets = lists.GetTargets(),
               .textureRect = &rect,
               .positionRect = FloatRect::FromSize(DivideUp(width, 16), DivideUp(height, 8)),
               .width = luma->width,
               .height = luma->height});
}

// Takes the pair of surfaces that CountLumaLevels fills. Eight RGBA32I targets have 32 words per
// texel, enough for a full word per bin in place of half a byte. Blocks of 16 by 8 merged four by
// eight cover 64 by 64 luma texels.
Result MergeHistograms4x8(VideoDevice* device, std::span<SurfaceBase* const, 8> histograms,
                          std::span<SurfaceBase* const, 2> from, u32 width, u32 height) {
  return MergeHistograms(device, 15, histograms, from, width, height, 8);
}

// Input and output have the same layout of eight surfaces, so this can follow MergeHistograms4x8
// and then itself. From 64 by 64 luma texels, one pass reaches 256 by 256.
Result MergeHistograms4x4(VideoDevice* device, std::span<SurfaceBase* const, 8> histograms,
                          std::span<SurfaceBase* const, 8> from, u32 width, u32 height) {
  return MergeHistograms(device, 16, histograms, from, width, height, 4);
}

// --- Contrast

Result ApplyLumaCurve(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* curve,
                      SurfaceBase* noiseOrNull, const FloatRect& rect, FloatPoint point,
                      u32 counter) {
  const ElementMapping mapping = MapInElements(*to, *luma, rect, point);
  // The third entry is built even when there is no noise surface, but the count passed below then
  // leaves it out.
  const TextureInput textures[] = {
      {luma, {.format = RGBA8}},
      {curve, {.format = R32F, .numericClass = kClassScaled}},
      {noiseOrNull, {.format = RGBA32F, .numericClass = kClassScaled}}};
  const bool hasNoise = noiseOrNull != nullptr;
  // Register 0 changes its meaning with the noise texture. With one, it holds the size of that
  // texture and the counter only as 0 or 1; without one, it holds the size of the mapped area and
  // the counter itself.
  const IndexedEntry sizes =
      hasNoise ? Register(0, f32(noiseOrNull->GetWidthInFormat(RGBA32F)), f32(noiseOrNull->height),
                          counter != 0 ? 1 : 0)
               : Register(0, f32(mapping.width), f32(mapping.height), f32(counter));
  return RunShaderDraw(device, {.operation = 17,
                                .jobTags = {kTagContrastDraw},
                                .textures = {textures, hasNoise ? 3u : 2u},
                                .pixelConstants = {&sizes, 1},
                                .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
                                .textureRect = &mapping.texels,
                                .positionRect = mapping.position,
                                .width = mapping.width,
                                .height = mapping.height});
}

Result ApplyChromaGain(VideoDevice* device, SurfaceBase* to, SurfaceBase* chroma, f32 gain,
                       const FloatRect& rect, FloatPoint point) {
  // As 1638 * 2 / 4095 is exactly 0.8, the formula below comes to gain * 2 / 4095: 0 gives 0, 1638
  // gives 0.8 and 4095 gives 2. The second register holds 128 / 255, the neutral chroma byte,
  // around which a gain has to scale to leave grey unchanged.
  constexpr f32 kStep = 2.0f / 4095, kMiddle = 1638;
  const ElementMapping mapping = MapInElements(*to, *chroma, rect, point);
  return RunShaderDraw(
      device, {.operation = 18,
               .jobTags = {kTagContrastDraw},
               .textures = TextureInputs{{chroma, {.format = RGBA8}}},
               .pixelConstants = Registers{FilledRegister(0, (gain - kMiddle) * kStep + 0.8f),
                                           FilledRegister(1, 128.0f / 255)},
               .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
               .textureRect = &mapping.texels,
               .positionRect = mapping.position,
               .width = mapping.width,
               .height = mapping.height});
}

Result ApplyRgbCurveToLuma(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                           SurfaceBase* chroma, SurfaceBase* curve, const FloatRect& rect,
                           FloatPoint point, const ColorConversionMatrix& matrix, u32 counter) {
  const ElementMapping mapping = MapInElements(*to, *luma, rect, point);
  // Register 4 is sent even when the counter is 0, then as zeros, so the luma operation finds it
  // set in either case. The chroma pass sends no such register.
  const IndexedEntry noise =
      counter != 0 ? Register(4, f32(mapping.width), f32(mapping.height), f32(counter))
                   : Register(4, 0);
  return ApplyCurveInRgb(device, 19, to, luma, chroma, curve, mapping, matrix, {&noise, 1});
}

Result ApplyRgbCurveToChroma(VideoDevice* device, SurfaceBase* to, SurfaceBase* luma,
                             SurfaceBase* chroma, SurfaceBase* curve, const FloatRect& rect,
                             FloatPoint point, const ColorConversionMatrix& matrix) {
  // The mapping follows the chroma surface, whose elements are what this pass writes, while luma
  // is only read to form the RGB value.
  return ApplyCurveInRgb(device, 20, to, luma, chroma, curve,
                         MapInElements(*to, *chroma, rect, point), matrix, {});
}

// --- Detail and artefacts

Result RemoveArtefacts(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                       SurfaceBase* mosquitoMap, SurfaceBase* blockingMap,
                       const ArtefactWeights& weights) {
  // Registers 0 to 2 hold sizes and weights, and the table fills 3 to 34, one register for each
  // step of a 255th.
  constexpr u32 kSteps = 32, kFirstStep = 3;
  IndexedEntry constants[kFirstStep + kSteps] = {
      ReciprocalSize(0, from->width, from->height),
      Register(1, weights.mosquito, weights.mosquitoLimit, 1),
      Register(2, weights.blocking, weights.blockingLimit, weights.reserved)};
  // An exponential decay over differences from 0 to 31 on the byte scale. Shifting by the last
  // value and dividing by the remaining span makes entry 0 exactly 1 and entry 31 exactly 0, so
  // the table ends without a jump. With a decay of 0.1 the last raw value is about 0.297, and step
  // 10 goes from 0.676 to about 0.54.
  const auto getFalloff = [&](u32 step) {
    return f32(std::exp(f64(-(f32(step) / 255) / weights.decay)));
  };
  const f32 last = getFalloff(kSteps - 1);
  // The threshold never reaches the shader; it only decides here between the curve and a table of
  // zeros.
  const bool falls = weights.threshold < weights.decay;
  for (u32 i = 0; i < kSteps; ++i) {
    constants[kFirstStep + i] =
        Register(kFirstStep + i, falls ? (getFalloff(i) - last) / (1 - last) : 0);
  }
  const FloatRect whole = WholeSurface(*from);
  // A weight of zero only replaces the tag of its map by kTagNone. Both maps stay bound as
  // textures, so the slots don't move.
  return RunShaderDraw(device, {.operation = 33,
                                .jobTags = {weights.mosquito != 0 ? kTagMosquitoMap : kTagNone,
                                            weights.blocking != 0 ? kTagBlockMap : kTagNone},
                                .textures = TextureInputs{{from}, {mosquitoMap}, {blockingMap}},
                                .pixelConstants = constants,
                                .targets = ColorTargets{{to, to->format, kNumberUnorm}},
                                .textureRect = &whole,
                                .positionRect = whole,
                                .width = from->width,
                                .height = from->height});
}

Result StartMosquitoMap(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, f32 a, f32 b) {
  // DrawMap places the two values side by side in register 1.
  const f32 parameters[] = {a, b};
  return DrawMap(device, 34, kTagMosquitoMap, {to, to->format, kNumberUnorm}, {from},
                 WholeSurface(*to), parameters);
}

Result FinishMosquitoMap(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, f32 a, f32 b) {
  const f32 parameters[] = {a, b};
  return DrawMap(device, 35, kTagMosquitoMap, {to, to->format, kNumberUnorm}, {from},
                 WholeSurface(*from), parameters);
}

Result StartBlockMap(VideoDevice* device, SurfaceBase* to, SurfaceBase* from) {
  // R32F here has to match the view in FinishBlockMap, which reads this target back before writing
  // it out in the final surface's own format.
  return DrawMap(device, 66, kTagBlockMap, {to, R32F, kNumberFloat}, {from}, WholeSurface(*to));
}

Result FinishBlockMap(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, f32 strength) {
  return DrawMap(device, 67, kTagBlockMap, {to, to->format, kNumberUnorm}, {from, {.format = R32F}},
                 WholeSurface(*to), {&strength, 1});
}

Result MakeAnaglyph(VideoDevice* device, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                    const FloatRect& toRect, FloatPoint firstPoint, FloatPoint secondPoint,
                    bool haveRedFirst) {
  // The source rectangle has the size of `toRect`, so nothing is scaled. It is laid out for the
  // first picture only; the second is reached by the shift below.
  const FloatRect texels = {firstPoint.x, firstPoint.y, firstPoint.x + toRect.right - toRect.left,
                            firstPoint.y + toRect.bottom - toRect.top};
  // The offset is a fraction of the first surface's size, so it fits the second picture only if
  // both are equally large. Points 96 texels apart in a width of 1920 give 0.05.
  const IndexedEntry shift = Register(4, (secondPoint.x - firstPoint.x) / f32(first->width),
                                      (secondPoint.y - firstPoint.y) / f32(first->height));
  TextureView view;
  // Exchanges the first and third channel in both views, and the target gets the same flag.
  // SharpenPlane pairs its channel order 2, 1, 0, 3 with a 1 in that field too, so the two
  // settings should be changed together.
  if (haveRedFirst) std::swap(view.channels[0], view.channels[2]);
  return RunShaderDraw(device,
                       {.operation = 69,
                        .textures = TextureInputs{{first, view}, {second, view}},
                        .targets = ColorTargets{{to, to->format, kNumberUnorm, haveRedFirst}},
                        .textureRect = &texels,
                        .positionRect = toRect,
                        .width = first->width,
                        .height = first->height,
                        .vertexEntries = {&shift, 1}});
}

Result SharpenPlane(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, const FloatRect& rect,
                    FloatPoint point, f32 strength) {
  const ElementMapping mapping = MapInElements(*to, *from, rect, point);
  // One element as a fraction of the mapped size. The vertex register holds it with both signs,
  // which gives the offsets to the neighbours on either side, and register 3 repeats it for the
  // pixel stage. The strength goes in as a quarter, so 1 becomes 0.25.
  const f32 x = 1.0f / f32(mapping.width), y = 1.0f / f32(mapping.height);
  return RunShaderDraw(
      device, {.operation = 52,
               .jobTags = {kTagSharpen},
               .textures = TextureInputs{{from, {.format = RGBA8, .channels = {2, 1, 0, 3}}}},
               .pixelConstants =
                   Registers{FilledRegister(0, 10.0f / 255), FilledRegister(1, strength * 0.25f),
                             FilledRegister(2, 25.0f / 255), Register(3, x, y)},
               .targets = ColorTargets{{to, RGBA8, kNumberUnorm, 1}},
               .textureRect = &mapping.texels,
               .positionRect = mapping.position,
               .width = mapping.width,
               .height = mapping.height,
               .vertexEntries = Registers{Register(4, -x, x, -y, y)}});
}

}  // namespace roz
