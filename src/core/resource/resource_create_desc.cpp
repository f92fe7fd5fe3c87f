#include "core/resource/resource_create_desc.h"

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "gpu/family/gpu.h"

namespace roz {
namespace {

constexpr MemoryCategory kHeapClasses[] = {
    MemoryCategory::Other,          MemoryCategory::Agp, MemoryCategory::Local,
    MemoryCategory::LocalInvisible, MemoryCategory::Agp, MemoryCategory::Local,
    MemoryCategory::LocalInvisible, MemoryCategory::Agp, MemoryCategory::Agp};

u32 GetDefaultHeapType(const VideoDevice& device) {
  const u32 setting = device.GetSettingValue(kSetting_DefaultMemoryHeapType);
  if (setting != kSettingUnset) return setting;
  return device.shell->gpu->hasLocalMemory ? kHeapPreferLocal : kHeapPreferAgp;
}

}  // namespace

void AllocationAttributes::Update(VideoDevice* device, const ResourceCreateDesc& desc) {
  heapFixed = (desc.flags & kCreateHeapFixed) != 0;
  const bool isGiven = heapFixed || (desc.flags & kCreateHeapGiven) != 0;
  heapType = isGiven ? desc.heapType : GetDefaultHeapType(*device);
  if (heapFixed && heapType != kHeapOnlyLocal && heapType != kHeapOnlySecondAgp &&
      heapType != kHeapPreferSecondAgp)
    ROZ_LOG(kLogResource);
  heapClass = heapType < std::size(kHeapClasses) ? kHeapClasses[heapType] : MemoryCategory::Other;

  cached = (desc.flags & kCreateCached) != 0;
  accessedPhysically = (desc.flags & kCreateAccessedPhysically) != 0;
  protectedContent = (desc.flags & kCreateProtected) != 0;
}

void AllocationAttributes::SetRowElements(u32 width, ResourceFormat format) {
  switch (format) {  // the host counts elements of four bytes
    case ResourceFormat::X8:
      rowElements = u32((u64(width) + 3) / 4);
      break;
    case ResourceFormat::XX88:
      rowElements = u32((u64(width) + 1) / 2);
      break;
    default:
      rowElements = width;
  }
}

void AllocationAttributes::Validate(const ResourceCreateDesc& desc, ResourceFormat format) const {
  const bool isTilingGiven = (desc.flags & kCreateTilingGiven) != 0;
  const bool isTwoPlaneTiling = (desc.flags & kCreateTwoPlaneTiling) != 0;
  const bool isBuffer = format == ResourceFormat::X8 || format == ResourceFormat::XX88 ||
                        format == ResourceFormat::X32B32G32R32F;
  if (isBuffer && (isTilingGiven || isTwoPlaneTiling)) ROZ_LOG(kLogResource);
  if (isTilingGiven && isTwoPlaneTiling) ROZ_LOG(kLogResource);

  const bool isTwoPlane =
      format == ResourceFormat::NV12Tiled || format == ResourceFormat::NV12Stacked;
  if (isTwoPlane && rowElements % 4 != 0) ROZ_LOG(kLogResource);
}

}  // namespace roz
