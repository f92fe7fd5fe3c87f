#include "d3d9/services/encode_service.h"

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
  if (blt->sampleCount == 0) return kHrOutOfMemory;
  const u32 count = blt->sampleCount - 1;
  std::unique_ptr<VideoResource*[]> resources;
  if (count != 0) {
    resources = ResolveKnownSurfaces(device, *blt, 1, count);
    if (resources == nullptr) return kHrOutOfMemory;
  }
  const u32 result =
      interface_->Execute(device, GetRequestBlock<void>(*blt), count, resources.get());
  return result == 1 ? kHrOk : kHrFail;
}

}  // namespace roz
