#pragma once

#include <memory>

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

class ReadbackSet;
struct ReadbackSlotRecord;

// The GPU decodes into memory that the processor reads slowly or not at all. For applications that
// lock decoded pictures, each target gets a copy: out of a set that the stream's targets share
// ("ADT_Mode" 0), one that lives until the unlock (1), or one that stays with the target (2). A
// record with the target says where it is.
class DecodeTargetReadback {
 public:
  DecodeTargetReadback();
  ~DecodeTargetReadback();

  // sizeMode 0: copies are as large as their targets, else of the given size; 2: scaled with a
  // filter. `pitch` gets that of the copies when it is known already, else 0; it may be null.
  Result Configure(VideoDevice* device, u32* pitch, ResourceFormat format, u32 sizeMode, u32 width,
                   u32 height);
  bool IsConfigured() const { return isConfigured_; }
  void Release(VideoDevice* device);
  Result Resize(VideoDevice* device, u32 width, u32 height);  // of the targets

  // Before a picture is decoded into the target. Fails while an application reads the last one.
  Result Attach(VideoDevice* device, VideoResource* target, u32 lockFlag);

 private:
  Result FindPitch(VideoDevice* device, u32* orNull);
  Result CreateSet(VideoDevice* device);
  void CloseSet(VideoDevice* device);
  Result AttachShared(VideoDevice* device, VideoResource* target, ReadbackSlotRecord record);
  Result AttachOwn(VideoDevice* device, VideoResource* target, ReadbackSlotRecord record);

  bool isConfigured_ = false;
  ResourceFormat format_ = ResourceFormat::NV12;
  u32 sizeMode_ = 0, width_ = 0, height_ = 0;
  std::shared_ptr<ReadbackSet> set_;
};

// Copies a picture that has been decoded into an attached target.
Result CopyToReadback(VideoDevice* device, VideoResource* target);

}  // namespace roz
