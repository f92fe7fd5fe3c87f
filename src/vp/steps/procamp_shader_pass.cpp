/*
 * Adjusts the colours of video pictures by drawing them with pixel shaders. Gains turns the four
 * controls into linear factors, and DrawProcAmp makes each draw with them in three constant
 * registers. Pictures of the NV12 kind are drawn plane by plane and scaled in the same draw.
 * Packed ones go through ApplyToPacked, which leaves scaling to the blitter with intermediate_
 * between, and RenderPacked, which takes UYVY through reordered_. Both work surfaces stay for
 * later calls until ReleaseResources.
 */
#include "vp/steps/procamp_shader_pass.h"

#include <algorithm>
#include <cmath>

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/picture_place.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"
#include "vp/processor/blt_frame.h"

namespace roz {
namespace {

using enum SurfaceFormat;

// What the programs do: each channel times a gain, plus an offset, plus the other channel of a pair
// of chroma values times a gain.
struct Gains {
  explicit Gains(const f32 procAmp[4]) : contrast(procAmp[1]) {
    const f32 brightness = procAmp[0], saturation = procAmp[3];
    // Hue comes in degrees; the factor is pi / 180.
    const f32 angle = procAmp[2] * 0.017453292f;
    cross = f32(std::sin(f64(angle))) * contrast * saturation;
    same = f32(std::cos(f64(angle))) * contrast * saturation;
    // Contrast turns about black at 16, not about 0, and the result is scaled to 0 to 1. With
    // contrast 1.5 and brightness 10 the offset is (10 + 16 - 24) / 255, or 2 / 255, so a luma of
    // 16 becomes 24 + 2 = 26: black plus the brightness.
    lumaOffset = (brightness + 16 - 16 * contrast) / 255;
    // Chroma is rotated and stretched about its neutral value 128. The offsets make up for the
    // gains being applied to the raw values, so U and V of 128 stay 128 whatever the controls are.
    uOffset = (128 - 128 * cross - 128 * same) / 255;
    vOffset = (128 + 128 * cross - 128 * same) / 255;
  }

  f32 contrast, same, cross, lumaOffset, uOffset, vOffset;
};

// One format serves both for sampling the source and for writing the target, so bytes keep their
// places in an element.
struct Planes {
  SurfaceBase *to, *from;
  FloatRect toRect, fromRect;  // in pixels of the planes
  SurfaceFormat format;
  u32 filter = kFilterPoint;
  bool swapsElements = false;  // each two neighbours
};

Result DrawProcAmp(VideoDevice* device, u32 operation, const Planes& planes,
                   const IndexedEntry (&constants)[3]) {
  TextureInput input = {planes.from, {.format = planes.format, .filter = planes.filter}};
  // Swapping each two bytes makes Y U Y V of U Y V Y, and a second swap undoes the first. It
  // happens on sampling, so the gains already meet the new order.
  constexpr u8 kSwapped[] = {1, 0, 3, 2};
  if (planes.swapsElements) std::ranges::copy(kSwapped, input.view.channels);
  const TextureInput inputs[] = {input, input};  // the chroma program samples twice
  // Both rectangles are turned into elements of the chosen view, which are larger than the plane's
  // own when four bytes are taken at a time.
  FloatRect texels = planes.from->ScaleRectToPlane(planes.fromRect, planes.format);
  if (planes.filter != kFilterPoint) texels = MapWithHalfTexel(texels);
  return RunShaderDraw(device,
                       {.operation = operation,
                        .textures = {inputs, operation == 37 ? 2u : 1u},
                        .pixelConstants = constants,
                        .targets = ColorTargets{{planes.to, planes.format, kNumberUnorm}},
                        .textureRect = &texels,
                        .positionRect = planes.to->ScaleRectToPlane(planes.toRect, planes.format),
                        .width = planes.from->GetWidthInFormat(planes.format),
                        .height = planes.from->height});
}

// Four bytes at a time, if the picture keeps its size and its rows begin and end with such
// elements.
Planes ChooseView(SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                  const FloatRect& fromRect, SurfaceFormat sampleFormat) {
  // A scaled draw must keep the plane's own format: filtering elements of four bytes would mix
  // each value with the one four bytes away instead of its neighbour.
  const bool isScaled = !HaveSameSize(toRect, fromRect);
  const bool isInWords = !isScaled && HasWholeWords(*to, toRect) && HasWholeWords(*from, fromRect);
  return {to,
          from,
          toRect,
          fromRect,
          isInWords ? RGBA8 : sampleFormat,
          isScaled ? kFilterLinear : kFilterPoint};
}

f32 GetArea(const FloatRect& rect) { return (rect.right - rect.left) * (rect.bottom - rect.top); }

}  // namespace

Result ProcAmpShaderPass::RenderLuma(VideoDevice* device, const f32 procAmp[4], SurfaceBase* to,
                                     SurfaceBase* from, const FloatRect& toRect,
                                     const FloatRect& fromRect) {
  // Luma has no partner to mix with, hence the zero in the last register.
  const Gains gains(procAmp);
  return DrawProcAmp(device, 36, ChooseView(to, from, toRect, fromRect, R8),
                     {FilledRegister(0, gains.contrast), FilledRegister(1, gains.lumaOffset),
                      FilledRegister(2, 0)});
}

Result ProcAmpShaderPass::RenderChroma(VideoDevice* device, const f32 procAmp[4], SurfaceBase* to,
                                       SurfaceBase* from, const FloatRect& toRect,
                                       const FloatRect& fromRect) {
  const Gains gains(procAmp);
  // U gains cross times V, and V loses cross times U, which is the rotation by the hue. The values
  // repeat after two channels, so they fit one pair in RG8 as well as two in RGBA8.
  return DrawProcAmp(device, 37, ChooseView(to, from, toRect, fromRect, RG8),
                     {FilledRegister(0, gains.same),
                      Register(1, gains.uOffset, gains.vOffset, gains.uOffset, gains.vOffset),
                      Register(2, gains.cross, -gains.cross, gains.cross, -gains.cross)});
}

Result ProcAmpShaderPass::RenderYuy2(VideoDevice* device, const f32 procAmp[4], SurfaceBase* to,
                                     SurfaceBase* from, const FloatRect& toRect,
                                     const FloatRect& fromRect, bool swapsElements) {
  const Gains gains(procAmp);
  // The channels are Y, U, Y, V, so the first and third take the luma gains and get nothing from a
  // partner. Point sampling means that the rectangles should have equal size.
  return DrawProcAmp(device, 38, {to, from, toRect, fromRect, RGBA8, kFilterPoint, swapsElements},
                     {Register(0, gains.contrast, gains.same, gains.contrast, gains.same),
                      Register(1, gains.lumaOffset, gains.uOffset, gains.lumaOffset, gains.vOffset),
                      Register(2, 0, gains.cross, 0, -gains.cross)});
}

// The program knows only the order of YUY2: UYVY is adjusted in that, and then put back.
Result ProcAmpShaderPass::RenderPacked(VideoDevice* device, const f32 procAmp[4], SurfaceBase* to,
                                       SurfaceBase* from, const FloatRect& toRect,
                                       const FloatRect& fromRect) {
  const VideoResource& picture = *from->GetResource();
  if (picture.format == ResourceFormat::YUY2) {
    return RenderYuy2(device, procAmp, to, from, toRect, fromRect);
  }
  // No brightness or hue, contrast and saturation of 1: the gains become 1 and 0 and the offsets
  // 0, so the second draw just swaps the bytes back.
  constexpr f32 kUnchanged[] = {0, 1, 0, 1};
  Result result = reordered_.EnsureFor(device, picture);
  if (result != kResultOk) return result;
  SurfaceBase* const yuy2 = reordered_.GetPlane();
  // Widened to whole columns, 3.5 to 9.2 becoming 3 to 10, so that the second draw finds adjusted
  // pixels at its edges too. The part keeps its place in the work surface.
  const FloatRect part = {std::floor(fromRect.left), fromRect.top, std::ceil(fromRect.right),
                          fromRect.bottom};
  result = RenderYuy2(device, procAmp, yuy2, from, part, part, true);
  return result == kResultOk ? RenderYuy2(device, kUnchanged, to, yuy2, toRect, fromRect, true)
                             : result;
}

Result ProcAmpShaderPass::ApplyToPacked(VideoDevice* device, const f32 procAmp[4],
                                        VideoResource* to, VideoResource* from,
                                        const FloatRect& toRect, const FloatRect& fromRect) {
  SurfaceBase* const target = GetFramePlane(to, 0);
  SurfaceBase* const source = GetFramePlane(from, 0);
  if (target == nullptr || source == nullptr) return kResultFailed;
  // With no scaling, one step from source to target is enough, without the intermediate picture.
  if (HaveSameSize(toRect, fromRect)) {
    const PicturePlace place = PicturePlace{fromRect, toRect}.OnPlanes(*source, *target);
    return RenderPacked(device, procAmp, target, source, place.to, place.from);
  }

  // The blitter scales; the smaller picture is adjusted.
  const bool grows = GetArea(toRect) > GetArea(fromRect);
  // The intermediate picture is as large as the source or the target, so a rectangle of that
  // picture holds in it unchanged. Equal areas, as from 200 by 100 to 100 by 200, count as not
  // growing and are scaled first.
  const VideoResource& like = grows ? *from : *to;
  Result result = intermediate_.EnsureFor(device, *from, like.width, like.height, like.format);
  if (result != kResultOk) return result;
  SurfaceBase* const smaller = intermediate_.GetPlane();
  const FloatRect whole = FloatRect::FromSize(from->width, from->height);
  if (grows) {
    // The blitter may filter across the edges of the part, so the neighbours within the picture
    // are adjusted too. Otherwise it could mix in old content of the work surface.
    const FloatRect part = smaller->GetTouchedRect(AddNeighbours(fromRect, whole));
    result = RenderPacked(device, procAmp, smaller, source, part, part);
    return result == kResultOk ? device->surfaceBlitter->BltWithFormats(
                                     device, to, intermediate_.Get(), &toRect, &fromRect)
                               : result;
  }
  // Two pixels share their colour.
  const FloatRect pairs = {2 * std::floor(toRect.left / 2), toRect.top,
                           2 * std::ceil(toRect.right / 2), toRect.bottom};
  // The source part grows along with the pairs: from 6 to 18 shown at 3 to 9, the pairs span 2 to
  // 10 and need 4 to 20, cut to the picture.
  const FloatRect seen = Intersect(PicturePlace{fromRect, toRect}.GetSource(pairs), whole);
  result = device->surfaceBlitter->BltWithFormats(device, intermediate_.Get(), from, &pairs, &seen);
  const FloatRect part = smaller->GetTouchedRect(toRect);
  return result == kResultOk ? RenderPacked(device, procAmp, target, smaller, part, part) : result;
}

Result ProcAmpShaderPass::Apply(VideoDevice* device, const f32 procAmp[4], VideoResource* to,
                                VideoResource* from, const FloatRect& toRect,
                                const FloatRect& fromRect) {
  if (device == nullptr || to == nullptr || from == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, 30);
  switch (from->format) {
    case ResourceFormat::YUY2:
    case ResourceFormat::UYVY:
      return ApplyToPacked(device, procAmp, to, from, toRect, fromRect);
    case ResourceFormat::NV12:
    case ResourceFormat::NV12Tiled:
      break;
    default:
      return kResultFailed;
  }
  for (const u32 plane : {0, 1}) {
    SurfaceBase* const target = GetFramePlane(to, plane);
    SurfaceBase* const source = GetFramePlane(from, plane);
    if (target == nullptr || source == nullptr) return kResultFailed;
    const PicturePlace place = PicturePlace{fromRect, toRect}.OnPlanes(*source, *target);
    // Both functions are static and have the same signature, so the choice yields a plain function
    // pointer. A failure at luma leaves chroma undrawn.
    const Result result = (plane == 0 ? RenderLuma : RenderChroma)(device, procAmp, target, source,
                                                                   place.to, place.from);
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

}  // namespace roz
