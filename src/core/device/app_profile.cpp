#include "core/device/app_profile.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result AppProfile::LoadProfileFull(VideoDevice*, const FeatureValueRecord*, u32 count,
                                   NextSettingsBlock*, bool* on) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result AppProfile::LoadProfileBasic(VideoDevice*, const FeatureValueRecord*, u32 count,
                                    ClassicSettingsBlock*, bool* on) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result AppProfile::ReportIdentity(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result AppProfile::ReportMediaProcessIdentity(VideoDevice*, u32 processId) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void AppProfile::Release() { ROZ_FIRST_FORM(); }

bool AppProfile::IsMessengerHost(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

bool AppProfile::HasWebSiteList(VideoDevice*) const {
  ROZ_FIRST_FORM();
  return {};
}

bool AppProfile::GetProfileResult() const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
