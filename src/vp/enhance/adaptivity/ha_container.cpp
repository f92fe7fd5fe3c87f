/*
 * Chains up to three clean-up stages over an NV12-type picture: blocks, mosquito noise, false
 * contours. Analyze records which stages are wanted and lets the first two study the picture;
 * Render then runs them and uses that analysis up, so every Render needs an Analyze of its own.
 * RunStages alternates between the target and one intermediate surface so that the last stage
 * lands in the target. Where the picture has to move, the stages write to placed_ first and
 * CopyPlane carries the result to its position. Stages are created on first use and kept until
 * ReleaseResources.
 */
#include "vp/enhance/adaptivity/ha_container.h"

#include <algorithm>
#include <utility>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/enhance/adaptivity/ha_blockiness_analyser.h"
#include "vp/enhance/adaptivity/ha_mnr_filter.h"
#include "vp/enhance/adaptivity/ha_noise_filter.h"
#include "vp/enhance/common/plane_region.h"

namespace roz {
namespace {

constexpr u32 kFilter = 45;  // for traces

// The stages work on the planes of whole frames.
bool HasFrame(VideoResource* picture) {
  return picture->IsNv12Family() && picture->GetPlaneSet(kFrame) != nullptr;
}

// Whether the picture decides how strong the removal of mosquito noise is.
bool IsNoiseAdaptive(const VideoDevice& device) {
  // One bit of the option word in which the blockiness analyser tests the bit of value 4, so the
  // two can be granted separately.
  constexpr u32 kNoiseByPicture = 1;
  const CapManager* const manager = device.GetCapManager();
  const CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  const bool isGranted = core != nullptr &&
                         (manager->QueryCurrentFeature(FeatureId::HolisticAdaptivity) & 1) != 0 &&
                         (core->GetHolisticAdaptOptions() & kNoiseByPicture) != 0;
  return Tune(device, ROZ_TWEAK("MosquitoAdaptive"), isGranted);
}

// Copies one plane without scaling: the target place starts at region.to and takes its size from
// region.rect. A source from 10 to 110 with a target of 50 lands on 50 to 150.
Result CopyPlane(VideoDevice* device, VideoResource* to, VideoResource* from, u32 plane,
                 const FloatRect& rect, FloatPoint point) {
  SurfaceBase *const target = GetFramePlane(to, plane), *const source = GetFramePlane(from, plane);
  const PlaneRegion region(*target, *source, rect, point);
  const FloatRect place = {region.to.x, region.to.y,
                           region.to.x + region.rect.right - region.rect.left,
                           region.to.y + region.rect.bottom - region.rect.top};
  return device->surfaceBlitter->ConvertSurfaceRect(device, target, source, &place, &region.rect);
}

// The filter for blocks knows one pitch for both planes.
bool HaveSamePitch(VideoResource* a, VideoResource* b) {
  const auto getPitch = [](VideoResource* picture) {
    return GetFramePlane(picture, 0)->GetPitchInFormat(SurfaceFormat::R8);
  };
  return getPitch(a) == getPitch(b);
}

// Creates a stage when it is first needed. False means that there was no memory for it, which the
// callers report as kResultOutOfMemory.
template <typename Stage>
bool EnsureStage(std::unique_ptr<Stage>& stage) {
  if (stage == nullptr) stage = Make<Stage>();
  return stage != nullptr;
}

}  // namespace

// Constructor and destructor are defined here because the header only declares the stage classes,
// and unique_ptr needs the full types to delete them.
HaContainer::HaContainer() = default;
HaContainer::~HaContainer() = default;

void HaContainer::ReleaseResources(VideoDevice* device) {
  // The stages need the device to let go of their surfaces, for instance to unlock the totals of
  // the blockiness analyser, and their destructors are not given one. So this comes before the
  // resets.
  if (blocks_ != nullptr) blocks_->Release(device);
  if (noise_ != nullptr) noise_->Release(device);
  if (contours_ != nullptr) contours_->Release();
  blocks_.reset();
  noise_.reset();
  contours_.reset();
  between_.Release();
  placed_.Release();
  isAnalyzed_ = false;
}

Result HaContainer::Analyze(VideoDevice* device, VideoResource* picture, const FloatRect& rect,
                            FloatPoint, bool blocks, bool mosquitoNoise, bool falseContours) {
  // Cleared first, so that whichever way this fails, the next Render refuses to run on an older
  // analysis.
  isAnalyzed_ = false;
  if (device == nullptr || picture == nullptr || !HasFrame(picture)) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  hasBlocks_ = blocks;
  hasNoise_ = mosquitoNoise;
  hasContours_ = falseContours;
  // With no stage wanted there is nothing to render, and the caller is told so by a failure.
  if (!blocks && !mosquitoNoise && !falseContours) return kResultFailed;

  Result result = kResultOk;
  // False contours have no analysis step; their stage is created when RunStages gets to it.
  if (hasBlocks_) {
    result =
        EnsureStage(blocks_) ? blocks_->Analyse(device, picture, rect) : Result(kResultOutOfMemory);
  }
  if (hasNoise_ && result == kResultOk) {
    const FeatureState* const user = device->shell->featureState.get();
    // Without a feature state the strength falls to 0, but the stage still runs its analysis.
    const f32 strength = user != nullptr ? user->GetMosquitoNoiseStrengthNormalized() : 0;
    result = EnsureStage(noise_)
                 ? noise_->Analyze(device, picture, rect,
                                   Tune(*device, ROZ_TWEAK("MosquitoStrength"), strength),
                                   IsNoiseAdaptive(*device))
                 : Result(kResultOutOfMemory);
  }
  isAnalyzed_ = result == kResultOk;
  if (!isAnalyzed_) ROZ_LOG(kLogAdaptivity);
  return result;
}

Result HaContainer::Render(VideoDevice* device, VideoResource* toLuma, VideoResource* toChroma,
                           VideoResource* fromLuma, VideoResource* fromChroma,
                           const FloatRect& rect, FloatPoint point) {
  const auto pictures = {toLuma, toChroma, fromLuma, fromChroma};
  // Tested before the exchanges below, so a call with a null picture uses up neither the analysis
  // nor the lent surface.
  if (std::ranges::find(pictures, nullptr) != pictures.end()) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  // Both are taken out whatever happens next: an analysis serves one Render, and a lent surface is
  // not held beyond it.
  const bool isAnalyzed = std::exchange(isAnalyzed_, false);
  VideoResource* const lent = std::exchange(lent_, nullptr);
  if (!isAnalyzed || !std::ranges::all_of(pictures, HasFrame)) return kResultFailed;

  // The stages leave a picture where it is.
  const bool isInPlace = point.x == rect.left && point.y == rect.top &&
                         toLuma->width == fromLuma->width && toLuma->height == fromLuma->height &&
                         toChroma->width == fromChroma->width &&
                         toChroma->height == fromChroma->height;
  Result result;
  if (isInPlace) {
    result = RunStages(device, toLuma, toChroma, fromLuma, fromChroma, rect, lent);
  } else {
    // Luma and chroma both go into this one surface, made like the source, at their old position.
    // The copies afterwards move them to the point.
    result = placed_.EnsureFor(device, *fromLuma);
    VideoResource* const placed = placed_.Get();
    if (result == kResultOk) {
      result = RunStages(device, placed, placed, fromLuma, fromChroma, rect, lent);
    }
    if (result == kResultOk) result = CopyPlane(device, toLuma, placed, 0, rect, point);
    // With one picture as both source and target of the chroma, that plane is left as it is.
    if (result == kResultOk && toChroma != fromChroma) {
      result = CopyPlane(device, toChroma, placed, 1, rect, point);
    }
  }
  if (result != kResultOk) ROZ_LOG(kLogAdaptivity);
  return result;
}

// The last stage writes the output; what comes before takes turns between the two surfaces.
Result HaContainer::RunStages(VideoDevice* device, VideoResource* toLuma, VideoResource* toChroma,
                              VideoResource* fromLuma, VideoResource* fromChroma,
                              const FloatRect& rect, VideoResource* lent) {
  // Counts the stages still to run, which decides below where each one writes.
  u32 left = u32(hasBlocks_) + u32(hasNoise_) + u32(hasContours_);
  Result result = kResultOk;
  VideoResource* between = lent;
  const bool isLike = lent != nullptr && lent->width == fromLuma->width &&
                      lent->height == fromLuma->height && lent->format == fromLuma->format;
  // A single stage writes straight to the target, so the intermediate surface is made only for two
  // or more, and only if the lent one does not match in size and format.
  if (left > 1 && !isLike) {
    result = between_.EnsureFor(device, *fromLuma);
    between = between_.Get();
  }
  VideoResource* input = fromLuma;
  const auto run = [&](bool isOn, const auto& stage) {
    if (!isOn || result != kResultOk) return;
    // An odd count writes to the target, an even one to the intermediate surface. Three stages go
    // target, between, target; two go between, target. So the last one ends in the target, and no
    // stage writes the surface that the one before it has just filled.
    VideoResource* const output = left-- % 2 != 0 ? toLuma : between;
    result = stage(output);
    input = output;
  };
  run(hasBlocks_, [&](VideoResource* output) {
    // This stage also delivers the chroma. It can write straight to toChroma only if that has the
    // pitch of the luma target; otherwise the chroma goes next to the luma and is copied over
    // afterwards.
    VideoResource* const chroma = HaveSamePitch(output, toChroma) ? toChroma : output;
    const Result rendered = blocks_->Render(device, output, chroma, input, fromChroma, rect);
    if (rendered != kResultOk || chroma == toChroma) return rendered;
    return CopyPlane(device, toChroma, chroma, 1, rect, {rect.left, rect.top});
  });
  run(hasNoise_,
      [&](VideoResource* output) { return noise_->Render(device, output, input, rect); });
  run(hasContours_, [&](VideoResource* output) {
    return EnsureStage(contours_) ? contours_->Process(device, output, input, rect)
                                  : Result(kResultOutOfMemory);
  });
  // Without the block stage nobody has brought the chroma over yet, so it is copied unchanged,
  // unless source and target are the same picture.
  if (result != kResultOk || hasBlocks_ || toChroma == fromChroma) return result;
  return CopyPlane(device, toChroma, fromChroma, 1, rect, {rect.left, rect.top});
}

}  // namespace roz
