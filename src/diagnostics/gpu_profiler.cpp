#include "diagnostics/gpu_profiler.h"

#include "core/first_form.h"
#include "diagnostics/gpu_timestamp_buffer.h"
#include "gpu/commands/thread_trace_controller.h"

namespace roz {

GpuProfiler::GpuProfiler() = default;

GpuProfiler::~GpuProfiler() = default;

void GpuProfiler::EnsureInitialized(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuProfiler::Shutdown(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuProfiler::BeginFrame(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuProfiler::EndFrame(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuProfiler::BeginSubmission(VideoDevice*, bool isKernel) { ROZ_FIRST_FORM(); }

void GpuProfiler::EndSubmission(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuProfiler::AfterSubmit(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuProfiler::RecordHostTimestamp(u32 kind) { ROZ_FIRST_FORM(); }

}  // namespace roz
