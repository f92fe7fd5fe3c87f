#include "vp/steps/substream_blend_shaders.h"

#include <algorithm>
#include <cmath>

#include "core/video/picture_place.h"
#include "diagnostics/profile_scopes.h"
#include "shader/operations/blend_draws.h"
#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"
#include "vp/gamma_settings.h"

namespace roz {
namespace {

// The part of a plane that a program may read: no further than the picture is shown, but something.
struct Extent {
  Extent(const SurfaceBase& plane, f32 right, f32 bottom)
      : width(std::min(TruncateTo<u32>(std::ceil(right)), plane.width)),
        height(std::min(TruncateTo<u32>(std::ceil(bottom)), plane.height)) {}

  u32 width, height;
};

}  // namespace

Result SubstreamBlendShaderFilter::Blend(VideoDevice* device, VideoResource* video,
                                         VideoResource* substream, const FloatRect& fromRect,
                                         const FloatRect& toRect) {
  if (device == nullptr || video == nullptr || substream == nullptr) return kResultFailed;
  if (!CanBlendSubstream(video->format)) return kResultOk;
  const FilterProfileScope scope(device, 32);
  SurfacePlanes* const frame = video->GetPlaneSet(kFrame);
  SurfacePlanes* const overlayFrame = substream->GetPlaneSet(kFrame);
  if (frame == nullptr || overlayFrame == nullptr) return kResultFailed;
  SurfaceBase* const overlay = overlayFrame->GetPlane(0);
  FloatRect shared = AlignToChroma(toRect);
  const auto getSource = [&] { return PicturePlace{fromRect, toRect}.GetSource(shared); };
  if (video->format == ResourceFormat::YUY2) {  // an element holds two pixels
    shared.top = toRect.top;
    shared.bottom = toRect.bottom;
    const FloatRect pairs = {shared.left / 2, shared.top, shared.right / 2, shared.bottom};
    return BlendAyuvOverYuy2(device, frame->GetPlane(0), overlay, pairs, getSource());
  }
  const FloatRect size = FloatRect::FromSize(video->width, video->height);
  const Result result =
      BlendAyuvOverLuma(device, frame->GetPlane(0), overlay, {size, fromRect, toRect}, 26);
  return result == kResultOk ? BlendAyuvOverChroma(device, frame->GetPlane(1), overlay,
                                                   {size, getSource(), shared}, 26)
                             : result;
}

Result SubstreamBlendCscShaderFilter::Blend(VideoDevice* device, SurfacePlanes* to,
                                            SurfacePlanes* video, SurfacePlanes* substream,
                                            const SubstreamBlendRects& rects, u32 background,
                                            const ColorConversionMatrix& matrix) {
  if (device == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, 31);
  const auto draw = [&, exponent = GetConversionGamma(device)](const SubstreamBlendRects& part) {
    return Render(device, to, video, substream, part, background, matrix, exponent);
  };
  const FloatRect seen = Intersect(rects.videoTo, rects.target);
  if (seen == rects.target || HaveSameSize(rects.videoTo, rects.videoFrom)) return draw(rects);

  // The filter would mix a scaled video with the bars around it. So those are drawn without it.
  constexpr f32 kFarAway = 1 << 16;
  SubstreamBlendRects part = rects;
  part.target = seen;
  Result result = draw(part);
  part.videoTo.left += kFarAway;
  part.videoTo.right += kFarAway;
  for (const FloatRect& band : GetBands(rects.target, seen)) {
    part.target = band;
    const bool isEmpty = band.left >= band.right || band.top >= band.bottom;
    if (result == kResultOk && !isEmpty) result = draw(part);
  }
  return result;
}

Result SubstreamBlendCscShaderFilter::Render(VideoDevice* device, SurfacePlanes* to,
                                             SurfacePlanes* video, SurfacePlanes* substream,
                                             const SubstreamBlendRects& request, u32 background,
                                             const ColorConversionMatrix& matrix, f32 exponent) {
  constexpr u32 kClamp = 2, kBorder = 6;
  constexpr u8 kZero = kChannelZero;
  if (device == nullptr || to == nullptr || video == nullptr || substream == nullptr) {
    return kResultFailed;
  }
  SurfaceBase* const target = to->GetPlane(0);
  SurfaceBase* const luma = video->GetPlane(0);
  SurfaceBase* const chroma = video->GetPlane(1);
  SurfaceBase* const overlay = substream->GetPlane(0);
  for (const SurfaceBase* const plane : {target, luma, chroma, overlay}) {
    if (plane == nullptr) return kResultFailed;
  }

  SubstreamBlendRects rects = request;
  rects.target = Intersect(rects.target, WholeSurface(*target));
  if (IsEmpty(rects.target)) return kResultOk;

  const FloatRect& from = rects.videoFrom;
  const Extent lumaPart(*luma, from.right, from.bottom);
  const Extent chromaPart(*chroma, from.right * 0.5f, from.bottom * 0.5f);
  const Extent overlayPart(*overlay, rects.substreamFrom.right, rects.substreamFrom.bottom);
  const auto getBackground = [background](u32 shift) {
    return f32(background >> shift & 0xFF) / 256;
  };
  const f32 y = getBackground(16), u = getBackground(8), v = getBackground(0);
  const f32 lumaBorder[] = {y, y, y, y}, chromaBorder[] = {u, v, u, v}, overlayBorder[4] = {};
  // Without bars, the filter goes on with the last pixels.
  const bool hasBars = Intersect(rects.videoTo, rects.target) != rects.target;
  const u32 addressMode = hasBars ? kBorder : kClamp;

  // Corners of the target; then where each one lies in the video and in the substream.
  const FloatRect& area = rects.target;
  const FloatRect videoPart = MapWithHalfTexel(rects.GetVideoPart());
  const FloatRect part = rects.GetSubstreamPart();
  const auto getCorner = [&](u32 index, f32 videoX, f32 videoY, f32 x, f32 top) {
    return Register(index, videoX / f32(lumaPart.width), videoY / f32(lumaPart.height),
                    x / f32(overlayPart.width), top / f32(overlayPart.height));
  };
  const IndexedEntry vertices[] = {
      Register(0, area.left, area.top, area.right, area.top),
      Register(1, area.right, area.bottom, area.left, area.bottom),
      getCorner(2, videoPart.left, videoPart.top, part.left, part.top),
      getCorner(3, videoPart.right, videoPart.top, part.right, part.top),
      getCorner(4, videoPart.right, videoPart.bottom, part.right, part.bottom),
      getCorner(5, videoPart.left, videoPart.bottom, part.left, part.bottom)};

  const auto rows = MatrixRows(matrix, 0);
  return RunShaderDraw(
      device, {.operation = 46,
               .jobTags = {exponent != 1 ? kTagGamma : kTagNone},
               .textures = TextureInputs{{luma,
                                          {.channels = {0, kZero, kZero, kZero},
                                           .addressMode = addressMode,
                                           .filter = kFilterLinear,
                                           .border = hasBars ? lumaBorder : nullptr,
                                           .width = lumaPart.width,
                                           .height = lumaPart.height}},
                                         {chroma,
                                          {.channels = {0, 1, kZero, kZero},
                                           .addressMode = addressMode,
                                           .filter = kFilterLinear,
                                           .border = hasBars ? chromaBorder : nullptr,
                                           .width = chromaPart.width,
                                           .height = chromaPart.height}},
                                         {overlay,
                                          {.channels = {2, 1, 0, 3},
                                           .addressMode = kBorder,
                                           .border = overlayBorder,
                                           .width = overlayPart.width,
                                           .height = overlayPart.height}}},
               .pixelConstants = Registers{rows[0], rows[1], rows[2], Register(3, exponent)},
               .targets = ColorTargets{{target, target->format, kNumberUnorm, 1}},
               .positionRect = area,
               .vertexEntries = vertices,
               .replacesQuad = true});
}

}  // namespace roz
