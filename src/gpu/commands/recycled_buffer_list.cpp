#include "gpu/commands/recycled_buffer_list.h"

#include <algorithm>
#include <cstring>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/byte_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr u32 kReserveBytes = 1024;  // the most that a draw needs
constexpr u32 kClearedBytes = 256;

}  // namespace

RecycledBufferList::~RecycledBufferList() {
  if (!buffers_.empty()) ROZ_LOG(kLogDeviceContext);
}

Result RecycledBufferList::Acquire(VideoDevice* device) {
  if (current != nullptr) {
    CommandWriter& writer = *device->writers[kEngineMain];
    const u32 freeWords = writer.context->GetFreeWords();
    flushNeeded = (freeWords != 0 && freeWords < threshold) ||
                  GetBufferSurface(current)->GetSize() < usedBytes + kReserveBytes;
    if (flushNeeded) writer.FinishFrame(device);
    if (current != nullptr) return kResultOk;
  }
  const Result result = TakeBuffer(device);
  if (result != kResultOk) {
    ReleaseAll(device);
    return result;
  }
  std::memset(GetBufferSurface(current)->cpuAddress, 0, kClearedBytes);
  return kResultOk;
}

Result RecycledBufferList::TakeBuffer(VideoDevice* device) {
  // Whatever uses a buffer of the list has been handed over: the current work may go on.
  constexpr u32 kLockFlags = kLockNoWait | kLockNoFlush;
  if (!buffers_.empty() && buffers_.front()->Lock(device, kLockFlags) == kResultOk) {
    std::rotate(buffers_.begin(), buffers_.begin() + 1, buffers_.end());
  } else {  // the GPU still reads the oldest one
    Result result = AddBuffer(device);
    if (result == kResultOk) result = buffers_.back()->Lock(device, 0);
    if (result != kResultOk) return result;
  }
  current = buffers_.back();
  usedBytes = 0;
  return kResultOk;
}

Result RecycledBufferList::AddBuffer(VideoDevice* device) {
  VideoResource* buffer = nullptr;
  const u64 bytes = u64(sizeWord & 0x7FFFFF) * 512;
  const Result result = CreateByteBuffer(device, &buffer, bytes, kHeapPreferAgp);
  if (result == kResultOk) buffers_.push_back(buffer);
  return result;
}

void RecycledBufferList::ReleaseAll(VideoDevice* device) {
  for (VideoResource* buffer : buffers_) device->DestroyResource(buffer);
  buffers_.clear();
  current = nullptr;
  usedBytes = 0;
}

void StoreIndexedEntries(SurfaceBase* mapped, const IndexedEntry* entries, u32 count,
                         u32 byteOffset) {
  if (entries == nullptr || mapped->cpuAddress == nullptr) return;
  for (u32 i = 0; i < count; ++i) {
    constexpr size_t kBytes = sizeof(entries[i].u);
    std::memcpy(mapped->cpuAddress + byteOffset + kBytes * entries[i].index, entries[i].u, kBytes);
  }
}

u32 MaxEntryIndexPlusOne(const IndexedEntry* entries, u32 count) {
  if (entries == nullptr) return 0;
  u32 end = 0;
  for (u32 i = 0; i < count; ++i) end = std::max(end, entries[i].index + 1);
  return end;
}

}  // namespace roz
