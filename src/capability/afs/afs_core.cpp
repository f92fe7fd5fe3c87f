#include "capability/afs/afs_core.h"

#include "core/first_form.h"

namespace roz {

i32 AFSCore::ProbeCompositionLevel(VideoDevice*) {
  ROZ_FIRST_FORM();
  return 0;
}

}  // namespace roz
