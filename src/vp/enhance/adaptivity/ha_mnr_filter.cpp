/*
 * Removes mosquito noise from the luma, with a stronger treatment for pictures judged noisy.
 * Analyze measures the picture, updates decision_ and prepares the noise filter; Render follows
 * the same decision, so it has to come after Analyze for the same picture. A noisy full HD picture
 * is filtered as a shrunken copy that is enlarged and mixed back into the original, other noisy
 * ones are filtered at their own size with full strength. The rest get the user's strength, or a
 * plain copy if the feature is off.
 */
#include "vp/enhance/adaptivity/ha_mnr_filter.h"

#include <algorithm>

#include "capability/manager/cap_manager.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/blend_draws.h"
#include "vp/enhance/common/enhance_tweaks.h"

namespace roz {
namespace {

constexpr u32 kFilter = 51;  // for traces

bool IsGranted(const VideoDevice& device, FeatureId feature) {
  const CapManager* const manager = device.GetCapManager();
  return manager != nullptr && (manager->QueryCurrentFeature(feature) & 1) != 0;
}

// The same as what decides whether the stage runs at all.
bool RemovesArtefacts(const VideoDevice& device) {
  // A grant settles it here: the tweak can add to it but not take it away.
  return IsGranted(device, FeatureId::ComprArtifRemov) || Tune(device, kTweakArtefacts, false);
}
bool RemovesNoise(const VideoDevice& device) {
  // Here the grant is only what Tune is given to start from, so the tweak has a say in both
  // directions.
  return Tune(device, kTweakAdaptiveMosquito, IsGranted(device, FeatureId::MosquitoNR));
}

// Goes by area, from 2073600 to 2088960 pixels, to take in 1080 lines as well as the 1088 that
// coding in rows of sixteen yields. The shape is not looked at: 1080 by 1920 passes too. The
// product is formed in 64 bits so that large sizes cannot wrap into the range.
bool IsFullHd(const VideoResource& picture) {
  constexpr u64 kLeast = 1920 * 1080, kMost = 1920 * 1088;
  const u64 area = u64(picture.width) * picture.height;
  return area >= kLeast && area <= kMost;
}

}  // namespace

void HaMnrFilter::Release(VideoDevice* device) {
  analysis_.Release(device);
  noise_.Release();
  for (WorkSurface* const surface : {&small_, &smallClean_, &smallMix_, &enlarged_}) {
    surface->Release();
  }
  width_ = height_ = 0;
}

// --- Analysis

Result HaMnrFilter::Analyze(VideoDevice* device, VideoResource* picture, const FloatRect& rect,
                            f32 strength, bool isAdaptive) {
  const FilterProfileScope scope(device, kFilter);
  // Surfaces and past measurements belong to one picture size, so a change drops both before
  // anything new is measured.
  if (picture->width != width_ || picture->height != height_) {
    Release(device);
    decision_.Restart();
    width_ = picture->width;
    height_ = picture->height;
  }
  // Comes first because the decision selects which of the branches below prepares the filter.
  Result result = UpdateDecision(device, picture, rect);
  const bool isStrong = decision_.IsNoisy();
  if (result == kResultOk && isStrong && IsFullHd(*picture)) {
    result = PrepareSmallPictures(device, *picture);
    if (result == kResultOk) {
      result = device->surfaceBlitter->BltWithFormats(device, small_.Get(), picture, nullptr,
                                                      nullptr, {.flags = kBlitFilter});
    }
    // Strength 1 without adaptation: once a picture counts as noisy, the user's strength no longer
    // matters.
    if (result == kResultOk) result = noise_.Analyze(device, small_.Get(), 1, false);
  } else if (result == kResultOk && isStrong) {
    result = noise_.Analyze(device, picture, 1, false);
  } else if (result == kResultOk && RemovesNoise(*device)) {
    result = noise_.Analyze(device, picture, strength, isAdaptive);
  }
  // Called after a failure as well, so the decision keeps step with the pictures.
  decision_.NextPicture();
  if (result != kResultOk) ROZ_LOG(kLogAdaptivity);
  return result;
}

Result HaMnrFilter::UpdateDecision(VideoDevice* device, VideoResource* picture,
                                   const FloatRect& rect) {
  constexpr u32 kWindow = 256;
  constexpr u32 kLowBins = 64, kLowBinsOfFullHd = 48;
  const bool isWanted =
      picture->width > kWindow && picture->height > kWindow && RemovesArtefacts(*device);
  // Tells the decision that measuring starts again after a pause or for the first time.
  if (isWanted && !isAnalyzing_) decision_.NoteChange();
  isAnalyzing_ = isWanted;
  Result result = kResultOk;
  if (!isWanted) {
    decision_.Set(false);
  } else {
    // Stays null if Measure has no earlier result to hand over; the decision then gets nothing new
    // for this picture.
    const f32* previous = nullptr;
    result = analysis_.Measure(device, GetFramePlane(picture, 0), rect, &previous);
    if (previous != nullptr) {
      decision_.Add(previous, IsFullHd(*picture) ? kLowBinsOfFullHd : kLowBins, width_);
    }
  }
  // Applied after both branches, so the tweak can also override the false set for pictures that
  // are not measured.
  decision_.Set(Tune(*device, ROZ_TWEAK("MosquitoStrong"), decision_.IsNoisy()));
  return result;
}

Result HaMnrFilter::PrepareSmallPictures(VideoDevice* device, const VideoResource& like) {
  // The lower bound is applied before the cast, since a negative setting would turn into a huge
  // unsigned size. A setting of -5 gives 16.
  const u32 width = u32(std::max(Tune(*device, ROZ_TWEAK("MosquitoWidth"), 720), 16));
  const u32 height = u32(std::max(Tune(*device, ROZ_TWEAK("MosquitoHeight"), 480), 16));
  Result result = enlarged_.EnsureFor(device, like);
  for (WorkSurface* const surface : {&small_, &smallClean_, &smallMix_}) {
    if (result == kResultOk) result = surface->EnsureFor(device, like, width, height, like.format);
  }
  return result;
}

// --- Rendering

Result HaMnrFilter::Render(VideoDevice* device, VideoResource* to, VideoResource* from,
                           const FloatRect& rect) {
  const FilterProfileScope scope(device, kFilter);
  Result result;
  // These conditions have to match those in Analyze, which prepared only the path it chose.
  if (decision_.IsNoisy() && IsFullHd(*from)) {
    result = RenderSmall(device, to, from, rect);
  } else if (decision_.IsNoisy() || RemovesNoise(*device)) {
    result = noise_.Render(device, to, from, rect);
  } else {
    // Only the luma is carried over here; HaContainer sees to the chroma.
    result = device->surfaceBlitter->ConvertSurfaceRect(device, GetFramePlane(to, 0),
                                                        GetFramePlane(from, 0), &rect, &rect);
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogAdaptivity);
    return result;
  }
  if (decision_.IsNoisy()) DrawMark(device, GetFramePlane(to, 0));
  return kResultOk;
}

Result HaMnrFilter::RenderSmall(VideoDevice* device, VideoResource* to, VideoResource* from,
                                const FloatRect& rect) {
  // The small pictures exist only if Analyze took the same path for a picture of this size.
  if (small_.Get() == nullptr) return kResultFailed;
  // The two factors differ, as the shrunken picture has another shape. With 720 by 480 for 1920 by
  // 1080 they are 0.375 and 0.444, so a rectangle of 960 by 540 at the origin becomes 360 by 240.
  const f32 x = f32(small_.Get()->width) / f32(from->width);
  const f32 y = f32(small_.Get()->height) / f32(from->height);
  const FloatRect smallRect = {rect.left * x, rect.top * y, rect.right * x, rect.bottom * y};
  Result result = noise_.Render(device, smallClean_.Get(), small_.Get(), smallRect);
  if (result == kResultOk) {
    result =
        MixPictures(device, smallMix_.GetPlane(), small_.GetPlane(), smallClean_.GetPlane(), 1);
  }
  if (result == kResultOk) {
    result = device->surfaceBlitter->BltWithFormats(device, enlarged_.Get(), smallMix_.Get(),
                                                    nullptr, nullptr, {.flags = kBlitFilter});
  }
  if (result != kResultOk) return result;
  // The full-size source goes into this last mix along with the enlarged picture, so the output
  // does not rest on the shrunken copy alone.
  const f32 share = Tune(*device, ROZ_TWEAK("MosquitoShare"), 2.2f);
  return MixPicturePart(device, GetFramePlane(to, 0), GetFramePlane(from, 0), enlarged_.GetPlane(),
                        rect, {rect.left, rect.top}, share);
}

// A bright frame with a dark middle, for whoever tunes it.
void HaMnrFilter::DrawMark(VideoDevice* device, SurfaceBase* to) {
  if (!Tune(*device, ROZ_TWEAK("MosquitoMark"), false)) return;
  const FloatRect outer = {128, 128, 160, 160}, inner = {132, 132, 156, 156};
  // The outer square has to be filled first; the inner one then leaves a border four pixels wide.
  // The results are not looked at, so a mark that cannot be drawn does not fail the picture.
  device->surfaceBlitter->FillPlaneRect(device, to, 224, &outer);
  device->surfaceBlitter->FillPlaneRect(device, to, 32, &inner);
}

}  // namespace roz
