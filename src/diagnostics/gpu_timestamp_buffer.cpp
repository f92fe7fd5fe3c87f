/*
 * Keeps the ring of GPU times in a locked resource that the GPU writes and the host reads
 * directly. WriteBegin and WriteEnd first put a mark in the slot and then queue the command that
 * replaces it, so a reader can tell a pending value from a finished one. Create must succeed
 * before the first write, and Release must come before destruction. Since slots are reused, a
 * reader checks with IsRetired that its use still owns the slot before it trusts the times.
 */
#include "diagnostics/gpu_timestamp_buffer.h"

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/os.h"

namespace roz {

namespace {

constexpr u64 kNotWritten = 0xFEEDBEEF'DEADD0D0;
constexpr u64 kLostAfterMs = 10'000;  // the host resets a GPU that hangs long before

}  // namespace

GpuTimestampBuffer::~GpuTimestampBuffer() {
  // The destructor has no device to destroy the resource with, so it can merely report that
  // Release was not called.
  if (resource_ != nullptr) ROZ_LOG(kLogTimestamps);
}

Result GpuTimestampBuffer::Create(VideoDevice* device) {
  if (resource_ != nullptr) return kResultOk;
  writeIndex = wrapCount = 0;

  // 8192 slots of 16 bytes are 131072 bytes, which is 32 rows of 4096.
  constexpr u32 kWidth = 4096, kHeight = 33;  // a row more than the slots need
  Result result = device->CreateResource(&resource_, kWidth, kHeight, ResourceFormat::X8,
                                         {.heapType = kHeapPreferAgp, .flags = 1, .accessKind = 3});
  if (result == kResultOk) result = resource_->Lock(device, 0);
  // Release also handles a resource that was created but could not be locked, so a failed Create
  // leaves nothing behind and can be tried again.
  if (result != kResultOk) {
    Release(device);
    return result;
  }
  slots = reinterpret_cast<volatile Slot*>(GetFramePlane(resource_, 0)->cpuAddress);
  return kResultOk;
}

void GpuTimestampBuffer::Release(VideoDevice* device) {
  if (resource_ == nullptr) return;
  device->DestroyResource(resource_);  // unlocks it
  resource_ = nullptr;
  slots = nullptr;
}

// Without room for the command nobody would ever write the value.
void GpuTimestampBuffer::WriteClock(VideoDevice* device, u32 index, volatile u64& value) {
  constexpr u32 kMaxPacketWords = 8;
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  const bool hasRoom = writer->MakeRoom(device, kMaxPacketWords);
  // The mark is stored before the command is queued, or it could overwrite the GPU's value.
  // Without room 0 is stored, which counts as written, so WaitForValue does not wait for it.
  value = hasRoom ? kNotWritten : 0;
  if (hasRoom) writer->WriteTimestamp(device, resource_, index);
}

void GpuTimestampBuffer::WriteBegin(VideoDevice* device) {
  // The index counts single values, two to a slot: slot 3 has its begin at 6 and its end at 7.
  WriteClock(device, 2 * writeIndex, slots[writeIndex].begin);
}

void GpuTimestampBuffer::WriteEnd(VideoDevice* device) {
  WriteClock(device, 2 * writeIndex + 1, slots[writeIndex].end);
  if (++writeIndex == capacity) {
    writeIndex = 0;
    ++wrapCount;
  }
}

// The end is queued after the begin, so looking at the end is enough for both.
bool GpuTimestampBuffer::IsWritten(u32 index) const { return slots[index].end != kNotWritten; }

void GpuTimestampBuffer::WaitForValue(u32 index) const {
  const u64 start = os::GetTickMs();
  while (!IsWritten(index)) {
    if (os::GetTickMs() - start > kLostAfterMs) {
      ROZ_LOG(kLogTimestamps);
      return;
    }
    os::Sleep(0);
  }
}

// With wrapCount 3 and writeIndex 100, the live uses are (3, 0) to (3, 99) and (2, 101) to (2,
// 8191). Slot 100 itself is next to be overwritten, so (2, 100) already counts as retired.
bool GpuTimestampBuffer::IsRetired(u32 wrap, u32 index) const {
  if (wrap == wrapCount) return index >= writeIndex;
  return wrap != wrapCount - 1 || index <= writeIndex;
}

bool GpuTimestampBuffer::IsFinished(u32 wrap, u32 index) const {
  return IsRetired(wrap, index) || IsWritten(index);
}

f64 GpuTicksToSeconds(VideoDevice* device, u64 ticks) {
  return f64(ticks) / f64(device->shell->platform->adapter.gpuTimestampFrequency);
}

}  // namespace roz
