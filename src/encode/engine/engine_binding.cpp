#include "encode/engine/engine_binding.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/commands/command_writer.h"

namespace roz {

EngineBinding::~EngineBinding() {
  if (writer != nullptr) ROZ_LOG(kLogEncodePath);
}

Result EngineBinding::Open(VideoDevice* device, EngineKind kind, u32 bytes, u32 alignment) {
  CommandWriter* const found = device->GetWriter(kind);
  if (found == nullptr || found->context == nullptr) return kResultFailed;

  contextId = hostReference_ = 0;
  const Result result = found->context->Begin(&contextId, bytes, alignment, 0, &hostReference_);
  if (result != kResultOk) return result;
  if (contextId == 0) ROZ_LOG(kLogEncodePath);
  found->context->Acquire();
  writer = found;
  return kResultOk;
}

void EngineBinding::Close() {
  if (writer != nullptr) writer->context->End(contextId, hostReference_);
  writer = nullptr;
}

Result EngineBinding::ReportWorkload(u32 load) {
  return writer != nullptr ? writer->context->ReportEngineWorkload(load, contextId, 0)
                           : kResultNotHandled;
}

Result EngineBinding::ClearWorkload() {
  return writer != nullptr ? writer->context->ClearEngineWorkload(contextId, 0) : kResultNotHandled;
}

}  // namespace roz
