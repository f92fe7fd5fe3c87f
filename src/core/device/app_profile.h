#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// The driver's profile of the running program.
// The last argument of both: whether the profile switches video features on.
class AppProfile : public RootObject {
 public:
  Result LoadProfileFull(VideoDevice*, const FeatureValueRecord*, u32 count /*21*/,
                         NextSettingsBlock*, bool* on);
  Result LoadProfileBasic(VideoDevice*, const FeatureValueRecord*, u32 count /*72*/,
                          ClassicSettingsBlock*, bool* on);
  Result ReportIdentity(VideoDevice*);
  Result ReportMediaProcessIdentity(VideoDevice*, u32 processId);
  void Release();
  bool IsMessengerHost(VideoDevice*);
  bool HasWebSiteList(VideoDevice*) const;
  bool GetProfileResult() const;
};

}  // namespace roz
