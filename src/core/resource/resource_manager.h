#pragma once

#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

enum class MemoryCategory : u32;

// The bytes of a resource count in the total, in one counter for what it is for, and in one for
// where it lies.
enum UsageCounter : u32 {
  kUsageTotal = 0,
  kUsageDecoder,
  kUsageExternal,
  kUsageInternal,
  kUsageSystem,
  kUsageAgp,
  kUsageLocal,
  kUsageNonLocal,
  kUsagePciGart,
  kUsageLocalInvisible,
  kUsageOther,
  kUsageCounterCount
};

struct UsageDelta {
  i64 bytes[kUsageCounterCount] = {};

  void Set(MemoryCategory category, i64 value);
};

// Lets the host create and destroy resources, and counts the memory of all resources of a device.
// Everybody else goes through VideoDevice.
class ResourceManager : public RootObject {
 public:
  ~ResourceManager() override;

  virtual Result CreateResource(VideoDevice* device, VideoResource** out, u32 width, u32 height,
                                ResourceFormat format, const ResourceCreateDesc& desc,
                                const BufferPlacement* placement) = 0;
  virtual void DestroyResource(VideoDevice* device, VideoResource* resource) = 0;

  i64 usage[kUsageCounterCount] = {};  // bytes
  void ApplyDelta(const UsageDelta& delta);

 private:
  OsMutex mutex_;  // for `usage`: decoders create resources on a thread of their own
};

}  // namespace roz
