#include "compute/dispatcher.h"

#include "core/first_form.h"

namespace roz {

u32 KnvDispatch(VideoDevice* device, u32 code, void* block, u32 blockSize) {
  ROZ_FIRST_FORM();
  return 0;
}

}  // namespace roz
