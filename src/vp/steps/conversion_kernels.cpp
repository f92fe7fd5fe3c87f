/*
 * Runs the GPU kernels that copy, scale and convert pictures between YUV and RGB formats. The
 * launch functions look up the frame's planes with GetFramePlane, give up when one is missing or a
 * rectangle is empty, work out where sampling starts and how far it steps, and then bind images
 * and values to a KernelLauncher. The order of binding is the order of the kernel's arguments, so
 * these calls can't be swapped. RunOver then covers the target's size in whole pixels. No state is
 * kept between calls.
 */
#include "vp/steps/conversion_kernels.h"

#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "core/video/gamut_matrix.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/compose/kernels/layer_geometry.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

// 155, 159 and 163 are in use although they have no names here, since the launches to RGB add 1
// for gamma.
enum KernelId : u32 {
  kCopyBlit = 61,
  kRgbToNv12 = 97,
  kHdrRgbToNv12 = 133,
  kNv12ToRgb = 154,  // with gamma: the next one, also for the other sources
  kYuy2ToNv12 = 156,
  kNv12ToYuy2 = 157,
  kYuy2ToRgb = 158,
  kYuy2ToNv12Odd = 160,
  kYuy2ToNv12Even = 161,
  kP010ToRgb = 162
};

// A plane of the frame that a surface belongs to.
SurfaceBase* GetFramePlane(const SurfaceBase* surface, u32 plane) {
  VideoResource* const resource = surface != nullptr ? surface->GetResource() : nullptr;
  SurfacePlanes* const frame = resource != nullptr ? resource->GetPlaneSet(kFrame) : nullptr;
  return frame != nullptr ? frame->GetPlane(plane) : nullptr;
}

Result ToResult(bool isLaunched) { return isLaunched ? kResultOk : kResultFailed; }

bool HasExtents(const FloatRect& to, const FloatRect& from) {
  return HasExtent(to) && HasExtent(from);
}

// The matrix writes twelve floats through the pointer to the first x, so the three rows have to
// lie in memory without gaps, four floats each.
void AddMatrix(KernelLauncher& launch, const ColorConversionMatrix& matrix) {
  MatrixRow rows[3];
  matrix.GetWithScaledOffsets(&rows[0].x);
  AddValues(launch, rows[0], rows[1], rows[2]);
}

// Elements as large as the plane's own, so that nothing is lost.
KnvImageFormat GetCopyFormat(const SurfaceBase& plane) {
  using enum SurfaceFormat;
  // R32I and R32F are copied by their size, as four channels of a byte, and RG32I as four of 16
  // bits. A format that isn't listed goes as one channel.
  switch (plane.format) {
    case RG8:
    case TiledChroma:
      return kTwoChannels;
    case R16:
      return {kKnvOrderR, kKnvUnorm16};
    case RG16:
      return {kKnvOrderRG, kKnvUnorm16};
    case RGBA8:
    case R32I:
    case R32F:
      return kFourChannels;
    case RGB10A2:
      return {kKnvOrderRGBA, kKnvUnorm101010};
    case RGBA16:
    case RG32I:
      return {kKnvOrderRGBA, kKnvUnorm16};
    case RGBA16F:
      return {kKnvOrderRGBA, kKnvHalf};
    case RGBA32F:
      return {kKnvOrderRGBA, kKnvFloat};
    default:
      return kOneChannel;
  }
}

// Images of two channels are no pictures: their only plane looks like one of colours.
bool IsChroma(const SurfaceBase* plane) {
  using enum SurfaceFormat;
  // The second plane tells the chroma of a frame from a packed picture that is seen as RG8 and has
  // one plane. The answer also serves callers as the plane's index, 0 or 1.
  return plane != nullptr && GetFramePlane(plane, 1) != nullptr &&
         (plane->format == RG8 || plane->format == RG16 || plane->format == TiledChroma);
}

Result CopyPlane(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                 const FloatRect& fromRect, KnvImageFormat fromFormat) {
  // The source decides which plane is meant, and the target has to have the same one.
  const bool isChroma = IsChroma(from);
  const SurfaceBase* const plane = GetFramePlane(from, isChroma);
  if (plane == nullptr || GetFramePlane(to, isChroma) == nullptr || !HasExtents(toRect, fromRect)) {
    return kResultFailed;
  }
  const TruncatedRect target(toRect), source = RoundRect(fromRect);
  const TruncatedSize targetSize(toRect);
  const u32 width = plane->GetWidthInFormat(from->format), height = plane->height;
  const bool isTiled = to->GetResource()->format == ResourceFormat::NV12Tiled;  // has no fields
  // A tiled target takes over the source's kind, so the kernel gets two equal values there.
  const u32 fromField = from->fieldKind, toField = isTiled ? fromField : u32(to->fieldKind);

  KernelLauncher launch(device, kCopyBlit);
  launch.Image(from->GetResource(), isChroma, fromFormat);
  launch.Image(to->GetResource(), isChroma, GetCopyFormat(*to));
  // The start is the middle of the first source element as a fraction of the plane: left 16 in a
  // width of 64 gives 16.5 / 64 = 0.258. Without the half, sampling would begin on the edge
  // between two elements and could mix them.
  AddValues(launch, target.left, target.top, 1.0f / f32(targetSize.width),
            1.0f / f32(targetSize.height), source.right - source.left, source.bottom - source.top,
            (f32(source.left) + 0.5f) / f32(width), (f32(source.top) + 0.5f) / f32(height), width,
            height, fromField, toField);
  return ToResult(RunOver(launch, targetSize.width, targetSize.height));
}

}  // namespace

Result LaunchCopyBlit(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                      const FloatRect& toRect, const FloatRect& fromRect) {
  // The surface has to be checked before its format is read. CopyPlane checks again for the plane
  // it really uses.
  if (GetFramePlane(from, 0) == nullptr) return kResultFailed;
  return CopyPlane(device, to, from, toRect, fromRect, GetCopyFormat(*from));
}

Result LaunchUyvyToYvyu(VideoDevice* device, SurfaceBase* to, SurfaceBase* from) {
  if (GetFramePlane(from, 0) == nullptr) return kResultFailed;
  // The same rectangle on both sides means that nothing is scaled, which would mix the bytes of
  // neighbouring pairs.
  const FloatRect pairs = FloatRect::FromSize(from->width, from->height);
  // Read as ARGB, the bytes U Y0 V Y1 become A = U, R = Y0, G = V and B = Y1. A target written as
  // RGBA then gets Y0 V Y1 U.
  return CopyPlane(device, to, from, pairs, pairs, {kKnvOrderARGB, kKnvUnorm8});
}

Result LaunchYuy2ToNv12Conversion(VideoDevice* device, SurfaceBase* toLuma, SurfaceBase* toChroma,
                                  SurfaceBase* from, const FloatRect& toRect,
                                  const FloatRect& fromRect, ConvertedLines lines) {
  const SurfaceBase* const plane = GetFramePlane(from, 0);
  if (plane == nullptr || GetFramePlane(toLuma, 0) == nullptr ||
      GetFramePlane(toChroma, 1) == nullptr || !HasExtents(toRect, fromRect)) {
    return kResultFailed;
  }
  const TruncatedRect target(toRect);
  const TruncatedSize size(toRect);
  // The plane's width counts elements of two pixels, so it is doubled: 960 elements are 1920
  // columns. This needs a source surface whose format spans a whole pair.
  const SamplingSteps x(fromRect.left, fromRect.right - fromRect.left, size.width,
                        2 * plane->GetWidthInFormat(from->format));
  const SamplingSteps y(fromRect.top, fromRect.bottom - fromRect.top, size.height, plane->height);

  KernelLauncher launch(device, lines == ConvertedLines::Even  ? kYuy2ToNv12Even
                                : lines == ConvertedLines::Odd ? kYuy2ToNv12Odd
                                                               : kYuy2ToNv12);
  launch.Image(from->GetResource(), 0, kTwoChannels);   // each pixel's luma
  launch.Image(from->GetResource(), 0, kFourChannels);  // and each pair's chroma
  launch.Image(toLuma->GetResource(), 0, kOneChannel);
  launch.Image(toChroma->GetResource(), 1, kTwoChannels);
  // YUY2 has chroma on each line, so the columns need a chroma start of their own but the lines
  // don't.
  AddValues(launch, target.left, target.top, x.start, y.start, x.chromaStart, x.step, y.step);
  return ToResult(RunOver(launch, size.width, size.height));
}

Result LaunchNv12ToYuy2Conversion(VideoDevice* device, SurfaceBase* to, SurfaceBase* fromLuma,
                                  SurfaceBase* fromChroma, const FloatRect& toRect,
                                  const FloatRect& fromRect) {
  const SurfaceBase* const plane = GetFramePlane(fromLuma, 0);
  if (plane == nullptr || GetFramePlane(fromChroma, 1) == nullptr ||
      GetFramePlane(to, 0) == nullptr || !HasExtents(toRect, fromRect)) {
    return kResultFailed;
  }
  const TruncatedRect target(toRect);
  const TruncatedSize size(toRect);
  const SamplingSteps x(fromRect.left, fromRect.right - fromRect.left, size.width,
                        plane->GetWidthInFormat(fromLuma->format));
  const SamplingSteps y(fromRect.top, fromRect.bottom - fromRect.top, size.height, plane->height);

  KernelLauncher launch(device, kNv12ToYuy2);
  launch.Image(fromLuma->GetResource(), 0, kOneChannel);
  launch.Image(fromChroma->GetResource(), 1, kTwoChannels);
  // With two channels an element of the target is one pixel: its luma and one of the pair's two
  // chroma bytes.
  launch.Image(to->GetResource(), 0, kTwoChannels);
  // NV12 has half as many chroma lines as luma lines, so here the vertical chroma start is passed,
  // too.
  AddValues(launch, target.left, target.top, x.start, y.start, x.chromaStart, y.chromaStart, x.step,
            y.step);
  return ToResult(RunOver(launch, size.width, size.height));
}

Result LaunchYuvToRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* fromLuma,
                      SurfaceBase* fromChroma, const FloatRect& toRect, const FloatRect& fromRect,
                      const ColorConversionMatrix& matrix, f32 gamma) {
  const SurfaceBase* const plane = GetFramePlane(fromLuma, 0);
  if (plane == nullptr || GetFramePlane(fromChroma, 1) == nullptr ||
      GetFramePlane(to, 0) == nullptr || !HasExtents(toRect, fromRect)) {
    return kResultFailed;
  }
  const bool isP010 = fromLuma->GetResource()->format == ResourceFormat::P010;
  // P010 is read as integers up to 65535, bytes as fractions from 0 to 1. The kernels expect
  // different ranges, so this type and the kernel's number have to change together.
  const u32 type = isP010 ? kKnvUint16 : kKnvUnorm8;
  const bool isField = fromLuma->fieldKind != kFrame;
  const TruncatedRect target(toRect);
  const TruncatedSize size(toRect);
  const SamplingSteps x(fromRect.left, fromRect.right - fromRect.left, size.width,
                        plane->GetWidthInFormat(fromLuma->format));
  // A field has half of the frame's lines, so a rectangle of 1080 lines counts as 540 to spread
  // over the target.
  const SamplingSteps y(fromRect.top, (fromRect.bottom - fromRect.top) * (isField ? 0.5f : 1),
                        size.height, plane->height);

  // A gamma of exactly 1 takes the plain kernel. P010 with another gamma runs 162 + 1 = 163.
  KernelLauncher launch(device, (isP010 ? kP010ToRgb : kNv12ToRgb) + u32(gamma != 1));
  launch.Image(fromLuma->GetResource(), 0, {kKnvOrderR, type});
  launch.Image(fromChroma->GetResource(), 1, {kKnvOrderRG, type});
  launch.Image(to->GetResource(), 0, kFourChannels);
  AddValues(launch, 1.0f, gamma);
  AddMatrix(launch, matrix);
  AddValues(launch, target.left, target.top, x.start, y.start, x.chromaStart, y.chromaStart, x.step,
            y.step);
  return ToResult(RunOver(launch, size.width, size.height));
}

Result LaunchYuy2ToRgb(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                       const FloatRect& toRect, const FloatRect& fromRect,
                       const ColorConversionMatrix& matrix, f32 gamma) {
  const SurfaceBase* const plane = GetFramePlane(from, 0);
  if (plane == nullptr || GetFramePlane(to, 0) == nullptr || !HasExtents(toRect, fromRect)) {
    return kResultFailed;
  }
  const TruncatedRect target(toRect);
  const TruncatedSize size(toRect);
  // Columns are counted as in LaunchYuy2ToNv12Conversion, two for an element. The plane is again
  // bound by pixel and by pair, but this kernel takes no chroma start.
  const SamplingSteps x(fromRect.left, fromRect.right - fromRect.left, size.width,
                        2 * plane->GetWidthInFormat(from->format));
  const SamplingSteps y(fromRect.top, fromRect.bottom - fromRect.top, size.height, plane->height);

  KernelLauncher launch(device, kYuy2ToRgb + u32(gamma != 1));
  launch.Image(from->GetResource(), 0, kTwoChannels);
  launch.Image(from->GetResource(), 0, kFourChannels);
  launch.Image(to->GetResource(), 0, kFourChannels);
  AddValues(launch, 1.0f, gamma);
  AddMatrix(launch, matrix);
  AddValues(launch, target.left, target.top, x.start, y.start, x.step, y.step);
  return ToResult(RunOver(launch, size.width, size.height));
}

Result LaunchRgbToNv12Conversion(VideoDevice* device, SurfaceBase* toLuma, SurfaceBase* toChroma,
                                 SurfaceBase* from, const FloatRect& toRect,
                                 const FloatRect& fromRect, const RgbToNv12Params& params) {
  const SurfaceBase* const plane = GetFramePlane(from, 0);
  if (plane == nullptr || GetFramePlane(toLuma, 0) == nullptr ||
      GetFramePlane(toChroma, 1) == nullptr || params.conversion == nullptr ||
      !HasExtents(toRect, fromRect)) {
    return kResultFailed;
  }
  const bool isP010 = toLuma->GetResource()->format == ResourceFormat::P010;
  // A P010 target or a half-float source needs the HDR kernel, which reads half floats or RGBA8.
  // Another surface format ends in kResultNotHandled, which callers can tell from a failed launch.
  const bool isHdr = isP010 || from->GetResource()->format == ResourceFormat::R16G16B16A16F;
  const bool isHalfFloat = isHdr && from->format == SurfaceFormat::RGBA16F;
  if (isHdr && !isHalfFloat && from->format != SurfaceFormat::RGBA8) return kResultNotHandled;
  // Without HDR these two are not read and may stay null.
  if (isHdr && (params.input == nullptr || params.twist == nullptr)) return kResultFailed;

  const TruncatedRect target(toRect);
  const TruncatedSize size(toRect);
  const LayerGeometry layer(fromRect, size, plane->GetWidthInFormat(from->format), plane->height,
                            params.rotation);

  const u32 channelType = params.channelType != 0 ? params.channelType : u32(kKnvUnorm8);
  const f32* const m = params.conversion->m;
  // The matrix holds its offsets first, then what blue, green and red add, three values each. A
  // row turns that round to red, green, blue, offset, so the first is m[9], m[6], m[3], m[0]. P010
  // gets offsets of 0.
  const MatrixRow rows[] = {{m[9], m[6], m[3], isP010 ? 0 : m[0]},
                            {m[10], m[7], m[4], isP010 ? 0 : m[1]},
                            {m[11], m[8], m[5], isP010 ? 0 : m[2]}};
  KernelLauncher launch(device, isHdr ? kHdrRgbToNv12 : kRgbToNv12);
  const u32 order = GetChannelOrder(from->GetResource()->format);
  launch.Image(from->GetResource(), 0, {order, isHalfFloat ? u32(kKnvHalf) : kKnvUnorm8});
  launch.Image(toLuma->GetResource(), 0, {kKnvOrderR, channelType});
  launch.Image(toChroma->GetResource(), 1, {kKnvOrderRG, channelType});
  launch.Image(toChroma->GetResource(), 1, {kKnvOrderRG, channelType});  // is read, too
  // Alpha 255 becomes 1.0, and 128 about 0.502.
  AddValues(launch, f32(params.alpha) / 255.0f, rows[0], rows[1], rows[2], target.left, target.top,
            layer.offset.x, layer.offset.y, layer.x.step, layer.y.step, layer.turn.sine,
            layer.turn.cosine, toLuma->GetResource()->chromaSiting);
  // These values come after the common ones, so the plain kernel just gets a shorter list. RGBA8
  // takes a factor of 1 whatever normFactor says.
  if (isHdr) {
    MatrixRow twist[3];
    params.twist->GetWithoutOffsets(&twist[0].x);
    AddValues(launch, twist[0], twist[1], twist[2], params.input->transferType,
              params.conversion->transferType, isHalfFloat ? params.normFactor : 1.0f, u32(isP010));
  }
  return ToResult(RunOver(launch, size.width, size.height));
}

}  // namespace roz
