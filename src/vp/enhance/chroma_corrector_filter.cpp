#include "vp/enhance/chroma_corrector_filter.h"

#include <algorithm>

#include "capability/featurestate/feature_state.h"
#include "compute/surface_views.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 54;  // for traces

u32 GetStrength(const VideoDevice& device) {
  const FeatureState* const user = device.shell->featureState.get();
  const f32 chosen = user != nullptr ? user->GetChromaCorrectorStrength() : 0;
  const i32 strength = Tune(device, ROZ_TWEAK("ChromaCorrection"), TruncateTo<i32>(chosen / 10));
  return u32(std::max(strength, 0));
}

}  // namespace

ChromaCorrectorFilter::ChromaCorrectorFilter() : pass_(kCorrectChroma) {}

Result ChromaCorrectorFilter::Execute(VideoDevice* device, VideoResource* to, VideoResource* luma,
                                      VideoResource* chroma, const FloatRect& rect) {
  const FilterProfileScope scope(device, kFilter);
  SurfaceBase *const toPlane = GetFramePlane(to, 1), *const lumaPlane = GetFramePlane(luma, 0),
                     *const chromaPlane = GetFramePlane(chroma, 1);
  if (toPlane == nullptr || lumaPlane == nullptr || chromaPlane == nullptr) return kResultFailed;

  // Elements of two samples of chroma; the output is addressed by its pitch.
  constexpr u32 kElement = 4;
  Result result = pass_.SetThreads(device, chroma->width / kElement, chroma->height / 2);
  if (result == kResultOk) {
    result = pass_.SetConstants(
        device, ConstantWords()
                    .Add(80, toPlane->GetPitchInFormat(SurfaceFormat::R8))
                    .Add(96, (TruncateTo<u32>(rect.right) + kElement - 1) / kElement)
                    .Add(112, (TruncateTo<u32>(rect.bottom) + 1) / 2)
                    .Add(128, GetStrength(*device)));
  }
  if (result == kResultOk) result = pass_.Run(device, {lumaPlane, chromaPlane, toPlane});
  if (result != kResultOk) ROZ_LOG(kLogVideoProcess);
  return result;
}

}  // namespace roz
