#include "diagnostics/profile_scopes.h"

#include "core/device/video_device.h"
#include "diagnostics/gpu_profiler.h"

namespace roz {

FilterProfileScope::FilterProfileScope(VideoDevice* device, u32 filter)
    : device_(device), filter_(filter) {
  if (device_->gpuProfiler != nullptr) device_->gpuProfiler->BeginFilter(device_, filter_);
}

FilterProfileScope::~FilterProfileScope() {
  if (device_->gpuProfiler != nullptr) device_->gpuProfiler->EndFilter(device_, filter_);
}

BltProfileScope::BltProfileScope(VideoDevice* device) : device_(device) {
  if (device_->gpuProfiler != nullptr)
    device_->gpuProfiler->MarkBlt(device_, TraceMarker::BltBegin);
}

BltProfileScope::~BltProfileScope() {
  if (device_->gpuProfiler != nullptr) device_->gpuProfiler->MarkBlt(device_, TraceMarker::BltEnd);
}

}  // namespace roz
