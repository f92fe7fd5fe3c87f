#include "vp/steps/stereo_shader_passes.h"

#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "shader/operations/picture_draws.h"
#include "shader/operations/surface_draws.h"
#include "vp/component_order.h"

namespace roz {
namespace {

bool HasEqualSizes(const VideoResource* first, const VideoResource* second) {
  return first != nullptr && second != nullptr && first->width == second->width &&
         first->height == second->height;
}

}  // namespace

Result ComposeViewsShaderPass::Compose(VideoDevice* device, VideoResource* to, VideoResource* first,
                                       VideoResource* second, const FloatRect& toRect,
                                       FloatPoint firstFrom, FloatPoint secondFrom, u32 layout) {
  constexpr f32 kWeights[][4] = {{0.7f, 0.7f, 0.3f, 0.3f}, {1, 1, 0.3f, 1}, {1, 1, 1, 0.3f}};
  SurfaceBase *const target = GetFramePlane(to, 0), *const a = GetFramePlane(second, 0),
                     *const b = GetFramePlane(first, 0);
  if (!HasEqualSizes(first, second) || target == nullptr || a == nullptr || b == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, 7);
  for (u32 bit = 0; bit < std::size(kWeights); ++bit) {
    if ((layout >> bit & 1) != 0) {
      return BlendByWeights(device, target, a, b, toRect, secondFrom, firstFrom, kWeights[bit]);
    }
  }
  return kResultFailed;
}

Result AnaglyphShaderPass::Render(VideoDevice* device, VideoResource* to, VideoResource* left,
                                  VideoResource* right, const FloatRect& toRect,
                                  const FloatRect& leftRect, const FloatRect& rightRect) {
  SurfaceBase *const target = GetFramePlane(to, 0), *const a = GetFramePlane(left, 0),
                     *const b = GetFramePlane(right, 0);
  if (!HasEqualSizes(left, right) || target == nullptr || a == nullptr || b == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, 4);
  return MakeAnaglyph(device, target, a, b, toRect, {leftRect.left, leftRect.top},
                      {rightRect.left, rightRect.top}, HasRedFirst(to->format));
}

}  // namespace roz
