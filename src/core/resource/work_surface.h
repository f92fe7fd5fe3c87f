#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// A surface that a filter keeps for itself. It goes back with its owner, who must not outlive the
// device.
class WorkSurface {
 public:
  WorkSurface() = default;
  ~WorkSurface() { Release(); }
  WorkSurface(const WorkSurface&) = delete;
  WorkSurface& operator=(const WorkSurface&) = delete;

  // Makes it, or makes it anew when it should look different.
  Result Ensure(VideoDevice* device, u32 width, u32 height, ResourceFormat format,
                const ResourceCreateDesc& desc = {});
  // The same, with zeros in it whenever it was made.
  Result EnsureCleared(VideoDevice* device, u32 width, u32 height, ResourceFormat format,
                       const ResourceCreateDesc& desc = {});

  // Ensure for a copy of a picture, or for something else in which it can be seen: as large as
  // the picture and in its format, unless others are given, and protected when the picture is.
  Result EnsureFor(VideoDevice* device, const VideoResource& picture,
                   const ResourceCreateDesc& desc = {});
  Result EnsureFor(VideoDevice* device, const VideoResource& picture, u32 width, u32 height,
                   ResourceFormat format, const ResourceCreateDesc& desc = {});
  // The same for video that is drawn only to a place in it. The rest is black, also when the place
  // changes: what lies beside a picture is mixed into its edges.
  Result EnsureBlackFor(VideoDevice*, const VideoResource& picture, u32 width, u32 height,
                        ResourceFormat format, const FloatRect& place);
  void Release();

  VideoResource* Get() const { return resource_; }  // or null
  SurfaceBase* GetPlane(u32 index = 0) const;       // of the frame, or null

 private:
  bool IsLike(u32 width, u32 height, ResourceFormat format, const ResourceCreateDesc& desc) const;

  VideoDevice* device_ = nullptr;
  VideoResource* resource_ = nullptr;
  u32 width_ = 0, height_ = 0;
  ResourceFormat format_ = ResourceFormat::Invalid;
  u32 flags_ = 0;
  FloatRect place_;  // outside it is black; empty: unknown
};

}  // namespace roz
