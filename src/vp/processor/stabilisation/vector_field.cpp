#include "vp/processor/stabilisation/vector_field.h"

#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 43;  // for traces

u32 GetPitch(const SurfaceBase& plane) { return plane.GetPitchInFormat(SurfaceFormat::R8); }

}  // namespace

// --- Vectors of the full picture

BlockVectorField::BlockVectorField()
    : firstPass_(kFindDetails, true),
      secondPass_(kSmoothDetails, true),
      vectorPass_(kRefineVectors, true) {}

void BlockVectorField::Release() {
  for (ShaderPass* const pass : {&firstPass_, &secondPass_, &vectorPass_}) pass->Release();
  details_.Release();
  smooth_.Release();
}

Result BlockVectorField::SetUp(VideoDevice* device, const VideoResource& picture,
                               const SurfaceBase& luma, const PyramidLevel& level,
                               u32 searchParameter) {
  const u32 width = luma.width, height = luma.height;
  Result result = details_.EnsureFor(device, picture, width, 2 * height, ResourceFormat::X8,
                                     {.heapType = kHeapPreferLocal});
  if (result == kResultOk) {
    result = smooth_.EnsureFor(device, picture, width, height, ResourceFormat::X8,
                               {.heapType = kHeapPreferLocal});
  }
  if (result != kResultOk) return result;

  const auto setUp = [&](ShaderPass* pass, const SurfaceBase& from, const SurfaceBase& to) {
    const Result set = pass->SetThreads(device, width, height);
    if (set != kResultOk) return set;
    return pass->SetConstants(
        device, {{32, width}, {48, height}, {64, GetPitch(from)}, {80, GetPitch(to)}});
  };
  result = setUp(&firstPass_, luma, *details_.GetPlane());
  if (result == kResultOk) result = setUp(&secondPass_, *details_.GetPlane(), *smooth_.GetPlane());
  if (result == kResultOk) {
    result = vectorPass_.SetGroups(device, level.blocksAcross, level.blocksDown, level.tileWords,
                                   level.tileRows);
  }
  if (result != kResultOk) return result;
  return vectorPass_.SetConstants(
      device,
      {{128, searchParameter}, {144, level.blocksAcross}, {160, level.blocksDown}, {176, height}});
}

Result BlockVectorField::Run(VideoDevice* device, VideoResource* results, VideoResource* picture,
                             VideoResource* previous, const PyramidLevel& level,
                             u32 searchParameter) {
  SurfaceBase* const found = GetFramePlane(results, 0);
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  SurfaceBase* const previousLuma = GetFramePlane(previous, 0);
  if (found == nullptr || luma == nullptr || previousLuma == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  Result result = SetUp(device, *picture, *luma, level, searchParameter);
  if (result == kResultOk) result = RunPasses(device, found, luma, previousLuma);
  ShowWork(device, picture, previous);
  return result;
}

Result BlockVectorField::RunPasses(VideoDevice* device, SurfaceBase* results, SurfaceBase* luma,
                                   SurfaceBase* previous) {
  SurfaceBase* const details = details_.GetPlane();
  SurfaceBase* const smooth = smooth_.GetPlane();
  Result result = kResultOk;
  if (Tune(*device, ROZ_TWEAK("VectorDetails"), true)) {
    result = firstPass_.Run(device, {details, previous});
  }
  if (result == kResultOk && Tune(*device, ROZ_TWEAK("VectorSmoothing"), true)) {
    result = secondPass_.Run(device, {smooth, details});
  }
  if (result == kResultOk && Tune(*device, ROZ_TWEAK("VectorRefinement"), true)) {
    result = vectorPass_.Run(device, {results, luma, previous, details, smooth});
  }
  return result;
}

// A tuning value puts one of the work surfaces in the picture's place.
void BlockVectorField::ShowWork(VideoDevice* device, VideoResource* picture,
                                VideoResource* previous) {
  enum View : i32 { kNone, kUpperDetails, kLowerDetails, kSmooth };
  const i32 view = Tune(*device, ROZ_TWEAK("VectorShowWork"), i32(kNone));
  if (view == kNone || smooth_.Get() == nullptr) return;
  SurfaceBlitter& blitter = *device->surfaceBlitter;
  blitter.BltWithFormats(device, previous, picture);
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  const FloatRect whole = FloatRect::FromSize(luma->width, luma->height);
  FloatRect lower = whole;
  lower.top += whole.bottom;
  lower.bottom += whole.bottom;
  if (view == kUpperDetails || view == kLowerDetails) {
    blitter.ConvertSurfaceRect(device, luma, details_.GetPlane(), &whole,
                               view == kUpperDetails ? &whole : &lower);
  } else if (view == kSmooth) {
    blitter.ConvertSurfaceRect(device, luma, smooth_.GetPlane());
  }
}

// --- Predictions

void VectorPredictor::Release() {
  threads_.Release();
  sums_.Release();
}

Result VectorPredictor::Start(VideoDevice* device, VideoResource* places, const Level& level) {
  constexpr u32 kGroupWidth = 16, kGroupHeight = 4;
  // A whole group for each block, whatever the size of the picture that is predicted.
  const u32 across = level.level.blocksAcross, down = level.level.blocksDown;
  Result result = threads_.WriteThreads(device, {.width = across * kGroupWidth,
                                                 .height = down * kGroupHeight,
                                                 .groupWidth = kGroupWidth,
                                                 .groupHeight = kGroupHeight,
                                                 .hasFractions = true});
  if (result == kResultOk) result = sums_.Write(device, {});
  return result == kResultOk ? Run(device, kStartPrediction, level.level, {places, level.record})
                             : result;
}

Result VectorPredictor::Predict(VideoDevice* device, VideoResource* places, const Level& level,
                                VideoResource* coarseResults, VideoResource* coarseRecord) {
  return Run(device, kPredictVectors, level.level,
             {places, coarseResults, level.record, coarseRecord});
}

Result VectorPredictor::Run(VideoDevice* device, const ShaderDispatchRow& row,
                            const PyramidLevel& level,
                            std::initializer_list<VideoResource*> surfaces) {
  SurfaceBase* planes[6];
  SurfaceBase** next = planes;
  for (VideoResource* const surface : surfaces) *next++ = GetFramePlane(surface, 0);
  *next++ = threads_.GetPlane();
  *next++ = sums_.GetPlane();
  return RunShaderDispatch(device, row, {planes, next}, DivideUp(level.blocksAcross, 16),
                           DivideUp(level.blocksDown, 4));
}

}  // namespace roz
