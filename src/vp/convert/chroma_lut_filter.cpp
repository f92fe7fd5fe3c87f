#include "vp/convert/chroma_lut_filter.h"

#include "compute/surface_views.h"
#include "core/device/job_tags.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/blend_draws.h"
#include "vp/processor/color/color_switches.h"

namespace roz {
namespace {

constexpr u32 kFilter = 35;  // for traces
constexpr u32 kLookup = 30, kBlueStretch = 53, kBoth = 54;

}  // namespace

Result ChromaLutFilter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                VideoResource* luma, const FloatRect& rect, FloatPoint point) {
  SurfaceBase* const toLuma = GetFramePlane(to, 0);
  SurfaceBase* const toChroma = GetFramePlane(to, 1);
  SurfaceBase* const fromLuma = GetFramePlane(luma, 0);
  SurfaceBase* const fromChroma = GetFramePlane(from, 1);
  if (device == nullptr || toLuma == nullptr || toChroma == nullptr || fromLuma == nullptr ||
      fromChroma == nullptr || !to->IsNv12Family() || !from->IsNv12Family()) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  const ColorSwitches switches(*device);
  const bool changesHues = switches.vibrance || switches.fleshTone;
  if (!changesHues && !switches.blueStretch) return kResultOk;

  Result result = Create(device);
  if (result == kResultOk) result = Submit(device, switches.vibrance, switches.fleshTone);
  if (result == kResultOk) result = CopyResults(device);
  if (result != kResultOk) return result;

  CommandWriter* const writer = device->GetWriter(kEngineMain);
  if (changesHues) writer->SetJobTagBit(kTagHues);
  if (switches.blueStretch) writer->SetJobTagBit(kTagBlueStretch);
  const u32 operation = !changesHues ? kBlueStretch : switches.blueStretch ? kBoth : kLookup;
  const f32 parameters[] = {Tune(*device, ROZ_TWEAK("BlueStretch0"), 0.5859375f),
                            Tune(*device, ROZ_TWEAK("BlueStretch1"), 0.75f),
                            Tune(*device, ROZ_TWEAK("BlueStretch2"), 0.2f),
                            Tune(*device, ROZ_TWEAK("BlueStretch3"), 0.6f),
                            Tune(*device, ROZ_TWEAK("BlueStretch4"), 0.7f)};
  result = RunChromaLookup(device, toChroma, fromChroma, GetTable(), fromLuma,
                           toChroma->ScaleRectToSurface(rect), toChroma->ScaleSizeToSurface(point),
                           operation, parameters);
  if (result != kResultOk) return result;

  const FloatRect toRect = {point.x, point.y, point.x + rect.right - rect.left,
                            point.y + rect.bottom - rect.top};
  return device->surfaceBlitter->ConvertSurfaceRect(device, toLuma, fromLuma, &toRect, &rect);
}

}  // namespace roz
