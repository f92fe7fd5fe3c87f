/*
 * Adjusts the colours of video pictures with compute kernels, one launch for a plane. Constant
 * rows tell which kernel works on which plane, how it sees the data and which controls it takes.
 * Apply picks the rows by the source format, LaunchScaled turns pixels into elements of the
 * planes, and Launch adds the arguments and starts the kernel. The three public launch functions
 * enter at Launch, so their rectangles must be in elements already.
 */
#include "vp/steps/procamp_kernels.h"

#include <algorithm>

#include "core/resource/video_resource.h"
#include "core/video/picture_place.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

// These are indices into the procAmp array of the callers, so their order must stay that of the
// array.
enum Control : u8 { kBrightness, kContrast, kHue, kSaturation };

// Input is read as normalised values and output written as integers. Controls past controlCount
// are zero, which would read as kBrightness, so the count has to end the list.
struct Row {
  u32 kernelId, plane;
  KnvImageFormat input, output;
  SurfaceFormat element;
  u32 controlCount;
  Control controls[4];
};

constexpr Row kLuma = {
    56, 0, kOneChannel, kOneInteger, SurfaceFormat::R8, 2, {kBrightness, kContrast}};
// Brightness is absent because it shifts luma alone.
constexpr Row kChroma = {
    57, 1, kTwoChannels, kTwoIntegers, SurfaceFormat::RG8, 3, {kHue, kContrast, kSaturation}};
// One element of four bytes holds two pixels, with two values of luma and a shared U and V, so
// this kernel needs all four controls.
constexpr Row kPacked = {58,
                         0,
                         kFourChannels,
                         kFourIntegers,
                         SurfaceFormat::RGBA8,
                         4,
                         {kHue, kContrast, kSaturation, kBrightness}};

// Arguments go by position: the order of the calls below is the order in which the kernel receives
// them.
Result Launch(VideoDevice* device, const Row& row, const f32 procAmp[4], VideoResource* to,
              VideoResource* from, const FloatRect& toRect, const FloatRect& fromRect) {
  const SurfaceBase* const target = GetFramePlane(to, row.plane);
  const SurfaceBase* const source = GetFramePlane(from, row.plane);
  if (target == nullptr || source == nullptr || !HasExtent(toRect) || !HasExtent(fromRect)) {
    return kResultFailed;
  }
  // Target edges lose their fractions while source edges are rounded: 10.6 becomes 10 in the
  // target and 11 in the source. The target size is truncated from the difference, so edges 0.6
  // and 10.4 give 9, not 10.
  const TruncatedRect toPlace(toRect), fromPlace = RoundRect(fromRect);
  const TruncatedSize toSize(toRect);

  KernelLauncher launch(device, row.kernelId);
  launch.Image(from, row.plane, row.input);
  launch.Image(to, row.plane, row.output);
  for (u32 i = 0; i < row.controlCount; ++i) AddValues(launch, procAmp[row.controls[i]]);
  AddValues(launch, toPlace.left, toPlace.top, fromPlace.left, fromPlace.top, toSize.width,
            toSize.height, fromPlace.right - fromPlace.left, fromPlace.bottom - fromPlace.top);
  // The row is known by its address, so a copy of kPacked passed here would lose this argument.
  if (&row == &kPacked) AddValues(launch, u32(from->format == ResourceFormat::UYVY));
  AddValues(launch, source->GetWidthInFormat(row.element), source->height);
  const i32 planeWidth = i32(target->GetWidthInFormat(row.element));
  // The work items are limited to the plane, though the kernel is told the full size. A target 0.4
  // elements wide passes HasExtent but truncates to 0; RunOver then launches nothing and reports
  // success.
  const bool isLaunched = RunOver(launch, std::min(toSize.width, planeWidth),
                                  std::min(toSize.height, i32(target->height)));
  return isLaunched ? kResultOk : kResultFailed;
}

// The rectangles are in pixels.
Result LaunchScaled(VideoDevice* device, const Row& row, const f32 procAmp[4], VideoResource* to,
                    VideoResource* from, const FloatRect& toRect, const FloatRect& fromRect) {
  const SurfaceBase* const target = GetFramePlane(to, row.plane);
  const SurfaceBase* const source = GetFramePlane(from, row.plane);
  if (target == nullptr || source == nullptr) return kResultFailed;
  const PicturePlace place = PicturePlace{fromRect, toRect}.OnPlanes(*source, *target);
  return Launch(device, row, procAmp, to, from, place.to, place.from);
}

}  // namespace

Result LaunchProcAmpY(VideoDevice* device, const f32 procAmp[4], VideoResource* to,
                      VideoResource* from, const FloatRect& toRect, const FloatRect& fromRect) {
  return Launch(device, kLuma, procAmp, to, from, toRect, fromRect);
}

Result LaunchProcAmpUV(VideoDevice* device, const f32 procAmp[4], VideoResource* to,
                       VideoResource* from, const FloatRect& toRect, const FloatRect& fromRect) {
  return Launch(device, kChroma, procAmp, to, from, toRect, fromRect);
}

Result LaunchProcAmpYUY2(VideoDevice* device, const f32 procAmp[4], VideoResource* to,
                         VideoResource* from, const FloatRect& toRect, const FloatRect& fromRect) {
  return Launch(device, kPacked, procAmp, to, from, toRect, fromRect);
}

Result ProcAmpOclPass::Apply(VideoDevice* device, const f32 procAmp[4], VideoResource* to,
                             VideoResource* from, const FloatRect& toRect,
                             const FloatRect& fromRect) {
  if (to == nullptr || from == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, 30);
  switch (from->format) {
    case ResourceFormat::NV12:
    case ResourceFormat::NV12Tiled: {
      const Result result = LaunchScaled(device, kLuma, procAmp, to, from, toRect, fromRect);
      // Chroma is launched once luma has been, and its result stands for the picture.
      return result == kResultOk
                 ? LaunchScaled(device, kChroma, procAmp, to, from, toRect, fromRect)
                 : result;
    }
    case ResourceFormat::YUY2:
    case ResourceFormat::UYVY:
      return LaunchScaled(device, kPacked, procAmp, to, from, toRect, fromRect);
    default:
      return kResultFailed;
  }
}

}  // namespace roz
