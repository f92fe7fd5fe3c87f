#include "gpu/commands/thread_trace_controller.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result ThreadTraceController::CreateStatusBuffer(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void ThreadTraceController::ReleaseStatusBuffer(VideoDevice*) { ROZ_FIRST_FORM(); }

Result ThreadTraceController::Configure(VideoDevice*, const ThreadTraceConfig&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ThreadTraceController::AddPerfCounter(u32 counterId, u32 index) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ThreadTraceController::InsertMarker(VideoDevice*, u32 marker) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ThreadTraceController::Start(VideoDevice*, std::span<SurfaceBase* const> buffers,
                                    u32 bytes) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ThreadTraceController::Pause(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ThreadTraceController::Resume(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ThreadTraceController::Stop(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 ThreadTraceController::ReadWritePointer(VideoDevice*, u32 engine) {
  ROZ_FIRST_FORM();
  return {};
}

u32 ThreadTraceController::GetEngineCount(VideoDevice*) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 ThreadTraceController::GetArrayCount(VideoDevice*) const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
