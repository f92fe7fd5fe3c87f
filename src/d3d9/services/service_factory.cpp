#include "d3d9/services/service_factory.h"

#include "core/first_form.h"
#include "core/make.h"
#include "d3d9/services/dx9_video_processor.h"
#include "d3d9/services/video_service.h"
#include "d3d9/video/video_guids.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

// Stands for the services that are still to come.
class LaterService : public VideoService {
 public:
  using VideoService::VideoService;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override {
    ROZ_FIRST_FORM();
    return kHrFail;
  }
};

template <typename Service>
std::unique_ptr<VideoService> MakeService(const Guid& guid) {
  return Make<Service>(guid);
}

struct ServiceRow {
  const Guid& guid;
  std::unique_ptr<VideoService> (*make)(const Guid&);
};

constexpr ServiceRow kServices[] = {
    {kShaderTestGuid, MakeService<LaterService>},
    {kCapabilitySimulationGuid, MakeService<LaterService>},
    {kCompositionGuid, MakeService<LaterService>},
    {kFeatureStateGuid, MakeService<FeatureStateService>},
    {kEncodeGuid, MakeService<LaterService>},
    {kVideoOperationGuid, MakeService<VideoOperationService>},
    {kFeatureCallbackGuid, MakeService<FeatureCallbackService>},
    {kComputeGuid, MakeService<LaterService>},
};

}  // namespace

HResult CreateVideoProcessService(std::unique_ptr<VideoService>* service, DeviceShell* shell,
                                  const Guid& guid) {
  service->reset();
  u32 kind = 0;
  if (ProcessorGuidKind(guid, &kind)) {
    *service = Make<Dx9VideoProcessor>(guid);
    return *service != nullptr ? kHrOk : kHrOutOfMemory;
  }
  for (const ServiceRow& row : kServices) {
    if (row.guid != guid) continue;
    *service = row.make(guid);
    return *service != nullptr ? kHrOk : kHrOutOfMemory;
  }
  return kHrNotImplemented;
}

}  // namespace roz
