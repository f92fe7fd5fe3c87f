#include "d3d9/services/shader_timing_test_service.h"

#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "frontend/shader_test.h"
#include "platform/host/hresults.h"
#include "shader/engine/shader_engine.h"
#include "vp/test_channel/operation_handler.h"

namespace roz {

ShaderTimingTestService::ShaderTimingTestService(const Guid& guid) : VideoService(guid) {}
ShaderTimingTestService::~ShaderTimingTestService() = default;

HResult ShaderTimingTestService::Create(VideoDevice* device,
                                        const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) {
  if (handler_ != nullptr) ROZ_LOG(kLogVideoProcess);
  handler_ = Make<VpOperationHandler>();
  if (handler_ == nullptr) return kHrInvalidArgument;
  ShaderEngine* const engine = device->shaderEngine.get();
  if (engine != nullptr && engine->Initialize(device) == kResultOk) return kHrOk;
  ROZ_LOG(kLogVideoProcess);
  return kHrFail;
}

HResult ShaderTimingTestService::Destroy(VideoDevice*) {
  handler_.reset();
  return kHrOk;
}

HResult ShaderTimingTestService::Blt(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT* blt) {
  if (handler_ == nullptr) return kHrFail;
  constexpr u32 kRepeatCount = 3;  // the filter word that names it
  const auto* const repeats = reinterpret_cast<const u32*>(blt->filters[kRepeatCount]);
  DeviceWorker& worker = *device->shell->worker;
  worker.RunPendingJobs(device);
  const auto surfaces = ResolveSourceSurfaces(device, *blt);
  Result result = kResultFailed;
  for (u32 left = surfaces == nullptr ? 0 : repeats != nullptr ? *repeats : 1; left != 0; --left) {
    result = handler_->PerformOperation(device, blt->streamingFlags, blt->sampleCount,
                                        surfaces.get(), GetRequestBlock<u32>(*blt));
    if (result != kResultOk) break;
  }
  LogShaderTestTime(device);
  worker.StartJobQueue(device);
  return result == kResultOk ? kHrOk : kHrFail;
}

}  // namespace roz
