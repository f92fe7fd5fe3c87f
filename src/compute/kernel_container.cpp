#include "compute/kernel_container.h"

#include "core/first_form.h"

namespace roz {

i32 KnvBuildProgram(KnvProgram*) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
