#include "vp/processor/passes/two_source_shader_filters.h"

#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "shader/operations/picture_draws.h"
#include "vp/processor/passes/surface_draws.h"

namespace roz {
namespace {

bool HasEqualSizes(const VideoResource* first, const VideoResource* second) {
  return first != nullptr && second != nullptr && first->width == second->width &&
         first->height == second->height;
}

SurfaceBase* GetPlane(VideoResource* resource) {
  SurfacePlanes* const frame = resource != nullptr ? resource->GetPlaneSet(kFrame) : nullptr;
  return frame != nullptr ? frame->GetPlane(0) : nullptr;
}

}  // namespace

Result ShaderFilterSlot50::Compose(VideoDevice* device, VideoResource* to, VideoResource* first,
                                   VideoResource* second, const FloatRect& toRect,
                                   FloatPoint firstFrom, FloatPoint secondFrom, u32 layout) {
  constexpr f32 kWeights[][4] = {{0.7f, 0.7f, 0.3f, 0.3f}, {1, 1, 0.3f, 1}, {1, 1, 1, 0.3f}};
  SurfaceBase *const target = GetPlane(to), *const a = GetPlane(second), *const b = GetPlane(first);
  if (!HasEqualSizes(first, second) || target == nullptr || a == nullptr || b == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, 7);
  for (u32 bit = 0; bit < std::size(kWeights); ++bit) {
    if ((layout >> bit & 1) != 0) {
      return ShaderOpLaunchC(device, target, a, b, toRect, secondFrom, firstFrom, kWeights[bit]);
    }
  }
  return kResultFailed;
}

Result ShaderFilterSlot51::Render(VideoDevice* device, VideoResource* to, VideoResource* left,
                                  VideoResource* right, const FloatRect& toRect,
                                  const FloatRect& leftRect, const FloatRect& rightRect) {
  SurfaceBase *const target = GetPlane(to), *const a = GetPlane(left), *const b = GetPlane(right);
  if (!HasEqualSizes(left, right) || target == nullptr || a == nullptr || b == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, 4);
  return RunShaderOp69(device, target, a, b, toRect, {leftRect.left, leftRect.top},
                       {rightRect.left, rightRect.top});
}

}  // namespace roz
