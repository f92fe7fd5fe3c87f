#pragma once

#include <memory>
#include <vector>

#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"
#include "gpu/decode_aux_buffers.h"

namespace roz {

// Copies for the processor that all decode targets of one stream share. The newest targets have
// theirs in the surfaces; what an older one had there is kept in memory of its own.
//
// Targets outlive the stream, so they remember their set by an id. Applications lock targets on
// threads of their own: hold `mutex` around every call but Create and Find.
class ReadbackSet {
 public:
  ReadbackSet(u32 count, u32 width, u32 height, ResourceFormat format);

  static Result Create(VideoDevice* device, u32 count, u32 width, u32 height, ResourceFormat format,
                       std::shared_ptr<ReadbackSet>* out);
  static std::shared_ptr<ReadbackSet> Find(u32 id);  // or null

  // Gives the surfaces back, or, if an application still reads a copy, lets EndRead do it.
  void Close(VideoDevice* device);
  bool IsClosed() const { return isClosed_; }
  Result Resize(VideoDevice* device, u32 width, u32 height);

  const u32 id;  // not 0
  OsMutex mutex;

  VideoResource* GetSurface(u32 index) const { return copies_.GetSurface(index); }
  u32 GetPitch() const { return copies_.GetPitch(); }

  u32 GetNextSlot() const { return nextSlot_; }  // for the next target
  // Gives the target a surface, the wanted one if nobody reads it, and saves what is there.
  Result Claim(VideoDevice* device, const VideoResource* target, u32 wanted, u32* index);
  bool Owns(const VideoResource* target, u32 index) const;
  // What Claim saved for this target, or null.
  const DecodeAuxBuffers::Readback* FindSaved(const VideoResource* target) const;
  void Forget(const VideoResource* target);  // drops its copy, wherever that is

  // Around the time in which an application reads the target's copy.
  void BeginRead(const VideoResource* target) { readTargets_.push_back(target); }
  void EndRead(VideoDevice* device, const VideoResource* target);
  bool IsRead(const VideoResource* target) const;
  bool IsRead() const { return !readTargets_.empty(); }

 private:
  u32 ChooseSlot();  // GetCount(): all are being read

  DecodeAuxBuffers copies_;
  u32 nextSlot_ = 0, turn_ = 0;
  std::vector<const VideoResource*> readTargets_;
  bool isClosed_ = false;
};

}  // namespace roz
