#include "vp/legacy/extension_operation_handler.h"

#include "core/first_form.h"

namespace roz {

Result ExtensionOperationHandler::Execute(VideoDevice*, u32 operation, u32 count,
                                          VideoResource* const* surfaces, const u32* parameters) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void ExtensionOperationHandler::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
