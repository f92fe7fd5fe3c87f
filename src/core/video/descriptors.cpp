#include "core/video/descriptors.h"

#include "core/resource/video_resource.h"

namespace roz {

PlaneResourceDescBase DescribeResource(const VideoResource& resource, ResourceFormat targetFormat,
                                       u32 creationWord) {
  PlaneResourceDescBase desc;
  desc.width = resource.width;
  desc.height = resource.height;
  desc.format = resource.IsNv12Family() ? ResourceFormat::NV12 : resource.format;
  desc.targetFormat = targetFormat;
  desc.creationWord = creationWord;
  return desc;
}

}  // namespace roz
