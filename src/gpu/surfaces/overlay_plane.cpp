#include "gpu/surfaces/overlay_plane.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"

namespace roz {
namespace {

struct OverlayFormatInfo {
  ResourceFormat format = ResourceFormat::Invalid;  // Invalid: no overlay has it
  u32 flags = 0x43, black = 0;
};

OverlayFormatInfo GetFormatInfo(const OverlayRequest& request) {
  switch (request.format) {
    case ResourceFormat::XRGB8888:
    case ResourceFormat::ARGB8888:
    case ResourceFormat::NV12:
    case ResourceFormat::YV12:
    case ResourceFormat::YUY2:
    case ResourceFormat::UYVY:
      return {ResourceFormat::XRGB8888, 0x147, 0};
    case ResourceFormat::RGB565:
    case ResourceFormat::ARGB1555:
      return {request.format, 0x43, 0};
    case ResourceFormat::AYUV8888:
      return {request.format, 0x143, request.isDeep ? 0x00080200u : 0x00008080u};
    default:
      return {};
  }
}

}  // namespace

OverlayPlane::~OverlayPlane() {
  for (const VideoResource* surface : surfaces_[0]) {
    if (surface != nullptr) ROZ_LOG(kLogOverlay);
  }
}

Result OverlayPlane::Create(VideoDevice* device, const OverlayRequest& request) {
  if (request.bitsPerPixel < 8 || request.bitsPerPixel > 32) ROZ_LOG(kLogOverlay);
  if (mode_ != kOverlayModeNone && (mode_ != request.mode || format_ != request.format)) {
    return kResultFailed;
  }
  if (surfaceCount_ != 0) return kResultOk;
  if (device == nullptr || request.mode >= kOverlayModeNone) return kResultFailed;

  if (request.mode == kOverlayNoSurfaces) {
    surfaceCount_ = 1;
  } else {
    const Result result = CreateSurfaces(device, request);
    if (result != kResultOk) {
      ReleaseSurfaces(device);
      return result;
    }
  }
  format_ = request.format;
  mode_ = request.mode;
  return kResultOk;
}

Result OverlayPlane::CreateSurfaces(VideoDevice* device, const OverlayRequest& request) {
  const OverlayFormatInfo info = GetFormatInfo(request);
  if (info.format == ResourceFormat::Invalid) return kResultFailed;
  const ResourceCreateDesc desc = {.heapType = kHeapInvisible, .flags = info.flags};
  const u32 sets = request.mode == kOverlayPairs ? 2 : 1;

  for (u32 index = 0; index < kMaxSurfaces; ++index) {
    for (u32 set = 0; set < sets; ++set) {
      VideoResource*& surface = surfaces_[set][index];
      const Result result =
          device->CreateResource(&surface, request.width, request.height, info.format, desc);
      if (result != kResultOk) {
        surfaceCount_ = index >= request.minimumSurfaces && index != 0 ? index : 0;
        return surfaceCount_ != 0 ? kResultOk : result;
      }
      device->surfaceBlitter->ColorFill(device, surface, info.black);
    }
  }
  surfaceCount_ = kMaxSurfaces;
  return kResultOk;
}

void OverlayPlane::ReleaseSurfaces(VideoDevice* device) {
  for (auto& set : surfaces_) {
    for (VideoResource*& surface : set) {
      if (surface != nullptr) device->DestroyResource(surface);
      surface = nullptr;
    }
  }
}

void OverlayPlane::Destroy(VideoDevice* device) {
  ReleaseSurfaces(device);
  surfaceCount_ = 0;
  format_ = ResourceFormat::Invalid;
  mode_ = kOverlayModeNone;
}

VideoResource* OverlayPlane::GetSurface(u32 index, bool second) const {
  return index < kMaxSurfaces ? surfaces_[second ? 1 : 0][index] : nullptr;
}

}  // namespace roz
