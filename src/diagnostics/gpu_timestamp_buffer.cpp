#include "diagnostics/gpu_timestamp_buffer.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result GpuTimestampBuffer::Create(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void GpuTimestampBuffer::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

void GpuTimestampBuffer::WaitForValue(u32 index) const { ROZ_FIRST_FORM(); }

bool GpuTimestampBuffer::IsRetired(u32 wrap, u32 index) const {
  ROZ_FIRST_FORM();
  return {};
}

bool GpuTimestampBuffer::IsFinished(u32 wrap, u32 index) const {
  ROZ_FIRST_FORM();
  return {};
}

f64 GpuTicksToSeconds(VideoDevice*, u64 ticks) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
