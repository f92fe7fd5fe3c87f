/*
 * Gives the firmware's buffers the form of byte surfaces 256 columns wide, so that a size in bytes
 * becomes a number of rows.
 */
#include "encode/xep/legacy/legacy_hevc_packets.h"

#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "platform/rounding.h"

namespace roz {

Result CreateLegacyHevcBuffer(VideoDevice* device, u64 bytes, u32 heapType, u32 accessKind,
                              VideoResource** buffer) {
  constexpr u32 kWidth = 256, kMaxRows = 0xFFFFFF;
  const u64 rows = DivideUp(bytes, kWidth);
  // 257 bytes round up to 2 rows. Too many rows must be refused here, before the count is narrowed
  // to 32 bits.
  if (rows == 0 || rows > kMaxRows) return kResultInvalid;
  const ResourceCreateDesc desc = {.heapType = heapType,
                                   .flags = kCreateHeapGiven | kCreateAccessedPhysically,
                                   .value = kWidth,
                                   .accessKind = accessKind};
  return device->CreateResource(buffer, kWidth, u32(rows), ResourceFormat::X8, desc);
}

}  // namespace roz
