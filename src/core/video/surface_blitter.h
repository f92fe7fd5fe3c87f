#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

enum BlitFlags : u32 {
  kBlitFilter = 1,  // may scale
  kBlitRotate = 2,
  kBlitOnlyCopy = 4,  // no specialised operation
  kBlitDownscale = 0x10
};

inline constexpr u32 kBlackVideo = 0x108080;  // to fill video with

struct BlitParams {
  u32 flags = 0;
  u32 rotation = 0, filterArgument = 0;
  VideoResource* weightTable = nullptr;
  const ColorConversionMatrix* matrix = nullptr;
};

// Copies, converts, scales and fills surfaces. It draws nothing itself: formats, sizes and flags
// decide which operation of the GPU family does the work, or that the host does it. Without a
// rectangle the whole surface is meant.
class SurfaceBlitter : public RootObject {
 public:
  SurfaceBlitter();
  ~SurfaceBlitter() override;

  Result CreateOperationTable(VideoDevice*);
  void ReleaseResources(VideoDevice*);

  virtual Result BltWithFormats(VideoDevice*, VideoResource* to, VideoResource* from,
                                const FloatRect* toRect = nullptr,
                                const FloatRect* fromRect = nullptr, const BlitParams& = {});
  Result CopyRect(VideoDevice*, SurfacePlanes* to, SurfacePlanes* from,
                  const FloatRect* toRect = nullptr, const FloatRect* fromRect = nullptr,
                  const BlitParams& = {});
  // Two fields into a frame; the rectangles have equal sizes and are in rows of it.
  Result WeaveRects(VideoDevice*, SurfacePlanes* to, SurfacePlanes* first, SurfacePlanes* second,
                    const FloatRect& toRect, const FloatRect& fromRect);
  virtual Result ConvertSurfaceRect(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                                    const FloatRect* toRect = nullptr,
                                    const FloatRect* fromRect = nullptr, const BlitParams& = {});

  // color: bytes B, G, R, A or V, U, Y, A
  Result ColorFill(VideoDevice*, VideoResource*, u32 color, const FloatRect* = nullptr);
  Result ColorFillByFormat(VideoDevice*, VideoResource*, u32 color, const FloatRect&);
  Result FillPlaneRect(VideoDevice*, SurfaceBase*, u32 value, const FloatRect* = nullptr);

 protected:
  virtual Result BltFallback(VideoDevice*, VideoResource* to, VideoResource* from,
                             const FloatRect& toRect, const FloatRect& fromRect,
                             const BlitParams&) = 0;
  // kResultNotHandled: the fill goes plane by plane.
  virtual Result ColorFillImpl(VideoDevice*, VideoResource*, u32 color, const FloatRect&) = 0;

 private:
  struct Operations;
  struct Request;

  PictureConverter* GetOperation(VideoDevice*);
  Result RunDownscale(const Request&);
  Result RunConversion(const Request&);
  Result RunScaling(const Request&, bool isRgb);
  Result CopyFrames(const Request&);
  Result WeaveFields(const Request&);
  Result CopyFields(const Request&);

  std::unique_ptr<Operations> operations_;
};

}  // namespace roz
