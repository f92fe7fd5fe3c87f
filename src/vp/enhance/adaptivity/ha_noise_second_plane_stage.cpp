/*
 * Adds table noise to the chroma plane in two passes: the first maps blocks of the source, the
 * second reads source, map and table and writes the target. Unlike the luma path it neither
 * smooths the map nor looks at a histogram, so the strength arrives as a plain constant. The table
 * belongs to the caller and has to exist while Process runs.
 */
#include "vp/enhance/adaptivity/ha_noise_second_plane_stage.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/enhance/adaptivity/noise_constants.h"
#include "vp/enhance/common/plane_region.h"

namespace roz {
namespace {

constexpr u32 kFilter = 47;  // for traces

}  // namespace

HaNoiseSecondPlaneStage::HaNoiseSecondPlaneStage()
    : mapPass_(kMapChromaContours), outputPass_(kSmoothChromaContours) {}

void HaNoiseSecondPlaneStage::Release() {
  map_.Release();
  mapPass_.Release();
  outputPass_.Release();
  width_ = height_ = 0;
}

Result HaNoiseSecondPlaneStage::Prepare(VideoDevice* device, const SurfaceBase& chroma) {
  // The width is counted in bytes, so that a texel with two components counts twice. A plane of
  // 960x540 such texels gives 1920 by 540.
  const u32 width = chroma.GetWidthInFormat(SurfaceFormat::R8), height = chroma.height;
  const VideoResource &picture = *chroma.GetResource(), *const last = map_.Get();
  // As long as nothing is built the stored size is zero, which keeps the null map from being read
  // for a plane that has a size.
  if (width == width_ && height == height_ && last->protectedContent == picture.protectedContent) {
    return kResultOk;
  }
  Release();
  // For 1920 bytes by 540 rows this makes 480 blocks padded to a pitch of 512, times 135 rows of
  // blocks.
  mapPitch_ = DivideUp(DivideUp(width, 4), 64) * 64;
  Result result =
      map_.EnsureFor(device, picture, mapPitch_ * DivideUp(height, 4), 1, ResourceFormat::XRGB8888);
  if (result == kResultOk) {
    result = mapPass_.SetGroups(device, DivideUp(width, 256), DivideUp(height, 64), 16, 16);
  }
  if (result == kResultOk) {
    result = mapPass_.SetConstants(device, DescribeContourMap({width, height, mapPitch_}));
  }
  if (result == kResultOk) {
    result = outputPass_.SetGroups(device, DivideUp(width, 128), DivideUp(height, 16), 16, 4);
  }
  // The size is still zero here, so after a failure the next call starts over instead of using
  // half the resources.
  if (result != kResultOk) {
    Release();
    return result;
  }
  width_ = width;
  height_ = height;
  return kResultOk;
}

Result HaNoiseSecondPlaneStage::Process(VideoDevice* device, VideoResource* to, VideoResource* from,
                                        const FloatRect& rect, const ContourNoise& noise) {
  const FilterProfileScope scope(device, kFilter);
  SurfaceBase *const target = GetFramePlane(to, 1), *const source =
                                                        from->GetPlaneSet(kFrame)->GetPlane(1);
  Result result = Prepare(device, *source);
  // The region is worked out even if Prepare failed, as it needs just the planes and the
  // rectangle; each later step checks the result itself.
  const PlaneRegion region(*target, *source, rect, {rect.left, rect.top});
  if (result == kResultOk) result = CopyBorderStrips(device, target, source, region);
  if (result == kResultOk && !region.IsEmpty()) {
    // Columns are halved here where the luma quarters them, while rows stay single. The strength
    // is the wanted one, not lowered for gaps in the luma's histogram.
    result = outputPass_.SetConstants(
        device, DescribeContourOutput({.width = width_,
                                       .height = height_,
                                       .mapPitch = mapPitch_,
                                       .strength = noise.strength,
                                       .pitch = target->GetPitchInFormat(SurfaceFormat::R8),
                                       .left = TruncateTo<u32>(region.inner.left) / 2,
                                       .right = TruncateTo<u32>(region.inner.right) / 2,
                                       .top = TruncateTo<u32>(region.inner.top),
                                       .bottom = TruncateTo<u32>(region.inner.bottom),
                                       .byteOffset = region.byteOffset,
                                       .options = noise.options}));
    SurfaceBase* const map = map_.GetPlane();
    // The map has to be complete before the output pass reads it.
    if (result == kResultOk) result = mapPass_.Run(device, {map, source});
    if (result == kResultOk) result = outputPass_.Run(device, {target, source, map, noise.table});
  }
  if (result != kResultOk) ROZ_LOG(kLogHaNoise);
  return result;
}

}  // namespace roz
