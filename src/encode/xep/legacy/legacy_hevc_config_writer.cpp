#include "encode/xep/legacy/legacy_hevc_config_writer.h"

#include "core/first_form.h"

namespace roz {

LegacyHevcConfigWriter::LegacyHevcConfigWriter(const HevcHeaderParameters&) { ROZ_FIRST_FORM(); }

Result LegacyHevcConfigWriter::Process(VideoDevice*, LegacyHevcTask&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
