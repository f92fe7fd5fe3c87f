#pragma once

#include <memory>
#include <vector>

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

// Auxiliary pictures of a decoder, all of one size and format, and copies of their contents for
// who reads them back.
class DecodeAuxBuffers : public RootObject {
 public:
  struct Readback {
    u32 index = 0, value = 0;
    std::unique_ptr<u8[]> pixels;  // plane behind plane
    u32 bytes = 0, pitch = 0;
  };

  // allowFewer: a creation that fails part-way keeps what it has made.
  DecodeAuxBuffers(u32 count, u32 width, u32 height, ResourceFormat, u32 heapType, bool allowFewer);
  ~DecodeAuxBuffers() override;

  Result Create(VideoDevice*);
  Result Resize(VideoDevice*, u32 width, u32 height);  // reads back what is pending
  void Release(VideoDevice*);

  void MarkPending(u32 index, u32 value);
  u32 GetPending(u32 index) const { return index < pending_.size() ? pending_[index] : 0; }
  Result Enqueue(VideoDevice*, u32 index);  // copies a pending picture to `readbacks`

  VideoResource* GetSurface(u32 index) const;
  u32 GetCount() const { return u32(surfaces_.size()); }
  u32 GetPitch() const { return pitch_; }  // bytes

  std::vector<Readback> readbacks;  // oldest first

 private:
  const u32 wantedCount_, heapType_;
  const ResourceFormat format_;
  const bool allowFewer_;
  u32 width_, height_, pitch_ = 0;
  std::vector<VideoResource*> surfaces_;
  std::vector<u32> pending_;  // 0: nothing to read back
};

}  // namespace roz
