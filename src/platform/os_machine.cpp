#include "platform/os_machine.h"

#include "core/first_form.h"

namespace roz {

Machine& GetMachine() {
  ROZ_FIRST_FORM();
  static Machine value;
  return value;
}

}  // namespace roz
