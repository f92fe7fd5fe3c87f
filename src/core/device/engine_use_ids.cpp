#include "core/device/engine_use_ids.h"

#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"

namespace roz {

bool EngineUseIds::IsKindSupported(EngineKind kind) const {
  return device_->shell->platform->allowsEngineIds && (kind == kEngineDecoder || IsKexKind(kind));
}

u32 EngineUseIds::FindFree(EngineKind kind) {
  const ScopedLock lock(mutex_);
  const u32* ids = GetIds(kind);
  if (ids == nullptr) return lastId_;
  do {
    if (++lastId_ == 0) lastId_ = 1;
  } while (std::find(ids, ids + kIdCount, lastId_) != ids + kIdCount);
  return lastId_;
}

void EngineUseIds::SetState(u32 id, bool inUse, EngineKind kind) {
  const ScopedLock lock(mutex_);
  u32* ids = GetIds(kind);
  if (ids == nullptr) return;
  u32* place = std::find(ids, ids + kIdCount, inUse ? 0 : id);
  if (place != ids + kIdCount) *place = inUse ? id : 0;
}

u32* EngineUseIds::GetIds(EngineKind kind) {
  if (kind == kEngineDecoder) return decoderIds_;
  return IsKexKind(kind) ? encoderIds_ : nullptr;
}

}  // namespace roz
