#include "gpu/decode_aux_buffers.h"

#include <cstring>
#include <new>
#include <span>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

// Planes in the order of the copy, none for formats that are not read back.
std::span<const u8> GetPlaneOrder(ResourceFormat format) {
  static constexpr u8 kNv12[] = {0, 1}, kYv12[] = {0, 2, 1}, kYuy2[] = {0};
  if (format == ResourceFormat::NV12) return kNv12;
  if (format == ResourceFormat::YV12) return kYv12;
  return format == ResourceFormat::YUY2 ? std::span<const u8>(kYuy2) : std::span<const u8>();
}

}  // namespace

DecodeAuxBuffers::DecodeAuxBuffers(u32 count, u32 width, u32 height, ResourceFormat format,
                                   u32 heapType, bool allowFewer)
    : wantedCount_(count),
      heapType_(heapType),
      format_(format),
      allowFewer_(allowFewer),
      width_(width),
      height_(height) {}

DecodeAuxBuffers::~DecodeAuxBuffers() {
  if (!surfaces_.empty() || !readbacks.empty()) ROZ_LOG(kLogDecode);
}

Result DecodeAuxBuffers::Create(VideoDevice* device) {
  if (device == nullptr) return kResultFailed;
  if (!surfaces_.empty()) {
    pending_.assign(surfaces_.size(), 0);
    return kResultOk;
  }
  constexpr u32 kAccessedPhysically = 0x2000;
  ResourceCreateDesc desc = {.heapType = heapType_, .flags = 0x21};
  if (device->shell->familyCaps->traits.accessesBuffersPhysically)
    desc.flags |= kAccessedPhysically;

  for (u32 i = 0; i < wantedCount_; ++i) {
    VideoResource* surface = nullptr;
    const Result result = device->CreateResource(&surface, width_, height_, format_, desc);
    if (result == kResultOk) {
      surfaces_.push_back(surface);
      continue;
    }
    if (allowFewer_ && !surfaces_.empty()) break;
    Release(device);
    return allowFewer_ ? Result(kResultOutOfMemory) : result;
  }
  if (surfaces_.empty()) return kResultOutOfMemory;
  pending_.assign(surfaces_.size(), 0);
  const SurfacePlanes* const frame = surfaces_[0]->GetPlaneSet(kFrame);
  const SurfaceBase* const plane = frame != nullptr ? frame->GetPlane(0) : nullptr;
  pitch_ = plane != nullptr ? plane->pitch * plane->bytesPerElement : 0;
  return kResultOk;
}

Result DecodeAuxBuffers::Resize(VideoDevice* device, u32 width, u32 height) {
  for (u32 i = 0; i < pending_.size(); ++i) {
    const Result result = pending_[i] != 0 ? Enqueue(device, i) : Result(kResultOk);
    if (result != kResultOk) return result;
  }
  if (device == nullptr) return kResultFailed;
  Release(device);
  width_ = width;
  height_ = height;
  return Create(device);
}

void DecodeAuxBuffers::Release(VideoDevice* device) {
  for (VideoResource* surface : surfaces_) device->DestroyResource(surface);
  surfaces_.clear();
  pending_.clear();
}

void DecodeAuxBuffers::MarkPending(u32 index, u32 value) {
  if (index < pending_.size()) pending_[index] = value;
}

VideoResource* DecodeAuxBuffers::GetSurface(u32 index) const {
  return index < surfaces_.size() ? surfaces_[index] : nullptr;
}

Result DecodeAuxBuffers::Enqueue(VideoDevice* device, u32 index) {
  if (index >= pending_.size() || pending_[index] == 0) return kResultFailed;
  VideoResource* const surface = surfaces_[index];
  if (surface->locked) {  // somebody reads it already
    pending_[index] = 0;
    return kResultOk;
  }
  const std::span<const u8> order = GetPlaneOrder(surface->format);
  const Result locked = surface->Lock(device, kLockNoFlush);
  if (locked != kResultOk) return locked;

  const SurfacePlanes& frame = *surface->GetPlaneSet(kFrame);
  Readback readback = {.index = index, .value = pending_[index], .pitch = pitch_};
  for (const u8 plane : order) readback.bytes += frame.GetPlane(plane)->GetSize();
  readback.pixels.reset(new (std::nothrow) u8[readback.bytes]);
  Result result = order.empty() ? kResultFailed : kResultOk;
  if (readback.pixels == nullptr) result = kResultOutOfMemory;
  if (result == kResultOk) {
    u8* to = readback.pixels.get();
    for (const u8 plane : order) {
      const SurfaceBase& from = *frame.GetPlane(plane);
      std::memcpy(to, from.cpuAddress, from.GetSize());
      to += from.GetSize();
    }
    readbacks.push_back(std::move(readback));
    pending_[index] = 0;
  }
  surface->Unlock(device);
  return result;
}

}  // namespace roz
