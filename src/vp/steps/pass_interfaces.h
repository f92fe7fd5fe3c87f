#pragma once

#include <memory>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

// Steps of picture processing that a device does either with compute kernels or with shaders; the
// functions at the end make the right one. Rectangles and points are in pixels of their own
// picture. All give kResultOk when the work is on its way.
namespace roz {

// Brightness, contrast, hue and saturation.
class ProcAmpPass : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*) {}
  virtual Result Apply(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
                       const FloatRect& toRect, const FloatRect& fromRect) = 0;
};

// One picture format into another.
class YuvConverter : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*) = 0;
  virtual Result Execute(VideoDevice*, VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect) = 0;
};

// Video onto which substreams can be blended. Nothing else is offered to the host; should one come
// nevertheless, the video goes on without it.
inline bool CanBlendSubstream(ResourceFormat video) {
  return video == ResourceFormat::NV12 || video == ResourceFormat::YUY2;
}

// A subtitle or the like onto a video picture, by the alpha of its pixels.
class SubstreamBlendPass : public RootObject {
 public:
  virtual Result Blend(VideoDevice*, VideoResource* video, VideoResource* substream,
                       const FloatRect& fromRect, const FloatRect& toRect) = 0;
};

// What a blending with colour conversion shows, and where.
struct SubstreamBlendRects {
  FloatRect target;  // the part of the output that is written
  FloatRect videoFrom, videoTo;
  FloatRect substreamFrom, substreamTo;

  // What the target shows of each, in its own pixels.
  FloatRect GetVideoPart() const { return MapTarget(videoTo, videoFrom); }
  FloatRect GetSubstreamPart() const { return MapTarget(substreamTo, substreamFrom); }

 private:
  FloatRect MapTarget(const FloatRect& to, const FloatRect& from) const {
    const f32 x = (from.right - from.left) / (to.right - to.left);
    const f32 y = (from.bottom - from.top) / (to.bottom - to.top);
    return {(target.left - to.left) * x + from.left, (target.top - to.top) * y + from.top,
            (target.right - to.right) * x + from.right,
            (target.bottom - to.bottom) * y + from.bottom};
  }
};

// Video, a substream on it and a background around it, converted to RGB in the same step. The
// background has Y in bits 16 to 23, U in 8 to 15 and V in 0 to 7.
class SubstreamBlendCscPass : public RootObject {
 public:
  virtual Result Blend(VideoDevice*, SurfacePlanes* to, SurfacePlanes* video,
                       SurfacePlanes* substream, const SubstreamBlendRects&, u32 background,
                       const ColorConversionMatrix&) = 0;
};

// Two pictures of equal size above, beside or through each other. Layout: bits, the lowest counts.
class ComposeViewsPass : public RootObject {
 public:
  virtual Result Compose(VideoDevice*, VideoResource* to, VideoResource* first,
                         VideoResource* second, const FloatRect& toRect, FloatPoint firstFrom,
                         FloatPoint secondFrom, u32 layout) = 0;
};

// Two views of equal size as one picture for red and cyan glasses.
class AnaglyphPass : public RootObject {
 public:
  virtual Result Render(VideoDevice*, VideoResource* to, VideoResource* left, VideoResource* right,
                        const FloatRect& toRect, const FloatRect& leftRect,
                        const FloatRect& rightRect) = 0;
};

std::unique_ptr<ProcAmpPass> CreateProcAmpPass(const VideoDevice&);
std::unique_ptr<YuvConverter> CreateYuvConverter(const VideoDevice&);
std::unique_ptr<SubstreamBlendPass> CreateSubstreamBlendPass(const VideoDevice&);
std::unique_ptr<SubstreamBlendCscPass> CreateSubstreamBlendCscPass(const VideoDevice&);
std::unique_ptr<ComposeViewsPass> CreateComposeViewsPass(const VideoDevice&);
std::unique_ptr<AnaglyphPass> CreateAnaglyphPass(const VideoDevice&);

}  // namespace roz
