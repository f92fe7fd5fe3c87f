#include "vp/enhance/two_pass_shader_filter.h"

#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {

TwoPassShaderFilter::TwoPassShaderFilter()
    : firstPass_(kSmoothSurfaceFirst, true), secondPass_(kSmoothSurfaceSecond, true) {}

void TwoPassShaderFilter::ReleaseResources(VideoDevice*) {
  firstPass_.Release();
  secondPass_.Release();
  copy_.Release();
}

Result TwoPassShaderFilter::Execute(VideoDevice* device, VideoResource* surface, u32 width,
                                    u32 height) {
  constexpr u32 kFilter = 52;
  const FilterProfileScope scope(device, kFilter);
  const VideoResource* const held = copy_.Get();
  Result result = kResultOk;
  if (held == nullptr || held->width < surface->width || held->height < surface->height ||
      held->format != surface->format || held->protectedContent != surface->protectedContent) {
    result = copy_.EnsureFor(device, *surface, {.heapType = kHeapPreferLocal});
  }
  for (ShaderPass* const pass : {&firstPass_, &secondPass_}) {
    if (result == kResultOk) result = pass->SetThreads(device, width, height);
    if (result == kResultOk) result = pass->SetConstants(device, {{32, width}, {48, height}});
  }
  const SurfacePlanes* const frame = surface->GetPlaneSet(kFrame);
  if (result != kResultOk || frame == nullptr) return result != kResultOk ? result : kResultFailed;
  result = firstPass_.Run(device, {copy_.GetPlane(), frame->GetPlane(0)});
  return result == kResultOk ? secondPass_.Run(device, {frame->GetPlane(0), copy_.GetPlane()})
                             : result;
}

}  // namespace roz
