#include "vp/processor/stabilisation/histogram_pass.h"

#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/processor/stabilisation/block_match_pass.h"
#include "vp/processor/stabilisation/motion_tweaks.h"

namespace roz {

HistogramPass::HistogramPass() : pass_(kDrawBlocks, true) {}

void HistogramPass::Release() {
  pass_.Release();
  drawn_.Release();
}

Result HistogramPass::Render(VideoDevice* device, VideoResource* picture, VideoResource* blocks,
                             BlockMatchPass* keeper, const BlockGeometry& geometry) {
  enum Mode : i32 { kOff = 0, kGrey = 2, kOtherGrey = 4 };
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  SurfaceBase* const chroma = GetFramePlane(picture, 1);
  SurfaceBase* const found = GetFramePlane(blocks, 0);
  if (luma == nullptr || chroma == nullptr || found == nullptr || geometry.blocksAcross == 0) {
    return kResultFailed;
  }
  const i32 mode = Tune(*device, kTweakShowBlocks, i32(kGrey));
  if (mode == kOff) return kResultOk;

  const FloatRect drawn = FloatRect::FromSize(geometry.blocksAcross * geometry.blockWidth,
                                              geometry.blocksDown * geometry.blockHeight);
  Result result = drawn_.EnsureBlackFor(device, *picture, geometry.width, geometry.height,
                                        ResourceFormat::NV12, drawn);
  if (result != kResultOk) {
    Release();
    return result;
  }

  const bool hasEdges = geometry.blockCount / geometry.blocksAcross > geometry.blocksDown;
  const u32 pitch = drawn_.GetPlane()->GetPitchInFormat(SurfaceFormat::R8);
  result = pass_.SetGroups(device, 0, 0, 8, 32);  // the program counts for itself
  if (result != kResultOk) return result;
  result = pass_.SetConstants(device, {{80, pitch / 4},
                                       {144, geometry.blocksAcross + (hasEdges ? 1 : 0)},
                                       {160, geometry.blockCount * 2},
                                       {176, geometry.width / 4},
                                       {192, mode},
                                       {208, 32 * Tune(*device, ROZ_TWEAK("MotionShowFrom"), 25)},
                                       {224, 32 * Tune(*device, ROZ_TWEAK("MotionShowTo"), 40)}});
  if (result == kResultOk) result = pass_.Run(device, {drawn_.GetPlane(), luma, found});
  if (result == kResultOk && keeper != nullptr) result = keeper->KeepPrevious(device, picture);
  if (result == kResultOk) {
    result = device->surfaceBlitter->ConvertSurfaceRect(device, luma, drawn_.GetPlane());
  }
  if (result != kResultOk || (mode != kGrey && mode != kOtherGrey)) return result;
  constexpr u32 kNoColor = 0x8080;
  return device->surfaceBlitter->FillPlaneRect(device, chroma, kNoColor);
}

}  // namespace roz
