#include "vp/enhance/motion/image_pyramid.h"

#include "core/make.h"
#include "core/resource/video_resource.h"
#include "platform/rounding.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {

Result ImagePyramid::Create(VideoDevice* device, const VideoResource& like, u32 levels) {
  Release();
  u32 width = like.width, height = like.height;
  for (u32 level = 1; level < levels; ++level) {
    width = RoundUp(DivideUp(width, 2), 4);
    height = DivideUp(height, 2);
    copies_.push_back(Make<WorkSurface>());
    const Result result = copies_.back() != nullptr
                              ? copies_.back()->EnsureFor(device, like, width, height, like.format,
                                                          {.heapType = kHeapPreferLocal})
                              : kResultOutOfMemory;
    if (result == kResultOk) continue;
    Release();
    return result;
  }
  return kResultOk;
}

Result ImagePyramid::Build(VideoDevice* device, VideoResource* picture) {
  picture_ = picture;
  for (u32 level = 0; level < copies_.size(); ++level) {
    const Result result =
        RunPictureKernel(device, kPyramidScale, {GetLevel(level), GetLevel(level + 1)});
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

VideoResource* ImagePyramid::GetLevel(u32 level) const {
  if (level == 0) return picture_;
  return level <= copies_.size() ? copies_[level - 1]->Get() : nullptr;
}

}  // namespace roz
