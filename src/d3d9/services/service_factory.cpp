#include "d3d9/services/service_factory.h"

#include "core/make.h"
#include "d3d9/services/capability_simulation_service.h"
#include "d3d9/services/composition_service.h"
#include "d3d9/services/compute_service.h"
#include "d3d9/services/dx9_video_processor.h"
#include "d3d9/services/encode_service.h"
#include "d3d9/services/shader_timing_test_service.h"
#include "d3d9/services/video_service.h"
#include "frontend/video_guids.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

template <typename Service>
std::unique_ptr<VideoService> MakeService(const Guid& guid) {
  return Make<Service>(guid);
}

struct ServiceRow {
  const Guid& guid;
  std::unique_ptr<VideoService> (*make)(const Guid&);
};

constexpr ServiceRow kServices[] = {
    {kShaderTestGuid, MakeService<ShaderTimingTestService>},
    {kCapabilitySimulationGuid, MakeService<CapabilitySimulationService>},
    {kCompositionGuid, MakeService<CompositionService>},
    {kFeatureStateGuid, MakeService<FeatureStateService>},
    {kEncodeGuid, MakeService<EncodeService>},
    {kVideoOperationGuid, MakeService<VideoOperationService>},
    {kFeatureCallbackGuid, MakeService<FeatureCallbackService>},
    {kComputeGuid, MakeService<ComputeService>},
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
