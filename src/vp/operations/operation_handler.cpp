#include "vp/operations/operation_handler.h"

#include "core/first_form.h"

namespace roz {

Result VpOperationHandler::PerformOperation(VideoDevice*, u32 operation, u32 count,
                                            VideoResource* const* surfaces, u32* parameters) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
