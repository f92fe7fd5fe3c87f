#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/xep/firmware/firmware_records.h"

namespace roz {

class XepGenerationFactory;

// The buffer in which an encoder keeps its decoded pictures, for later ones to refer to. First it
// is divided, then created.
class ContextBuffer {
 public:
  ContextBuffer() = default;
  ContextBuffer(const ContextBuffer&) = delete;
  ~ContextBuffer();

  // Answers where the part begins. Sizes are in bytes.
  u32 Reserve(u64 size);
  void ReservePictures(u32 count, u32 pitch, u64 lumaSize, u64 chromaSize, bool hasSecondSet);
  u64 GetSize() const { return size_; }

  Result Create(VideoDevice* device, XepGenerationFactory& generation);
  // Before each picture. Protected ones leave nothing in open memory: the first gets another
  // buffer.
  Result Admit(VideoDevice* device, const VideoResource* pictureOrNull);
  void Release(VideoDevice* device);

  ContextLayout layout;
  VideoResource* resource = nullptr;
  bool lacksPictures = false;  // that the next one may refer to

 private:
  VideoResource* open_ = nullptr;  // the one before, which waiting requests still name
  u64 size_ = 0;
};

}  // namespace roz
