#pragma once

#include <bitset>
#include <vector>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// What a marker in a trace tells; its value stands in the low 28 bits.
enum class TraceMarker : u32 {
  SubmissionBegin,  // report slot
  SubmissionEnd,
  FilterBegin,  // filter
  FilterEnd,
  Start,  // engine clock
  CommandsHandedOver,
  BltBegin,
  BltEnd
};

constexpr u32 MakeTraceMarker(TraceMarker kind, u32 value) {
  return u32(kind) << 28 | (value & 0x0FFFFFFF);
}

// GPU buffers for traces, used in a circle. A trace takes some, a dump then borrows them, locked,
// until it has written them out.
class ThreadTraceBufferRing {
 public:
  ~ThreadTraceBufferRing();

  Result Create(VideoDevice* device, u32 count, u32 bytes);
  void Release(VideoDevice* device);
  bool IsCreated() const { return !buffers_.empty(); }
  u32 GetBufferBytes() const { return bufferBytes_; }

  bool HasSpace(u32 count) const { return buffers_.size() - used_ >= count; }
  SurfaceBase* Take();  // null when all are in use

  u32 GetWaitingCount() const { return used_ - lent_; }   // taken but not borrowed
  Result Borrow(VideoDevice* device, SurfaceBase** out);  // the oldest that waits
  void GiveBack(VideoDevice* device, u32 count);          // the oldest that are borrowed
  // Frees the newest without a dump, also those of them that are borrowed.
  void Drop(VideoDevice* device, u32 count);

 private:
  VideoResource* At(u32 age) const { return buffers_[(oldest_ + age) % buffers_.size()]; }
  static SurfaceBase* GetSurface(VideoResource* buffer);

  std::vector<VideoResource*> buffers_;
  u32 bufferBytes_ = 0;
  u32 oldest_ = 0, used_ = 0, lent_ = 0;  // lent are the oldest of the used ones
};

// Which filters or shaders a trace shall cover, from a setting such as "3, 7; 12".
class ThreadTraceFilterList {
 public:
  static constexpr u32 kSlotCount = 357, kFilterCount = 67;

  Result ParseSlots(const char* text);
  Result ParseFilters(const char* text);
  bool HasSlot(u32 slot) const { return slot < kSlotCount && slots_[slot]; }
  bool HasFilter(u32 filter) const { return filter < kFilterCount && filters_[filter]; }

  // The scope of a selected filter that is being traced, and how often it was entered.
  u32 openFilter = 0, openDepth = 0;

 private:
  std::bitset<kSlotCount> slots_;
  std::bitset<kFilterCount> filters_;
};

}  // namespace roz
