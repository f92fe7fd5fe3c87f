#include "diagnostics/thread_trace.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

// --- Buffers

ThreadTraceBufferRing::~ThreadTraceBufferRing() {
  if (IsCreated()) ROZ_LOG(kLogTimestamps);
}

Result ThreadTraceBufferRing::Create(VideoDevice* device, u32 count, u32 bytes) {
  bufferBytes_ = bytes;
  for (u32 i = 0; i < count; ++i) {
    VideoResource* buffer = nullptr;
    const Result result =
        device->CreateResource(&buffer, bytes, 1, ResourceFormat::X8,
                               {.heapType = kHeapPreferSecondAgp, .flags = 0, .value = 256});
    if (result != kResultOk) {
      Release(device);
      return result;
    }
    buffers_.push_back(buffer);
  }
  return kResultOk;
}

void ThreadTraceBufferRing::Release(VideoDevice* device) {
  for (VideoResource* buffer : buffers_) device->DestroyResource(buffer);  // unlocks it
  buffers_.clear();
  oldest_ = used_ = lent_ = 0;
}

SurfaceBase* ThreadTraceBufferRing::GetSurface(VideoResource* buffer) {
  return GetFramePlane(buffer, 0);
}

SurfaceBase* ThreadTraceBufferRing::Take() {
  return HasSpace(1) ? GetSurface(At(used_++)) : nullptr;
}

Result ThreadTraceBufferRing::Borrow(VideoDevice* device, SurfaceBase** out) {
  if (GetWaitingCount() == 0) return kResultFailed;
  VideoResource* const buffer = At(lent_);
  const Result result = buffer->Lock(device, kLockReadOnly);
  if (result != kResultOk) return result;
  ++lent_;
  *out = GetSurface(buffer);
  return kResultOk;
}

void ThreadTraceBufferRing::GiveBack(VideoDevice* device, u32 count) {
  for (count = std::min(count, lent_); count != 0; --count, --lent_, --used_) {
    At(0)->Unlock(device);
    oldest_ = (oldest_ + 1) % buffers_.size();
  }
}

void ThreadTraceBufferRing::Drop(VideoDevice* device, u32 count) {
  for (count = std::min(count, used_); count != 0; --count) {
    --used_;
    if (used_ >= lent_) continue;
    At(used_)->Unlock(device);
    --lent_;
  }
}

// --- Selection

namespace {

template <size_t kCount>
Result Parse(const char* text, std::bitset<kCount>& selected) {
  constexpr size_t kMaxLength = 511;
  constexpr const char* kSeparators = " ,;";
  if (text == nullptr) return kResultFailed;
  const std::string copy = std::string(text).substr(0, kMaxLength);

  std::bitset<kCount> found;
  for (size_t start = copy.find_first_not_of(kSeparators); start != std::string::npos;) {
    const size_t end = copy.find_first_of(kSeparators, start);
    const i64 value = std::strtoll(copy.substr(start, end - start).c_str(), nullptr, 10);
    if (value < 0 || value >= i64(kCount)) return kResultFailed;
    found.set(size_t(value));
    start = copy.find_first_not_of(kSeparators, end);
  }
  selected |= found;
  return kResultOk;
}

}  // namespace

Result ThreadTraceFilterList::ParseSlots(const char* text) { return Parse(text, slots_); }

Result ThreadTraceFilterList::ParseFilters(const char* text) { return Parse(text, filters_); }

}  // namespace roz
