#include "vp/steps/stereo_kernels.h"

#include <algorithm>

#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

constexpr u32 kComposeViews = 59, kAnaglyph = 60;

// The output's first plane, if the three pictures fit together.
const SurfaceBase* GetOutput(VideoResource* to, const VideoResource* first,
                             const VideoResource* second) {
  if (to == nullptr || first == nullptr || second == nullptr || first->width != second->width ||
      first->height != second->height) {
    return nullptr;
  }
  SurfacePlanes* const frame = to->GetPlaneSet(kFrame);
  return frame != nullptr ? frame->GetPlane(0) : nullptr;
}

}  // namespace

Result ComposeViewsOclPass::Compose(VideoDevice* device, VideoResource* to, VideoResource* first,
                                    VideoResource* second, const FloatRect& toRect,
                                    FloatPoint firstFrom, FloatPoint secondFrom, u32 layout) {
  const SurfaceBase* const output = GetOutput(to, first, second);
  if (output == nullptr || !HasExtent(toRect)) return kResultFailed;
  u32 rule[4];  // which pixels come from the first view, by the parities of column and row
  switch (layout) {
    case 1:  // checkerboard
      std::ranges::copy(std::initializer_list<u32>{1, 0, 1, 0}, rule);
      break;
    case 2:  // rows
      std::ranges::copy(std::initializer_list<u32>{2, 2, 2, 0}, rule);
      break;
    case 4:  // columns
      std::ranges::copy(std::initializer_list<u32>{2, 0, 2, 2}, rule);
      break;
    default:
      return kResultFailed;
  }
  const TruncatedRect place(toRect);
  const TruncatedSize size(toRect);
  KernelLauncher launch(device, kComposeViews);
  for (VideoResource* const picture : {first, second, to}) launch.Image(picture, 0, kFourIntegers);
  AddValues(launch, rule[0], rule[1], rule[2], rule[3], TruncateTo<i32>(firstFrom.x),
            TruncateTo<i32>(firstFrom.y), TruncateTo<i32>(secondFrom.x),
            TruncateTo<i32>(secondFrom.y), place.left, place.top);
  const bool isLaunched = RunOver(launch, std::min(size.width, i32(output->width)),
                                  std::min(size.height, i32(output->height)));
  return isLaunched ? kResultOk : kResultFailed;
}

Result AnaglyphOclPass::Render(VideoDevice* device, VideoResource* to, VideoResource* left,
                               VideoResource* right, const FloatRect& toRect,
                               const FloatRect& leftRect, const FloatRect& rightRect) {
  const SurfaceBase* const output = GetOutput(to, left, right);
  if (output == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, 4);
  const TruncatedRect place(toRect), first(leftRect), second(rightRect);
  const TruncatedSize size(toRect);
  // An empty rectangle means the whole output.
  const auto limit = [](i32 length, u32 whole) {
    return length > 0 ? std::min(length, i32(whole)) : i32(whole);
  };
  const KnvImageFormat pixels = {GetChannelOrder(to->format), kKnvUint8};
  KernelLauncher launch(device, kAnaglyph);
  for (VideoResource* const picture : {left, right, to}) launch.Image(picture, 0, pixels);
  AddValues(launch, first.left, first.top, second.left, second.top, place.left, place.top);
  const bool isLaunched =
      RunOver(launch, limit(size.width, output->width), limit(size.height, output->height));
  return isLaunched ? kResultOk : kResultFailed;
}

}  // namespace roz
