#include "d3d9/services/encode_service.h"

#include <iterator>
#include <new>

#include "encode/interface/create_encode_factory.h"
#include "platform/host/hresults.h"

namespace roz {

EncodeService::EncodeService(const Guid& guid) : VideoService(guid) {}
EncodeService::~EncodeService() = default;

HResult EncodeService::Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE* arguments) {
  interface_ = CreateEncodeInterfaceFactory(arguments->video.width, false);
  return interface_ != nullptr ? kHrOk : kHrFail;
}

HResult EncodeService::Destroy(VideoDevice* device) {
  if (interface_ != nullptr) interface_->Release(device);
  interface_.reset();
  return kHrOk;
}

// The first sample stands for the output, which an encoder has not: its resources follow.
HResult EncodeService::Blt(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT* blt) {
  if (interface_ == nullptr) return kHrUnexpected;
  if (blt->sampleCount == 0 || blt->sampleCount > kMostSamples) return kHrOutOfMemory;
  const u32 count = blt->sampleCount - 1;
  VideoResource* few[8];  // as in each frame
  std::unique_ptr<VideoResource*[]> many;
  if (count > std::size(few)) many.reset(new (std::nothrow) VideoResource*[count]);
  VideoResource** const resources = count > std::size(few) ? many.get() : few;
  if (resources == nullptr || !ResolveKnownSurfaces(device, *blt, 1, {resources, count})) {
    return kHrOutOfMemory;
  }
  const u32 result = interface_->Execute(device, GetRequestBlock<void>(*blt), count, resources);
  return result == 1 ? kHrOk : kHrFail;
}

}  // namespace roz
