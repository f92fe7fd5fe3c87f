#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// Codes of compute requests that the front ends answer themselves.
inline constexpr u32 kComputeDevicesByType = 0x20000;

// Blocks of the questions for compute devices: by type, and for the video device at hand.
struct ComputeDevicesByType {
  i32 error;  // out, as the next two pointers tell
  u32 platform, type, typeHigh, entryCount, ownerWord;
  KnvDevice** device;
  u32* deviceCount;
};
struct ComputeDevicesOfHost {
  i32 error;
  u32 platform, ownerWord, entryCount;
  KnvDevice** device;
  u32* deviceCount;
};
static_assert(sizeof(ComputeDevicesByType) == 32 && sizeof(ComputeDevicesOfHost) == 24);

void AnswerComputeDevices(VideoDevice* device, ComputeDevicesByType& request);
void AnswerComputeDevices(VideoDevice* device, ComputeDevicesOfHost& request);

}  // namespace roz
