#include "vp/processor/stabilisation/block_match_pass.h"

#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {

BlockMatchPass::BlockMatchPass()
    : pass_(kSearchBlocks, true), smallBlockPass_(kSearchSmallBlocks, true) {}

void BlockMatchPass::Release() {
  pass_.Release();
  smallBlockPass_.Release();
  previous_.Release();
  hasPrevious_ = false;
}

Result BlockMatchPass::SetUp(VideoDevice* device, const VideoResource& picture) {
  const VideoResource* const old = previous_.Get();
  if (old != nullptr && old->width == picture.width && old->height == picture.height &&
      old->protectedContent == picture.protectedContent) {
    return kResultOk;
  }
  hasPrevious_ = false;
  const Result result = previous_.EnsureFor(device, picture, picture.width, picture.height,
                                            ResourceFormat::NV12, {.heapType = kHeapPreferLocal});
  return result == kResultOk ? device->surfaceBlitter->ColorFill(device, previous_.Get(), 0)
                             : result;
}

Result BlockMatchPass::Execute(VideoDevice* device, VideoResource* picture, const Search& search) {
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  SurfaceBase* const results = GetFramePlane(search.results, 0);
  SurfaceBase* const places = GetFramePlane(search.places, 0);
  if (luma == nullptr || results == nullptr || places == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, search.filter);

  Result result = SetUp(device, *picture);
  if (result != kResultOk) return result;
  if (search.isReset) hasPrevious_ = false;

  const PyramidLevel& level = search.level;
  ShaderPass& pass = level.mode == 0 ? pass_ : smallBlockPass_;
  result = pass.SetGroups(device, level.blockCount, 1, level.tileWords, level.tileRows);
  if (result != kResultOk) return result;
  const u32 width = level.width, height = level.height;
  const f32 stepX = 1 / f32(width), stepY = 1 / f32(height);
  result = pass.SetConstants(device, {{0, width},
                                      {4, height},
                                      {8, 1u},
                                      {16, stepX},
                                      {20, stepY},
                                      {24, 1.0f},
                                      {32, width},
                                      {36, height},
                                      {40, 1u},
                                      {48, stepX},
                                      {52, stepY},
                                      {56, 1.0f},
                                      {80, width / 4},
                                      {96, -i32(level.blockWidth / 2)},
                                      {112, -i32(level.blockHeight / 2)},
                                      {128, level.scaleX},
                                      {144, level.scaleY},
                                      {160, search.parameter},
                                      {192, level.blockCount * 32}});
  if (result != kResultOk) return result;

  // The first picture is compared with itself.
  SurfaceBase* const reference = hasPrevious_ ? previous_.GetPlane() : luma;
  result = pass.Run(device, {results, luma, reference, places});
  if (result != kResultOk) return result;
  device->GetWriter(kEngineMain)->FinishFrame(device);
  if (search.keepsPicture) KeepPrevious(device, picture);
  return kResultOk;
}

Result BlockMatchPass::KeepPrevious(VideoDevice* device, VideoResource* picture) {
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  SurfaceBase* const previous = previous_.GetPlane();
  if (luma == nullptr || previous == nullptr) return kResultFailed;
  const Result result = device->surfaceBlitter->ConvertSurfaceRect(device, previous, luma);
  if (result == kResultOk) hasPrevious_ = true;
  return result;
}

}  // namespace roz
