#include "shader/pipeline/pass_constants.h"

#include "core/first_form.h"

namespace roz {

Result FillPassConstants(VideoDevice*, VideoResource* block, u32 width, u32 height, u32 blockWidth,
                         u32 blockHeight) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result WriteDispatchHeader(VideoDevice*, VideoResource* block, u32 width, u32 height) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void ClearPassSurfaceMemory(VideoResource* locked) { ROZ_FIRST_FORM(); }

void WriteTexCoordEntry(VideoResource* locked, u32 firstRegister, u32 width, u32 height) {
  ROZ_FIRST_FORM();
}

PassConstantBlocks::PassConstantBlocks(VideoDevice*) { ROZ_FIRST_FORM(); }

PassConstantBlocks::~PassConstantBlocks() { ROZ_FIRST_FORM(); }

}  // namespace roz
