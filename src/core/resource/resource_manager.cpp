#include "core/resource/resource_manager.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"

namespace roz {

void UsageDelta::Set(MemoryCategory category, i64 value) {
  const bool isKnown =
      category >= MemoryCategory::System && category <= MemoryCategory::LocalInvisible;
  bytes[isKnown ? kUsageSystem + u32(category) - u32(MemoryCategory::System) : kUsageOther] = value;
}

ResourceManager::~ResourceManager() {
  for (const i64 bytes : usage) {
    if (bytes != 0) ROZ_LOG(kLogResource);
  }
}

void ResourceManager::ApplyDelta(const UsageDelta& delta) {
  const ScopedLock lock(mutex_);
  for (u32 i = 0; i < kUsageCounterCount; ++i) {
    usage[i] += delta.bytes[i];
    if (usage[i] < 0) ROZ_LOG(kLogResource);
  }
}

}  // namespace roz
