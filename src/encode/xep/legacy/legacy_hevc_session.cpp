#include "encode/xep/legacy/legacy_hevc_session.h"

#include "core/first_form.h"
#include "encode/xep/property/legacy_hevc_properties.h"

namespace roz {

LegacyHevcSession::LegacyHevcSession() : XepSession(kLegacyHevcPropertyTable) {}

Result LegacyHevcSession::Initialize() { return BuildProperties({}); }

void LegacyHevcSession::GetConfigSnapshot(HevcHeaderParameters* parameters) {
  ROZ_FIRST_FORM();
  HevcSequenceBlock& sequence = parameters->sequence;
  sequence.codedWidth = (ReadProperty(0, LegacyHevcProperty::PictureWidth) + 63) & ~63u;
  sequence.codedHeight = (ReadProperty(0, LegacyHevcProperty::PictureHeight) + 15) & ~15u;
  sequence.sliceCount = ReadProperty(0, LegacyHevcProperty::SliceCount);
}

void LegacyHevcSession::CloseConfiguration() {
  ROZ_FIRST_FORM();
  configurationOpen = false;
}

Result LegacyHevcSession::Process(VideoDevice*, LegacyHevcTask&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void LegacyHevcSession::Release() {
  ROZ_FIRST_FORM();
  configurationOpen = true;
}

}  // namespace roz
