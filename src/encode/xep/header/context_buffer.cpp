#include "encode/xep/header/context_buffer.h"

#include <limits>
#include <utility>

#include "core/device/video_device.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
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

Result ContextBuffer::Admit(VideoDevice* device, const VideoResource* pictureOrNull) {
  const bool isProtected = pictureOrNull != nullptr && pictureOrNull->protectedContent;
  if (!isProtected || resource->protectedContent) return kResultOk;
  ResourceCreateDesc desc = {.flags = kCreateProtected};  // the host knows where that is
  if (resource->accessedPhysically) desc.flags |= kCreateAccessedPhysically;
  VideoResource* other = nullptr;
  const Result result =
      device->CreateResource(&other, resource->width, resource->height, resource->format, desc);
  if (result != kResultOk) return result;
  open_ = std::exchange(resource, other);
  lacksPictures = true;
  return kResultOk;
}

void ContextBuffer::Release(VideoDevice* device) {
  for (VideoResource** const buffer : {&resource, &open_}) {
    if (*buffer != nullptr) device->DestroyResource(*buffer);
    *buffer = nullptr;
  }
}

}  // namespace roz
