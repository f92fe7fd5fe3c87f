#include "addressing/swizzling/engine13_addressing.h"
#include "core/first_form.h"

namespace roz {

void Engine13Addressing::BuildEquationTable() {
  ROZ_FIRST_FORM();
  ClearEquations();
}

}  // namespace roz
