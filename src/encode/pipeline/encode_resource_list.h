#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class EncodeResourceList;

// A resource on its way through an encoder. It goes back to its list when the request that holds it
// is done.
class EncodeResourceEntry {
 public:
  explicit EncodeResourceEntry(EncodeResourceList& home) : list(home) {}

  EncodeResourceList& list;
  VideoResource* resource = nullptr;
};

// Entries for the resources of one kind, of which it keeps some for the next time. The resources
// are the application's or the list's own; those stay bound to their entries.
class EncodeResourceList : public RootObject {
 public:
  explicit EncodeResourceList(bool ownsResources = false) : ownsResources_(ownsResources) {}

  // For a resource of the application. Null: out of memory, or the list has its own.
  EncodeResourceEntry* Get(VideoResource* resource);
  // One with a resource of the list's own; null: none is idle.
  EncodeResourceEntry* GetIdle();

  void Put(VideoDevice* device, EncodeResourceEntry* entry);
  void ReleaseAll(VideoDevice* device);  // before it is deleted

 private:
  static constexpr u32 kMaxIdle = 16;

  const bool ownsResources_;
  EncodeResourceEntry* idle_[kMaxIdle] = {};
  u32 idleCount_ = 0;
};

}  // namespace roz
