#pragma once

#include "core/forward.h"
#include "core/resource/kept_resource.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"
#include "encode/xep/pipeline/encode_object_array.h"

namespace roz {

class EncodeResourceList;

// A picture of an encoder's own.
struct EncoderPicture {
  u32 width = 0, height = 0;
  bool isProtected = false;
  ResourceFormat format = ResourceFormat::NV12;
};
VideoResource* CreateEncoderPicture(VideoDevice* device, const EncoderPicture& form);  // or null

// A resource on its way through an encoder. It goes back to its list when the request that holds it
// is done.
class EncodeResourceEntry {
 public:
  explicit EncodeResourceEntry(EncodeResourceList& home) : list(home) {}
  ~EncodeResourceEntry();

  EncodeResourceList& list;
  KeptResource resource;
};

// Entries for the resources of one kind, of which it keeps some for the next time. The resources
// are the application's, or pictures that the list makes itself; those stay bound to their entries.
class EncodeResourceList : public RootObject {
 public:
  EncodeResourceList() = default;
  explicit EncodeResourceList(const EncoderPicture& own) : ownsResources_(true), own_(own) {}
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
  const EncoderPicture own_;
  EncodeObjectArray<EncodeResourceEntry> idle_;
};

}  // namespace roz
