#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

// Draws that mix pictures, most of them in place. All fail where the GPU lacks the operation.
// Rectangles are in pixels of their surface.
namespace roz {

// --- An AYUV picture over a video

struct OverlayPlacement {
  FloatRect size;  // only its extent counts: the whole target's
  FloatRect fromRect, toRect;
};

// With program 25 or 26, the same one for both planes.
Result BlendAyuvOverLuma(VideoDevice*, SurfaceBase* luma, SurfaceBase* overlay,
                         const OverlayPlacement&, u32 operation);
Result BlendAyuvOverChroma(VideoDevice*, SurfaceBase* chroma, SurfaceBase* overlay,
                           const OverlayPlacement&, u32 operation);
Result BlendAyuvOverNv12(VideoDevice*, SurfaceBase* luma, SurfaceBase* chroma, SurfaceBase* overlay,
                         const OverlayPlacement&, u32 operation);
Result BlendAyuvOverYuy2(VideoDevice*, SurfaceBase* yuy2, SurfaceBase* overlay,
                         const FloatRect& toRect, const FloatRect& fromRect);

// --- A picture with one before it

// By how much they differ; the first one also keeps the result in `previous`. From `strength`, in
// steps of 8 bits, a difference counts as motion.
Result UpdateDifference(VideoDevice*, SurfaceBase* to, SurfaceBase* current, SurfaceBase* previous,
                        f32 strength);
Result MeasureDifference(VideoDevice*, SurfaceBase* to, SurfaceBase* current, SurfaceBase* previous,
                         f32 strength);

// By a weight; the history follows.
Result MixWithHistory(VideoDevice*, SurfaceBase* to, SurfaceBase* current, SurfaceBase* history,
                      f32 weight);

// --- Others

// Mixes two pictures by a weight: whole, or a part at a point of the output.
Result MixPictures(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                   f32 weight);
Result MixPicturePart(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                      const FloatRect&, FloatPoint, f32 weight);

// A logo over a frame, into both fields' luma and the chroma.
struct LogoTargets {
  SurfaceBase *topLuma = nullptr, *bottomLuma = nullptr, *chroma = nullptr;
};
Result DrawLogo(VideoDevice*, const LogoTargets&, SurfaceBase* luma, SurfaceBase* chroma,
                SurfaceBase* logo, f32 alpha, const ColorConversionMatrix& toRgb,
                const ColorConversionMatrix& toYuv, const FloatRect&);

// Chroma through a lookup table: operation 30, 53 or 54.
Result RunChromaLookup(VideoDevice*, SurfaceBase* to, SurfaceBase* chroma, SurfaceBase* lookup,
                       SurfaceBase* luma, const FloatRect&, FloatPoint, u32 operation,
                       const f32 (&parameters)[5]);

}  // namespace roz
