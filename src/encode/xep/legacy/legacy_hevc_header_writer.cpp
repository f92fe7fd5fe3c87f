#include "encode/xep/legacy/legacy_hevc_header_writer.h"

#include "core/first_form.h"

namespace roz {

u32 WriteLegacyHevcHeader(LegacyHevcHeader, const HevcHeaderParameters&, ByteSink& sink) {
  ROZ_FIRST_FORM();
  RbspBitWriter bits(sink);
  bits.PutBits(1, 32);
  return bits.Flush() / 8;
}

Result LegacyHevcHeaderWriter::WriteParameterSets(VideoDevice*, const HevcHeaderParameters&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result LegacyHevcHeaderWriter::Process(VideoDevice*, LegacyHevcTask&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void LegacyHevcHeaderWriter::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
