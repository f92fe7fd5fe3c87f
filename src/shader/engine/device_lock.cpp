#include "shader/engine/device_lock.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "diagnostics/gpu_profiler.h"
#include "gpu/commands/command_writer.h"

namespace roz {

DeviceLock::DeviceLock(VideoDevice* device)
    : device_(device), writer_(device != nullptr ? device->GetWriter(kEngineMain) : nullptr) {
  constexpr u32 kBatchWords = 5000;
  if (writer_ == nullptr) {
    ROZ_LOG(kLogDeviceLock);
    return;
  }
  const bool isMeasured = device_->GetSettingValue(kSetting_EnableThreadTracing) != 0 ||
                          device_->GetSettingValue(kSetting_EnablePerformanceTesting) != 0;
  if (isMeasured && device_->gpuProfiler != nullptr) {
    device_->gpuProfiler->EnsureInitialized(device_);
  }
  writer_->Begin(kBatchWords, true);
}

DeviceLock::~DeviceLock() {
  if (writer_ == nullptr) return;
  GpuProfiler* const profiler = device_->gpuProfiler.get();
  if (profiler != nullptr) profiler->EndSubmission(device_);  // writes into the batch
  writer_->Flush();
  if (profiler != nullptr) profiler->AfterSubmit(device_);
}

}  // namespace roz
