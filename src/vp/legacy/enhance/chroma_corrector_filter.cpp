#include "vp/legacy/enhance/chroma_corrector_filter.h"

#include "capability/featurestate/feature_state.h"
#include "compute/surface_views.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/passes/pass_tuning.h"
#include "vp/legacy/passes/dispatch_rows.h"

namespace roz {

ChromaCorrectorFilter::ChromaCorrectorFilter() : pass_(kShaderOp141) {}

void ChromaCorrectorFilter::ReleaseResources(VideoDevice*) { pass_.Release(); }

Result ChromaCorrectorFilter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                      const FloatRect& rect) {
  constexpr u32 kFilter = 54;  // for traces
  SurfaceBase* const luma = KnvFindSurfacePlane(from, 0);
  SurfaceBase* const chroma = KnvFindSurfacePlane(from, 1);
  SurfaceBase* const toChroma = KnvFindSurfacePlane(to, 1);
  if (device == nullptr || luma == nullptr || chroma == nullptr || toChroma == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  const FeatureState* const user = device->shell->featureState.get();
  const f32 level = user != nullptr ? user->GetChromaCorrectorStrength() / 10 : 0;
  const i32 strength = Tune(*device, ROZ_TWEAK("ChromaCorrectorStrength"), TruncateTo<i32>(level));

  Result result = pass_.SetThreads(device, from->width / 4, from->height / 2);
  if (result == kResultOk) {
    result = pass_.SetConstants(device, {{80, luma->GetPitchInFormat(SurfaceFormat::R8)},
                                         {96, TruncateTo<u32>(rect.right - rect.left) / 4},
                                         {112, TruncateTo<u32>(rect.bottom - rect.top) / 2},
                                         {128, strength}});
  }
  if (result == kResultOk) result = pass_.Run(device, {luma, chroma, toChroma});
  if (result != kResultOk) ROZ_LOG(kLogChromaCorrector);
  return result;
}

}  // namespace roz
