#include "vp/compose/frame_layout.h"

#include "core/resource/video_resource.h"
#include "vp/compose/blt_request.h"

namespace roz {

PictureLayout DescribePicture(const VideoResource& surface) {
  return {surface.width, surface.height, surface.chromaSiting, surface.format};
}

void FrameLayout::SetLayers(const PcomBltRequestList& requests) {
  constexpr u32 kPlannedFlags = kPcomHasAlpha | kPcomHasLumaKey | kPcomHasFillColor;
  layers.clear();
  for (u32 i = 0; i < requests.GetCount(); ++i) {
    const PcomBltRequest& request = *requests.GetRequest(i);
    const PcomStreamEntry& entry = request.entry;
    layers.push_back({.source = entry.source,
                      .destination = entry.destination,
                      .kind = entry.kind,
                      .flags = entry.flags & kPlannedFlags,
                      .alpha = entry.alpha,
                      .fillAlpha = entry.fillColor >> 24,
                      .rotation = request.rotation,
                      .isOpaque = request.isOpaque,
                      .hasSurface = request.surface != nullptr});
    if (request.surface != nullptr) layers.back().surface = DescribePicture(*request.surface);
  }
}

}  // namespace roz
