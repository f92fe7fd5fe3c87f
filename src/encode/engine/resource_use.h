#pragma once

#include <optional>
#include <span>

#include "core/device/resource_access.h"
#include "core/resource/video_resource.h"

namespace roz {

// Whether an engine that works on pictures of this size finds a whole one there. Only the last
// macroblocks may be cut: 1080 rows are usual where 1088 are coded.
bool HoldsPicture(const VideoResource& picture, u32 width, u32 height);

// Stands around work that an engine does on resources. Whoever still uses them is waited for
// before it, and whoever comes next waits for it; the host hears of both ends.
class ResourceUse {
 public:
  // The entries must stay until the end.
  ResourceUse(VideoDevice* device, DeviceContext& context,
              std::span<const ResourceAccessEntry> entries);
  ~ResourceUse();  // once the work is handed over
  ResourceUse(const ResourceUse&) = delete;

 private:
  VideoDevice* const device_;
  DeviceContext& context_;
  const std::span<const ResourceAccessEntry> entries_;
  bool hasAccess_ = false;  // the host granted it, and must hear of the end
};

// Stands around what the main engine draws into a picture of an encoder's own: the copy of an
// application's, or a fill. The encoder's engine then waits for it like for any other user.
class EncoderCopy {
 public:
  EncoderCopy(VideoDevice* device, VideoResource* to, VideoResource* fromOrNull = nullptr);
  ~EncoderCopy();  // hands the work over

  // A picture of this size, or what the application's has of it, as a frame or one of its fields.
  // Its edges go on to the end of the encoder's own. RGB becomes the YUV that decoders expect of a
  // picture of the copied size.
  Result Copy(u32 width, u32 height, PlaneSetKind kind = kFrame) const;

 private:
  Result CopyField(const SurfacePlanes* field, const FloatRect& picture) const;
  Result ExtendEdges(SurfaceBase* plane, const FloatRect& filled) const;

  VideoDevice* const device_;
  CommandWriter& writer_;
  const ResourceAccessEntry resources_[2];
  const bool isProtected_;
  std::optional<ResourceUse> use_;
};

void FillWithBlack(VideoDevice* device, VideoResource* ownPicture);

}  // namespace roz
