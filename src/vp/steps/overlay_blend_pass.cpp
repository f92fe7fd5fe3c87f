/*
 * Copies the video into the NV12 target with the device's blitter and then draws the overlay over
 * the copy, so the two steps can't change places.
 */
#include "vp/steps/overlay_blend_pass.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "shader/operations/blend_draws.h"

namespace roz {

Result OverlayBlendPass::Run(VideoDevice* device, VideoResource* from, VideoResource* to,
                             VideoResource* overlay, const Rects& rects) {
  // The source may be of the NV12 family, but the target must be exactly NV12, since its luma and
  // chroma planes are drawn to below.
  if (device == nullptr || device->surfaceBlitter == nullptr || from == nullptr || to == nullptr ||
      overlay == nullptr || !from->IsNv12Family() || to->format != ResourceFormat::NV12 ||
      overlay->format != ResourceFormat::AYUV8888) {
    return kResultFailed;
  }
  const Result copied =
      device->surfaceBlitter->BltWithFormats(device, to, from, &rects.to, &rects.from);
  if (copied != kResultOk) return kResultFailed;

  const SurfacePlanes& target = *to->GetPlaneSet(kFrame);
  // The video is already in both target planes, so the blend needs just these and the overlay.
  const Result blended = BlendAyuvOverNv12(
      device, target.GetPlane(0), target.GetPlane(1), GetFramePlane(overlay, 0),
      {.size = rects.to, .fromRect = rects.overlayFrom, .toRect = rects.overlayTo}, 25);
  return blended == kResultOk ? kResultOk : kResultFailed;
}

}  // namespace roz
