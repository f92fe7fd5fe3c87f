#include "addressing/swizzling/engine13b_addressing.h"
#include "core/first_form.h"

namespace roz {

void Engine13AddressingB::BuildEquationTable() {
  ROZ_FIRST_FORM();
  ClearEquations();
}

}  // namespace roz
