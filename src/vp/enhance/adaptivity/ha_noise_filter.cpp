/*
 * Breaks up false contours by adding values from a noise table to the luma and, when asked, to the
 * chroma. Process first prepares surfaces and passes for the picture's size, then gathers table,
 * strength and options in one ContourNoise that both planes share. For the luma, a histogram sets
 * the strength, one pass maps blocks of the source, a second smooths that map, and a third reads
 * source, smoothed map, table and strength to write the target. Surfaces and group counts last
 * until size or protection changes, while the output constants are set anew for each picture.
 */
#include "vp/enhance/adaptivity/ha_noise_filter.h"

#include "capability/featurestate/feature_state.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/enhance/adaptivity/noise_constants.h"
#include "vp/enhance/common/noise_table.h"
#include "vp/enhance/common/plane_region.h"

namespace roz {
namespace {

constexpr u32 kFilter = 38, kLumaStage = 46;  // for traces

// A missing user state makes isFixed true before anything is read through the pointer, so the
// conditional below offers 50 and never touches user. Otherwise the user's value is offered, cut
// down to a whole number.
i32 GetWantedStrength(const VideoDevice& device) {
  constexpr i32 kFixed = 50;
  const FeatureState* const user = device.shell->featureState.get();
  const bool isFixed = user == nullptr || Tune(device, ROZ_TWEAK("ContoursFixed"), false);
  return Tune(device, ROZ_TWEAK("ContoursStrength"),
              isFixed ? kFixed : TruncateTo<i32>(user->GetFalseContourStrength()));
}

}  // namespace

HaNoiseFilter::HaNoiseFilter()
    : mapPass_(kMapContours), smoothPass_(kSmoothContourMap), outputPass_(kSmoothContours) {}

void HaNoiseFilter::Release() {
  strength_.Release();
  for (WorkSurface* const surface : {&map_, &smoothedMap_, &noise_}) surface->Release();
  for (ShaderPass* const pass : {&mapPass_, &smoothPass_, &outputPass_}) pass->Release();
  chroma_.Release();
  // A size of zero matches no real picture, so the next Prepare builds everything again.
  width_ = height_ = 0;
}

Result HaNoiseFilter::Prepare(VideoDevice* device, const VideoResource& picture) {
  const u32 width = picture.width, height = picture.height;
  const VideoResource* const last = map_.Get();
  // The sizes are compared first because last is null until the map exists; once they match a real
  // picture, an earlier Prepare has succeeded and map_ is there.
  if (width == width_ && height == height_ && last->protectedContent == picture.protectedContent) {
    return kResultOk;
  }
  Release();
  // The map has one element for each block of four by four, and its rows are padded to multiples
  // of 64. For 1920x1080 that gives 480 by 270 blocks at a pitch of 512, thus 138240 elements in a
  // buffer of one row.
  mapWidth_ = DivideUp(width, 4);
  mapPitch_ = DivideUp(mapWidth_, 64) * 64;
  mapHeight_ = DivideUp(height, 4);
  // The table does not depend on the picture's size, but Release has dropped it with the rest, so
  // it is filled again here.
  Result result = noise_.Ensure(device, u32(kNoiseTable.size()), 1, ResourceFormat::XRGB8888,
                                {.heapType = kHeapPreferLocal});
  if (result == kResultOk) {
    result = WriteBuffer<f32>(device, noise_.Get(), kLockWriteOnly, kNoiseTable);
  }
  for (WorkSurface* const map : {&map_, &smoothedMap_}) {
    if (result != kResultOk) break;
    result = map->EnsureFor(device, picture, mapPitch_ * mapHeight_, 1, ResourceFormat::XRGB8888);
  }
  // A picture of 1920x1080 takes 9 tiles across and 5 down, and each row of tiles gets four rows
  // of groups: 9 by 20.
  const u32 tiles = DivideUp(height, 224);
  if (result == kResultOk) {
    result = mapPass_.SetGroups(device, DivideUp(width, 224), 4 * tiles, 16, 16);
  }
  if (result == kResultOk) {
    result = mapPass_.SetConstants(device, DescribeContourMap({width, height, mapPitch_}));
  }
  if (result == kResultOk) {
    result =
        smoothPass_.SetGroups(device, DivideUp(mapWidth_, 56), DivideUp(mapHeight_, 13), 16, 16);
  }
  if (result == kResultOk) {
    result =
        smoothPass_.SetConstants(device, DescribeContourBlocks(mapWidth_, mapHeight_, mapPitch_));
  }
  if (result == kResultOk) {
    result = outputPass_.SetGroups(device, DivideUp(width, 64), DivideUp(height, 16), 16, 4);
  }
  // A failure at any step gives back whatever was built. The size is stored only after this point,
  // so a half-built state cannot pass the check at the top.
  if (result != kResultOk) {
    Release();
    return result;
  }
  width_ = width;
  height_ = height;
  return kResultOk;
}

Result HaNoiseFilter::Process(VideoDevice* device, VideoResource* to, VideoResource* from,
                              const FloatRect& rect, VideoResource* toChroma,
                              VideoResource* fromChroma) {
  // Chroma needs both a source and a target; one without the other is refused before any work is
  // done.
  if ((toChroma == nullptr) != (fromChroma == nullptr)) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  Result result = Prepare(device, *from);
  if (result != kResultOk) {
    ROZ_LOG(kLogHaNoise);
    return result;
  }
  // This comes after Prepare because the table's plane must exist. The masks keep each option
  // within its byte, whatever the setting: A = 3 and B = 2 give 0x0203, and -1 becomes 0xFF.
  const ContourNoise noise = {
      .table = noise_.GetPlane(),
      .strength = GetWantedStrength(*device),
      .options = (u32(Tune(*device, ROZ_TWEAK("ContoursByteB"), 0)) & 0xFF) << 8 |
                 (u32(Tune(*device, ROZ_TWEAK("ContoursByteA"), 0)) & 0xFF)};
  result = ProcessLuma(device, to, from, rect, noise);
  // Chroma follows only a luma that succeeded, so a failure here can leave a target whose luma is
  // already done.
  return result == kResultOk && toChroma != nullptr
             ? chroma_.Process(device, toChroma, fromChroma, rect, noise)
             : result;
}

Result HaNoiseFilter::ProcessLuma(VideoDevice* device, VideoResource* to, VideoResource* from,
                                  const FloatRect& rect, const ContourNoise& noise) {
  const FilterProfileScope scope(device, kLumaStage);
  SurfaceBase *const target = GetFramePlane(to, 0), *const source =
                                                        from->GetPlaneSet(kFrame)->GetPlane(0);
  // The histogram is taken from the whole plane, not from the rectangle, and also when the region
  // turns out empty, so the history moves on with each picture.
  Result result = strength_.Update(device, source, noise.strength);
  const PlaneRegion region(*target, *source, rect, {rect.left, rect.top});
  if (result == kResultOk) result = CopyBorderStrips(device, target, source, region);
  if (result == kResultOk && !region.IsEmpty()) {
    // Columns are passed in units of four pixels, rows singly: an inner left edge of 16 becomes 4.
    // No strength is given here, since the output pass reads it from the surface that Update
    // filled.
    result = outputPass_.SetConstants(
        device, DescribeContourOutput({.width = width_,
                                       .height = height_,
                                       .mapPitch = mapPitch_,
                                       .pitch = target->GetPitchInFormat(SurfaceFormat::R8),
                                       .left = TruncateTo<u32>(region.inner.left) / 4,
                                       .right = TruncateTo<u32>(region.inner.right) / 4,
                                       .top = TruncateTo<u32>(region.inner.top),
                                       .bottom = TruncateTo<u32>(region.inner.bottom),
                                       .byteOffset = region.byteOffset,
                                       .options = noise.options}));
    SurfaceBase *const map = map_.GetPlane(), *const smoothed = smoothedMap_.GetPlane(),
                       *const strength = strength_.GetSurface();
    // The order matters: smoothing needs the finished map, and the output needs the smoothed one.
    if (result == kResultOk) result = mapPass_.Run(device, {map, source, strength});
    if (result == kResultOk) result = smoothPass_.Run(device, {smoothed, map});
    if (result == kResultOk) {
      result = outputPass_.Run(device, {target, source, smoothed, noise.table, strength});
    }
  }
  if (result != kResultOk) ROZ_LOG(kLogHaNoise);
  return result;
}

}  // namespace roz
