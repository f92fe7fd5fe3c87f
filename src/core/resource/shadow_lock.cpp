#include "core/device/ordered_copy.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr ResourceCreateDesc kShadowDesc = {.heapType = kHeapPreferSecondAgp,
                                            .flags = kCreateHeapGiven | kCreateHeapFixed};

}  // namespace

Result VideoResource::LockThroughShadow(VideoDevice* device, u32 flags, void** address,
                                        u32* pitch) {
  if (protectedContent) return kResultFailed;  // only the GPU may read it
  if (address == nullptr) ROZ_LOG(kLogResource);
  if (shadow_ == nullptr && CreateShadow(device) != kResultOk) return kResultFailed;

  if (shadowLockCount_ == 0) {
    if (!isShadowCurrent_) {
      const Result result = CopyInOrder(device, shadow_, this);
      if (result != kResultOk) return result;
      isShadowCurrent_ = true;
    }
    const Result result = shadow_->Lock(device, flags);
    if (result != kResultOk) {
      ROZ_LOG(kLogResource);
      return result;
    }
  }
  NoteShadowLock(flags);
  ++shadowLockCount_;

  const SurfaceBase& plane = *GetFramePlane(shadow_, 0);
  if (address != nullptr) *address = plane.cpuAddress;
  if (pitch != nullptr) *pitch = plane.pitch * plane.bytesPerElement;
  return kResultOk;
}

Result VideoResource::UnlockThroughShadow(VideoDevice* device) {
  if (shadowLockCount_ == 0 || --shadowLockCount_ != 0) return kResultFailed;
  const Result result = shadow_->Unlock(device);
  if (result != kResultOk) {
    ROZ_LOG(kLogResource);
    return result;
  }

  const auto* record = static_cast<const ShadowLockRecord*>(blobs.Get(kBlobShadowLock));
  if ((record->flags & kLockReadOnly) != 0) return kResultOk;
  isShadowCurrent_ = false;
  return CopyInOrder(device, this, shadow_);
}

void VideoResource::ReleaseShadow(VideoDevice* device) {
  if (shadow_ == nullptr) return;
  if (shadowLockCount_ != 0) {
    shadowLockCount_ = 1;
    UnlockThroughShadow(device);
  }
  device->DestroyResource(shadow_);
  shadow_ = nullptr;
  isShadowCurrent_ = false;
}

Result VideoResource::CreateShadow(VideoDevice* device) {
  const ResourceFormat shadowFormat = IsNv12Family() ? ResourceFormat::NV12 : format;
  if (device->CreateResource(&shadow_, width, height, shadowFormat, kShadowDesc) != kResultOk ||
      shadow_ == nullptr) {
    ROZ_LOG(kLogResource);
    return kResultFailed;
  }
  if (GetFramePlane(shadow_, 0) == nullptr) {
    ROZ_LOG(kLogResource);
    device->DestroyResource(shadow_);
    shadow_ = nullptr;
    return kResultFailed;
  }
  SetupPlanes(device);  // the host may have moved this one to make room
  return kResultOk;
}

Result VideoResource::CopyInOrder(VideoDevice* device, VideoResource* to, VideoResource* from) {
  if (device->GetWriter(kEngineMain) == nullptr || device->surfaceBlitter == nullptr) {
    ROZ_LOG(kLogResource);
    return kResultFailed;
  }
  const OrderedCopy order(device, to, from);
  const Result result = device->surfaceBlitter->BltWithFormats(device, to, from);
  if (result != kResultOk) ROZ_LOG(kLogResource);
  return result;
}

// The open locks count as read-only while all of them are.
void VideoResource::NoteShadowLock(u32 flags) {
  ShadowLockRecord record;
  const void* const stored = blobs.Get(kBlobShadowLock);
  if (stored != nullptr) record = *static_cast<const ShadowLockRecord*>(stored);
  if (shadowLockCount_ == 0) {
    record.flags = flags;
  } else if ((flags & kLockReadOnly) == 0) {
    record.flags &= ~u32(kLockReadOnly);
  }
  blobs.Store(kBlobShadowLock, &record);
}

}  // namespace roz
