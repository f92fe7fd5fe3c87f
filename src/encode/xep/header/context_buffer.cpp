#include "encode/xep/header/context_buffer.h"

#include <limits>
#include <utility>

#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "encode/xep/session/xep_generation_factory.h"

namespace roz {

ContextBuffer::~ContextBuffer() {
  if (resource != nullptr) ROZ_LOG(kLogXepEncode);
}

u32 ContextBuffer::Reserve(u64 size) { return u32(std::exchange(size_, size_ + size)); }

void ContextBuffer::ReservePictures(u32 count, u32 pitch, u64 lumaSize, u64 chromaSize,
                                    bool hasSecondSet) {
  layout.lumaPitch = layout.chromaPitch = pitch;
  layout.secondLumaPitch = layout.secondChromaPitch = pitch;
  layout.slotCount = count;
  for (u32 i = 0; i < count; ++i) {
    layout.slots[i].luma = Reserve(lumaSize);
    layout.slots[i].chroma = Reserve(chromaSize);
    if (!hasSecondSet) continue;
    layout.secondSlots[i].luma = Reserve(lumaSize);
    layout.secondSlots[i].chroma = Reserve(chromaSize);
  }
}

Result ContextBuffer::Create(VideoDevice* device, XepGenerationFactory& generation) {
  if (size_ > std::numeric_limits<u32>::max()) return kResultOutOfMemory;
  return generation.CreateBuffer(device, u32(size_), &resource);
}

void ContextBuffer::Release(VideoDevice* device) {
  if (resource != nullptr) device->DestroyResource(resource);
  resource = nullptr;
}

}  // namespace roz
