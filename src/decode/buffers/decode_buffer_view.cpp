#include "decode/buffers/decode_buffer_view.h"

#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

ResourceFormat DecodeBufferView::GetFormat() const {
  return resource != nullptr ? resource->format : ResourceFormat::Invalid;
}

const u8* DecodeBufferView::GetData() const {
  const SurfacePlanes* const planes = resource != nullptr ? resource->GetPlaneSet(kFrame) : nullptr;
  const SurfaceBase* const plane = planes != nullptr ? planes->GetPlane(0) : nullptr;
  return plane != nullptr ? plane->cpuAddress : nullptr;
}

void DecodeBufferView::Release(VideoDevice* device) {
  if (resource != nullptr) resource->Unlock(device);
  *this = {};
}

}  // namespace roz
