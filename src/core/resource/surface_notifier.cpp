#include "core/resource/surface_notifier.h"

#include "capability/manager/cap_manager.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr u32 kEscapeSurfacePlacement = 0x01003703;

struct SurfacePlacement {
  u32 size = 128, kind = 2;
  u32 hostAllocation = 0, scalingLevels[2] = {}, value = 0;
  u32 tiling = 0, tilingConfig[2] = {}, word36 = 0;
  u32 lumaOffset = 0, lumaPitch = 0, chromaOffset = 0, chromaPitch = 0;  // pitch: luma elements
  u32 words56[19] = {};
};
static_assert(sizeof(SurfacePlacement) == 132);

u32 GetTilingCode(const SurfaceBase& luma, const PlatformInfo& platform) {
  if (platform.adapter.usesSwizzleModes) return TranslateCode(luma.GetSwizzleMode());
  return luma.GetTileModeIndex() != 0 ? 11 : 9;
}

}  // namespace

Result SurfaceNotifier::NotifySurface(VideoDevice* device, VideoResource* resource, u32 value) {
  const PlatformInfo& platform = *device->shell->platform;
  if (!device->shell->gpu->showsVideoSurfaces) return kResultOk;

  // A stacked surface has no frame view, so there is nothing to show.
  SurfacePlanes* const frame = resource->GetPlaneSet(kFrame);
  SurfaceBase* const luma = frame != nullptr ? frame->GetPlane(0) : nullptr;
  SurfaceBase* const chroma = frame != nullptr ? frame->GetPlane(1) : nullptr;
  if (luma == nullptr || chroma == nullptr) return kResultFailed;

  SurfacePlacement in;
  in.hostAllocation = resource->GetHostAllocationValue(device);
  in.scalingLevels[0] = in.scalingLevels[1] = device->GetCapManager()->GetScalingLevel();
  in.value = value;
  in.tiling = GetTilingCode(*luma, platform);
  in.tilingConfig[0] = luma->tilingConfigWord;
  in.tilingConfig[1] = chroma->tilingConfigWord;
  in.lumaOffset = u32(luma->offset);
  in.lumaPitch = luma->GetPitchInFormat(luma->format);
  in.chromaOffset = u32(chroma->offset);
  in.chromaPitch = chroma->GetPitchInFormat(luma->format);

  SurfacePlacement out = {.kind = 0};
  const u32 status =
      device->SendEscape(kEscapeSurfacePlacement, sizeof(in), &in, sizeof(out), &out, 0);
  return status == 0 ? kResultOk : kResultFailed;
}

u32 TranslateCode(u32 code) { return code < 32 ? code : 0; }

}  // namespace roz
