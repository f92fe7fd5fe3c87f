#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/pipeline/encode_object_array.h"

namespace roz {

class EncodeResourceList;

// A resource on its way through an encoder. It goes back to its list when the request that holds it
// is done.
class EncodeResourceEntry {
 public:
  explicit EncodeResourceEntry(EncodeResourceList& home) : list(home) {}
  ~EncodeResourceEntry();

  EncodeResourceList& list;
  VideoResource* resource = nullptr;
};

// Entries for the resources of one kind, of which it keeps some for the next time. The resources
// are the application's, or pictures that the list makes itself; those stay bound to their entries.
class EncodeResourceList : public RootObject {
 public:
  // Of the list's own pictures, which are NV12.
  struct Pictures {
    u32 width = 0, height = 0;
    bool areProtected = false;
  };

  EncodeResourceList() = default;
  explicit EncodeResourceList(const Pictures& pictures) : ownsResources_(true), own_(pictures) {}
  ~EncodeResourceList() override;

  // For a resource of the application. Null: out of memory, or the list has its own.
  EncodeResourceEntry* Get(VideoResource* resource);
  // With a picture of the list's own. Null: there can't be another one.
  EncodeResourceEntry* GetOwn(VideoDevice* device);

  void Put(VideoDevice* device, EncodeResourceEntry* entry);
  void ReleaseAll(VideoDevice* device);  // before it is deleted

 private:
  void Destroy(VideoDevice* device, std::unique_ptr<EncodeResourceEntry> entry);

  const bool ownsResources_ = false;
  const Pictures own_;
  EncodeObjectArray<EncodeResourceEntry> idle_;
};

}  // namespace roz
