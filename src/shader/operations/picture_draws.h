#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

// Draws that measure or change a picture. All fail where the GPU lacks the program. Rectangles are
// in pixels of the source, points in those of the target; what is drawn keeps its size.
namespace roz {

// --- Statistics: each target has an element for every four by four of the source

// Least and greatest luma.
Result MeasureLumaRange(VideoDevice*, SurfaceBase* least, SurfaceBase* greatest, SurfaceBase* luma,
                        u32 width, u32 height);
Result MergeLumaRanges(VideoDevice*, SurfaceBase* least, SurfaceBase* greatest,
                       SurfaceBase* fromLeast, SurfaceBase* fromGreatest, u32 width, u32 height);

// Sums, and sums of squares; at most seven targets.
Result SumLuma(VideoDevice*, std::span<SurfaceBase* const> sums, SurfaceBase* luma, u32 width,
               u32 height);
Result MergeLumaSums(VideoDevice*, std::span<SurfaceBase* const> sums,
                     std::span<SurfaceBase* const> fromSums, u32 width, u32 height);

// --- Histograms: of 16 by 8 pixels, then of four by eight and of four by four of the blocks before

Result CountLumaLevels(VideoDevice*, std::span<SurfaceBase* const, 2> histograms, SurfaceBase* luma,
                       const FloatRect&);
Result MergeHistograms4x8(VideoDevice*, std::span<SurfaceBase* const, 8> histograms,
                          std::span<SurfaceBase* const, 2> from, u32 width, u32 height);
Result MergeHistograms4x4(VideoDevice*, std::span<SurfaceBase* const, 8> histograms,
                          std::span<SurfaceBase* const, 8> from, u32 width, u32 height);

// --- Contrast

// Luma through a curve, with a tile of noise or without. `counter` changes the noise every frame.
Result ApplyLumaCurve(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* curve,
                      SurfaceBase* noiseOrNull, const FloatRect&, FloatPoint, u32 counter);

// Chroma; a gain of 2048 changes nothing.
Result ApplyChromaGain(VideoDevice*, SurfaceBase* to, SurfaceBase* chroma, f32 gain,
                       const FloatRect&, FloatPoint);

// The curve applied in RGB: luma, then chroma.
Result ApplyRgbCurveToLuma(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                           SurfaceBase* curve, const FloatRect&, FloatPoint,
                           const ColorConversionMatrix&, u32 counter);
Result ApplyRgbCurveToChroma(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                             SurfaceBase* curve, const FloatRect&, FloatPoint,
                             const ColorConversionMatrix&);

// --- Detail and artefacts

// What RemoveArtefacts takes from the maps that the others make.
struct ArtefactWeights {
  f32 threshold = 0, decay = 0;  // no falloff unless the threshold is lower
  f32 mosquito = 0, mosquitoLimit = 0;
  f32 reserved = 0;
  f32 blocking = 0, blockingLimit = 0;
};
Result RemoveArtefacts(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* mosquitoMap,
                       SurfaceBase* blockingMap, const ArtefactWeights&);

// The map of mosquito noise in two passes, that of blocking in two more.
Result StartMosquitoMap(VideoDevice*, SurfaceBase* to, SurfaceBase* from, f32 a, f32 b);
Result FinishMosquitoMap(VideoDevice*, SurfaceBase* to, SurfaceBase* from, f32 a, f32 b);
Result StartBlockMap(VideoDevice*, SurfaceBase* to, SurfaceBase* from);
Result FinishBlockMap(VideoDevice*, SurfaceBase* to, SurfaceBase* from, f32 strength);

// Combines two pictures into a rectangle of the target; they are read from points of their own.
Result MakeAnaglyph(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                    const FloatRect& toRect, FloatPoint firstPoint, FloatPoint secondPoint,
                    bool haveRedFirst = false);

// Sharpens a plane.
Result SharpenPlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect&, FloatPoint,
                    f32 strength);

}  // namespace roz
