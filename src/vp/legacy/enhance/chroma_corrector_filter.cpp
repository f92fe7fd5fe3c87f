/*
 * Runs one shader that reads luma and chroma of a frame and writes chroma to another. Execute
 * checks the planes, then sets threads and constants before it runs the pass, and logs if one of
 * these steps fails. The strength is fetched on each call, so a changed setting shows in the next
 * picture.
 */
#include "vp/legacy/enhance/chroma_corrector_filter.h"

#include <algorithm>

#include "capability/featurestate/feature_state.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/passes/pass_tuning.h"
#include "vp/enhance/common/constant_registers.h"
#include "vp/legacy/passes/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 54;  // for traces

u32 GetStrength(const VideoDevice& device) {
  const FeatureState* const user = device.shell->featureState.get();
  const f32 chosen = user != nullptr ? user->GetChromaCorrectorStrength() : 0;
  // The division drops the remainder: 37 becomes 3, and anything below 10 becomes 0.
  const i32 strength = Tune(device, ROZ_TWEAK("ChromaCorrection"), TruncateTo<i32>(chosen / 10));
  // A negative value would turn into a huge one as u32.
  return u32(std::max(strength, 0));
}

}  // namespace

ChromaCorrectorFilter::ChromaCorrectorFilter() : pass_(kShaderOp141) {}

Result ChromaCorrectorFilter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                      const FloatRect& rect) {
  const FilterProfileScope scope(device, kFilter);
  const SurfacePlanes* const toFrame = to->GetPlaneSet(kFrame);
  const SurfacePlanes* const fromFrame = from->GetPlaneSet(kFrame);
  // Both frames need a second plane, so formats with a single plane are refused here.
  if (toFrame == nullptr || fromFrame == nullptr || toFrame->GetPlane(1) == nullptr ||
      fromFrame->GetPlane(1) == nullptr) {
    return kResultFailed;
  }
  SurfaceBase* const luma = fromFrame->GetPlane(0);

  // Elements of two samples of chroma
  Result result = pass_.SetThreads(device, from->width / 4, from->height / 2);
  if (result == kResultOk) {
    result = pass_.SetConstants(device, ConstantRegisters()
                                            .Add(5, luma->GetPitchInFormat(SurfaceFormat::R8))
                                            .Add(6, TruncateTo<u32>(rect.right - rect.left) / 4)
                                            .Add(7, TruncateTo<u32>(rect.bottom - rect.top) / 2)
                                            .Add(8, GetStrength(*device))
                                            .Get());
  }
  if (result == kResultOk) {
    // The target's luma isn't bound, so a caller that needs it there must bring it over by other
    // means.
    result = pass_.Run(device, {luma, fromFrame->GetPlane(1), toFrame->GetPlane(1)});
  }
  if (result != kResultOk) ROZ_LOG(kLogVideoProcess);
  return result;
}

}  // namespace roz
