#include "core/resource/work_surface.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/color_conversion.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

ResourceCreateDesc ProtectLike(const VideoResource& picture, ResourceCreateDesc desc) {
  // The host knows where protected memory is.
  if (picture.protectedContent) desc.flags = (desc.flags & ~kCreateHeapGiven) | kCreateProtected;
  return desc;
}

}  // namespace

Result WorkSurface::Ensure(VideoDevice* device, u32 width, u32 height, ResourceFormat format,
                           const ResourceCreateDesc& desc) {
  if (IsLike(width, height, format, desc)) return kResultOk;
  Release();
  VideoResource* resource = nullptr;
  const Result result = device->CreateResource(&resource, width, height, format, desc);
  if (result != kResultOk) return result;
  device_ = device;
  resource_ = resource;
  width_ = width;
  height_ = height;
  format_ = format;
  flags_ = desc.flags;
  place_ = {};
  return kResultOk;
}

Result WorkSurface::EnsureCleared(VideoDevice* device, u32 width, u32 height, ResourceFormat format,
                                  const ResourceCreateDesc& desc) {
  if (IsLike(width, height, format, desc)) return kResultOk;
  Result result = Ensure(device, width, height, format, desc);
  if (result == kResultOk) result = device->surfaceBlitter->ColorFill(device, resource_, 0);
  if (result != kResultOk) Release();
  return result;
}

Result WorkSurface::EnsureFor(VideoDevice* device, const VideoResource& picture,
                              const ResourceCreateDesc& desc) {
  return EnsureFor(device, picture, picture.width, picture.height, picture.format, desc);
}

Result WorkSurface::EnsureFor(VideoDevice* device, const VideoResource& picture, u32 width,
                              u32 height, ResourceFormat format, const ResourceCreateDesc& desc) {
  return Ensure(device, width, height, format, ProtectLike(picture, desc));
}

Result WorkSurface::EnsureBlackFor(VideoDevice* device, const VideoResource& picture, u32 width,
                                   u32 height, ResourceFormat format, const FloatRect& place) {
  const Result result = EnsureFor(device, picture, width, height, format);
  if (result != kResultOk || place == place_) return result;
  place_ = place;
  if (place != FloatRect::FromSize(width, height) && IsVideoFormat(*resource_)) {
    device->surfaceBlitter->ColorFill(device, resource_, kBlackVideo);
  }
  return kResultOk;
}

void WorkSurface::Release() {
  if (resource_ != nullptr) device_->DestroyResource(resource_);
  resource_ = nullptr;
}

bool WorkSurface::IsLike(u32 width, u32 height, ResourceFormat format,
                         const ResourceCreateDesc& desc) const {
  return resource_ != nullptr && width_ == width && height_ == height && format_ == format &&
         flags_ == desc.flags;
}

SurfaceBase* WorkSurface::GetPlane(u32 index) const {
  SurfacePlanes* const frame = resource_ != nullptr ? resource_->GetPlaneSet(kFrame) : nullptr;
  return frame != nullptr ? frame->GetPlane(index) : nullptr;
}

}  // namespace roz
