#include "decode/submission/decode_target_lock.h"

#include "core/device/decode_buffer_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "decode/submission/decode_target_readback.h"
#include "decode/submission/readback_record.h"
#include "decode/submission/readback_set.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

// The decoder must have finished the picture before it is copied.
Result MakeCopy(VideoDevice* device, VideoResource* target) {
  if (target->Lock(device, kLockNoFlush) == kResultOk) target->Unlock(device);
  return CopyToReadback(device, target);
}

Result LockCopy(VideoDevice* device, VideoResource* copy, u32 flags, void** data, u32* pitch) {
  constexpr u32 kOfTheTarget = kLockDiscard | kLockReadOnly | kLockWriteOnly;
  const Result result = copy->Lock(device, flags & ~kOfTheTarget);
  if (result != kResultOk) return result;
  const SurfaceBase* const plane = GetPicturePlane(copy);
  if (plane == nullptr || plane->cpuAddress == nullptr) {
    ROZ_LOG(kLogDecode);
    copy->Unlock(device);
    return kResultFailed;
  }
  *data = plane->cpuAddress;
  if (pitch != nullptr) *pitch = plane->pitch * plane->bytesPerElement;
  return kResultOk;
}

Result LockShared(VideoDevice* device, VideoResource* target, u32 flags, void** data, u32* pitch) {
  const std::shared_ptr<ReadbackSet> set = ReadbackSet::Find(GetReadbackRecord(target)->setId);
  if (set == nullptr) return kResultFailed;
  const ScopedLock lock(set->mutex);
  if (set->IsClosed() || set->IsRead(target)) return kResultFailed;
  if (GetReadbackRecord(target)->copied == 0) {
    const Result result = MakeCopy(device, target);
    if (result != kResultOk) return result;
  }

  const u32 index = GetReadbackRecord(target)->index;
  if (set->Owns(target, index)) {
    const Result result = LockCopy(device, set->GetSurface(index), flags, data, pitch);
    if (result == kResultOk) set->BeginRead(target);
    return result;
  }
  const DecodeAuxBuffers::Readback* const saved = set->FindSaved(target);
  if (saved == nullptr) return kResultFailed;
  *data = saved->pixels.get();
  if (pitch != nullptr) *pitch = saved->pitch;
  set->BeginRead(target);
  return kResultOk;
}

Result LockOwn(VideoDevice* device, VideoResource* target, u32 flags, void** data, u32* pitch) {
  if (GetReadbackRecord(target)->copied == 0) {
    const Result result = MakeCopy(device, target);
    if (result != kResultOk) return result;
  }
  return LockCopy(device, GetReadbackRecord(target)->surface, flags, data, pitch);
}

Result UnlockShared(VideoDevice* device, VideoResource* target, ReadbackSlotRecord record) {
  const std::shared_ptr<ReadbackSet> set = ReadbackSet::Find(record.setId);
  if (set == nullptr) return kResultFailed;
  const ScopedLock lock(set->mutex);
  if (!set->IsRead(target)) return kResultFailed;
  const bool isSaved = !set->Owns(target, record.index);
  const Result result = isSaved ? Result(kResultOk) : set->GetSurface(record.index)->Unlock(device);
  record.copied = 0;
  StoreReadbackRecord(target, record);
  set->EndRead(device, target);
  return result;
}

Result UnlockOwn(VideoDevice* device, VideoResource* target, ReadbackSlotRecord record) {
  if (record.surface == nullptr || !record.surface->locked) return kResultFailed;
  const Result result = record.surface->Unlock(device);
  if (device->decodeBufferOptions->adtMode == kReadbackUntilUnlock) {
    device->DestroyResource(record.surface);
    record.surface = nullptr;
  }
  record.copied = 0;
  StoreReadbackRecord(target, record);
  return result;
}

}  // namespace

Result LockDecodeTargetResource(VideoDevice* device, VideoResource* resource, u32 flags,
                                void** data, u32* pitch) {
  const ReadbackSlotRecord* const record = GetReadbackRecord(resource);
  if (record == nullptr || data == nullptr) return kResultFailed;
  return record->setId != 0 ? LockShared(device, resource, flags, data, pitch)
                            : LockOwn(device, resource, flags, data, pitch);
}

Result UnlockDecodeTargetResource(VideoDevice* device, VideoResource* resource) {
  const ReadbackSlotRecord* const record = GetReadbackRecord(resource);
  if (record == nullptr) return kResultFailed;
  return record->setId != 0 ? UnlockShared(device, resource, *record)
                            : UnlockOwn(device, resource, *record);
}

}  // namespace roz
