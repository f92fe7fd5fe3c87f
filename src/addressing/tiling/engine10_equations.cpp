#include <algorithm>

#include "addressing/tiling/engine10_addressing.h"
#include "core/first_form.h"

namespace roz {

void AddressingEngine10::BuildEquationTable() {
  ROZ_FIRST_FORM();
  for (auto& indices : equationIndexTable_) std::ranges::fill(indices, -1);
}

}  // namespace roz
