#include "vp/enhance/temporal_denoise_filter.h"

#include "capability/featurestate/feature_state.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/enhance/denoise_estimator_holder.h"
#include "vp/enhance/denoise_strength_estimator.h"
#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {
namespace {

constexpr u32 kFilter = 41;  // for traces
constexpr u32 kLineSamples = 8, kGroupSize = 8;

// Of the finest level that was measured, or null
VideoResource* FindMotion(const StabilizationParams& params) {
  if (params.levels == nullptr || params.levelResults == nullptr) return nullptr;
  const u32 level = params.levels[0].index;
  return level < StabilizationParams::kLevels ? params.levelResults[level] : nullptr;
}

}  // namespace

TemporalDenoiseFilter::TemporalDenoiseFilter()
    : denoisePass_(kDenoiseAlongMotion), reducePass_(kReduceNoiseGroups) {}

void TemporalDenoiseFilter::ReleaseResources(VideoDevice*) {
  for (WorkSurface* const surface : {&lastOutput_, &lastInput_, &groups_, &result_, &auxiliary_}) {
    surface->Release();
  }
  denoisePass_.Release();
  reducePass_.Release();
  hasHistory_ = false;
}

Result TemporalDenoiseFilter::Run(VideoDevice* device, DenoiseEstimatorHolder& estimators,
                                  VideoResource* to, VideoResource* from,
                                  const StabilizationParams& params) {
  const FilterProfileScope scope(device, kFilter);
  SurfaceBase *const toLuma = GetFramePlane(to, 0), *const luma = GetFramePlane(from, 0);
  if (toLuma == nullptr || luma == nullptr) return kResultFailed;
  SurfaceBase* const motion = GetFramePlane(FindMotion(params), 0);
  if (motion == nullptr) return device->surfaceBlitter->ConvertSurfaceRect(device, toLuma, luma);

  const FeatureState* const user = device->shell->featureState.get();
  f32 strength = user != nullptr ? user->GetDenoiseStrengthNormalized() : 0;
  Result result = CreateResources(device, *from);
  DenoiseStrengthEstimator* const estimator = estimators.Get(device);
  if (result == kResultOk && estimator != nullptr) {
    result = estimator->GetDenoiseStrength(device, strength);
  }
  if (result == kResultOk) {
    result = SetConstants(device, 2 * params.levels[0].blocksAcross, strength);
  }
  if (result == kResultOk) result = RunPasses(device, toLuma, luma, motion);
  if (result != kResultOk) {
    hasHistory_ = false;
    ROZ_LOG(kLogVideoProcess);
  }
  return result;
}

Result TemporalDenoiseFilter::CreateResources(VideoDevice* device, const VideoResource& picture) {
  constexpr ResourceCreateDesc kPicture = {.heapType = kHeapPreferLocal},
                               kBuffer = {.heapType = kHeapPreferLocal, .accessKind = 3};
  const VideoResource* const last = lastInput_.Get();
  const u32 width = picture.width, height = picture.height;
  if (last != nullptr && (last->width != width || last->height != height ||
                          last->protectedContent != picture.protectedContent)) {
    ReleaseResources(device);
  }

  // A thread for eight samples of a line, and a group of 64 results for the second pass
  const u32 across = width / kLineSamples;
  groupCount_ = DivideUp(across, kGroupSize) * DivideUp(height, kGroupSize);
  const u32 elements = 4 * 64 * DivideUp(groupCount_, 64);
  Result result =
      lastOutput_.EnsureFor(device, picture, width, height, ResourceFormat::NV12, kPicture);
  if (result == kResultOk) {
    result = lastInput_.EnsureFor(device, picture, width, height, ResourceFormat::NV12, kPicture);
  }
  if (result == kResultOk) {
    result = groups_.Ensure(device, elements, 1, ResourceFormat::XRGB8888, kBuffer);
  }
  for (WorkSurface* const buffer : {&result_, &auxiliary_}) {
    if (result != kResultOk) break;
    result = buffer->EnsureCleared(device, 16, 1, ResourceFormat::XRGB8888, kBuffer);
  }
  if (result == kResultOk) result = denoisePass_.SetThreads(device, across, height);
  if (result == kResultOk) result = reducePass_.SetThreads(device, groupCount_, 1, 1);
  if (result != kResultOk) ReleaseResources(device);
  return result;
}

Result TemporalDenoiseFilter::SetConstants(VideoDevice* device, u32 blockStride, f32 strength) {
  const f32 s = strength;
  f32 coefficients[] = {5 * s * s - s + 1, 5 * s - 2 * s * s + 1, 2 * s * s + 2 * s + 1};
  if (Tune(*device, ROZ_TWEAK("DenoiseTuning"), false)) {
    constexpr const char* kNames[] = {ROZ_TWEAK("Denoise0"), ROZ_TWEAK("Denoise1"),
                                      ROZ_TWEAK("Denoise2")};
    for (u32 i = 0; i < std::size(kNames); ++i) {
      coefficients[i] = Tune(*device, kNames[i], coefficients[i]);
    }
  }
  const Result result = denoisePass_.SetConstants(
      device, {{176, lastOutput_.GetPlane()->GetPitchInFormat(SurfaceFormat::R8)},
               {192, blockStride},
               {208, coefficients[0]},
               {212, coefficients[1]},
               {216, coefficients[2]},
               {220, 0.001f}});
  return result == kResultOk ? reducePass_.SetConstants(device, {{64, groupCount_}}) : result;
}

Result TemporalDenoiseFilter::RunPasses(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                                        SurfaceBase* motion) {
  SurfaceBase* const lastOutput = hasHistory_ ? lastOutput_.GetPlane() : from;
  SurfaceBase* const lastInput = hasHistory_ ? lastInput_.GetPlane() : from;
  Result result = denoisePass_.Run(device, {from, lastOutput, lastInput, motion, to,
                                            groups_.GetPlane(), lastInput, auxiliary_.GetPlane()});
  if (result != kResultOk) return result;

  SurfaceBlitter& blitter = *device->surfaceBlitter;
  result = blitter.ConvertSurfaceRect(device, lastInput_.GetPlane(), from);
  if (result == kResultOk) result = blitter.ConvertSurfaceRect(device, lastOutput_.GetPlane(), to);
  if (result != kResultOk) return result;
  hasHistory_ = true;

  result = blitter.ColorFill(device, result_.Get(), 0);
  if (result != kResultOk) return result;
  return reducePass_.Run(device,
                         {groups_.GetPlane(), motion, result_.GetPlane(), auxiliary_.GetPlane()});
}

}  // namespace roz
