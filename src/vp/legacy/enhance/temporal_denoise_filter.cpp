/*
 * Denoises a luma plane with the help of motion results and of the picture before. Run prepares
 * surfaces for the picture size, lets Denoise write the output, has Remember keep input and output
 * for the next run, and ends with SumUp, which works on the values per group. Without motion
 * results the luma is merely copied. hasHistory_ links the runs: a successful Denoise sets it,
 * while a release, a new size or a feature switched off clears it, and without it the current luma
 * stands in for the missing past.
 */
#include "vp/legacy/enhance/temporal_denoise_filter.h"

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "compute/surface_views.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/surface_blitter.h"
#include "decode/factory_object_holder.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/passes/pass_tuning.h"
#include "vp/enhance/common/enhance_tweaks.h"
#include "vp/enhance/denoise_strength_estimator.h"
#include "vp/legacy/stabilisation/stabilization_params.h"

namespace roz {
namespace {

constexpr u32 kFilter = 41;   // for traces
constexpr u32 kByMotion = 2;  // mode of the feature
constexpr u32 kGroupsTogether = 64, kWordsPerGroup = 4;

}  // namespace

TemporalDenoiseFilter::TemporalDenoiseFilter()
    : denoisePass_(kShaderOp131), sumPass_(kShaderOp132) {}

void TemporalDenoiseFilter::ReleaseResources(VideoDevice*) {
  denoisePass_.Release();
  sumPass_.Release();
  for (WorkSurface* const surface : {&lastInput_, &lastOutput_, &groups_, &auxiliary_, &sums_}) {
    surface->Release();
  }
  // No real picture is 0 by 0, so the next Prepare makes everything anew.
  width_ = height_ = 0;
  hasHistory_ = false;
}

// Can only drop the history, never create it; that is left to Run. The feature is tested by its
// bit, so a value of 3 passes and 1 does not.
void TemporalDenoiseFilter::UpdateEnable(VideoDevice* device) {
  const CapManager* const manager = device->GetCapManager();
  const bool isGranted =
      manager != nullptr && (manager->QueryCurrentFeature(FeatureId::Denoise) & kByMotion) != 0;
  hasHistory_ = hasHistory_ && Tune(*device, kTweakDenoise, isGranted);
}

Result TemporalDenoiseFilter::Run(VideoDevice* device, FactoryObjectHolder& estimators,
                                  VideoResource* to, VideoResource* from,
                                  const StabilizationParams& params) {
  SurfaceBase* const luma = KnvFindSurfacePlane(from, 0);
  SurfaceBase* const toLuma = KnvFindSurfacePlane(to, 0);
  if (device == nullptr || luma == nullptr || toLuma == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);

  const PyramidLevel* const level = params.levels;
  // Only the first pyramid level is used; its index, not its position, selects the result surface.
  SurfaceBase* const motion = level != nullptr && params.levelResults != nullptr
                                  ? KnvFindSurfacePlane(params.levelResults[level->index], 0)
                                  : nullptr;
  if (motion == nullptr) return device->surfaceBlitter->ConvertSurfaceRect(device, toLuma, luma);

  const FeatureState* const user = device->shell->featureState.get();
  f32 strength = user != nullptr ? user->GetDenoiseStrengthNormalized() : 0;
  Result result = Prepare(device, *from);
  if (result == kResultOk) {
    // The user's setting is the starting value and is used as it is when there is no estimator.
    DenoiseStrengthEstimator* const estimator = estimators.Get(device);
    if (estimator != nullptr) result = estimator->GetDenoiseStrength(device, strength);
  }
  if (result == kResultOk) {
    result = Denoise(device, toLuma, luma, motion, level->blocksAcross, strength);
  }
  // A failed run leaves no history, so the next one starts from its own input.
  hasHistory_ = result == kResultOk;
  // Must follow Denoise, which still needs the planes of the picture before that are overwritten
  // here.
  if (result == kResultOk) result = Remember(device, toLuma, luma);
  if (result == kResultOk) result = SumUp(device, motion);
  if (result != kResultOk) ROZ_LOG(kLogTemporalDenoise);
  return result;
}

Result TemporalDenoiseFilter::Prepare(VideoDevice* device, const VideoResource& from) {
  // With the size unchanged, surfaces and history are kept. Otherwise the release also drops the
  // history, whose planes would no longer fit.
  if (width_ == from.width && height_ == from.height) return kResultOk;
  ReleaseResources(device);
  // Eight pixels of a row for each thread, eight by eight threads for each group
  groupCount_ = (from.width / 8 + 7) / 8 * ((from.height + 7) / 8);
  // Room is made for whole batches of 64 groups. 1920 by 1080 has 30 * 135 = 4050 groups, rounded
  // up to 4096, so groups_ gets 4096 * 4 = 16384 words.
  const u32 roundedCount = (groupCount_ + kGroupsTogether - 1) / kGroupsTogether * kGroupsTogether;
  Result result = kResultOk;
  for (WorkSurface* const picture : {&lastInput_, &lastOutput_}) {
    if (result != kResultOk) break;
    result =
        picture->Ensure(device, from.width, from.height, ResourceFormat::NV12, {.heapType = 5});
  }
  const struct {
    WorkSurface& surface;
    u32 width;
  } buffers[] = {{groups_, roundedCount * kWordsPerGroup}, {auxiliary_, 16}, {sums_, 16}};
  for (const auto& [surface, width] : buffers) {
    if (result == kResultOk) {
      result = surface.Ensure(device, width, 1, ResourceFormat::XRGB8888, {.heapType = 5});
    }
    // New buffers start from 0. The two pictures need no fill, because they are not read until
    // Remember has written them.
    if (result == kResultOk) {
      result = device->surfaceBlitter->ColorFill(device, surface.Get(), 0);
    }
  }
  if (result != kResultOk) {
    ReleaseResources(device);
    return result;
  }
  // Set only after everything has succeeded. After a failure the size remains 0, and the next run
  // tries again.
  width_ = from.width;
  height_ = from.height;
  return kResultOk;
}

Result TemporalDenoiseFilter::Denoise(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                                      SurfaceBase* motion, u32 blocksAcross, f32 strength) {
  const f32 s = strength;
  // Without strength all three are 1. They grow along different curves: 0.5 gives 1.75, 3 and 2.5,
  // and 1 gives 5, 4 and 5.
  f32 factors[] = {5 * s * s - s + 1, 5 * s - 2 * s * s + 1, 2 * s * s + 2 * s + 1};
  constexpr const char* kNames[] = {ROZ_TWEAK("MotionDenoise0"), ROZ_TWEAK("MotionDenoise1"),
                                    ROZ_TWEAK("MotionDenoise2")};
  for (u32 i = 0; i < std::size(factors); ++i) factors[i] = Tune(*device, kNames[i], factors[i]);

  // Relies on the size that Prepare has stored. Each thread takes eight pixels of a row, so 1920
  // by 1080 needs 240 by 1080 threads.
  Result result = denoisePass_.SetThreads(device, width_ / 8, height_);
  if (result == kResultOk) {
    result = denoisePass_.SetConstants(
        device, {{176, lastOutput_.GetPlane()->GetPitchInFormat(SurfaceFormat::R8)},
                 {192, 2 * blocksAcross},
                 {208, factors[0]},
                 {212, factors[1]},
                 {216, factors[2]},
                 {220, 0.001f}});
  }
  if (result != kResultOk) return result;
  // Without history the current luma serves as both earlier planes, so contents from before a
  // break are not mixed in.
  SurfaceBase* const lastInput = hasHistory_ ? lastInput_.GetPlane() : from;
  SurfaceBase* const lastOutput = hasHistory_ ? lastOutput_.GetPlane() : from;
  return denoisePass_.Run(device, {from, lastOutput, lastInput, motion, to, groups_.GetPlane(),
                                   lastInput, auxiliary_.GetPlane()});
}

Result TemporalDenoiseFilter::Remember(VideoDevice* device, SurfaceBase* to, SurfaceBase* from) {
  SurfaceBlitter& blitter = *device->surfaceBlitter;
  // The planes are copied because input and output belong to the caller. Keeping the denoised
  // output lets the next run build on this result.
  const Result result = blitter.ConvertSurfaceRect(device, lastInput_.GetPlane(), from);
  return result == kResultOk ? blitter.ConvertSurfaceRect(device, lastOutput_.GetPlane(), to)
                             : result;
}

Result TemporalDenoiseFilter::SumUp(VideoDevice* device, SurfaceBase* motion) {
  // Prepare fills the sums only for a new size, so they are reset here for each picture; otherwise
  // values of the last one would remain.
  Result result = device->surfaceBlitter->ColorFill(device, sums_.Get(), 0);
  // Uses the true number of groups, 4050 in the example of Prepare, not the rounded one, so the
  // padding at the end is left out.
  if (result == kResultOk) result = sumPass_.SetThreads(device, groupCount_, 1, 1);
  if (result == kResultOk) result = sumPass_.SetConstants(device, {{64, groupCount_}});
  return result == kResultOk ? sumPass_.Run(device, {groups_.GetPlane(), motion, sums_.GetPlane(),
                                                     auxiliary_.GetPlane()})
                             : result;
}

}  // namespace roz
