#pragma once

#include <atomic>
#include <string>

#include "core/forward.h"
#include "core/os/published.h"
#include "core/root_object.h"

namespace roz {

// The kernel driver's picture settings for the program, or the web page, that plays video here.
class AppProfile : public RootObject {
 public:
  // Both answer 1 when the driver was asked. on: the profile switches its settings on; they are
  // then in the block, and for the basic form partly in the values.
  Result LoadProfileFull(VideoDevice*, const FeatureValueRecord* values, u32 count /*21*/,
                         Published<NextSettingsBlock>*, bool* on);
  Result LoadProfileBasic(VideoDevice*, FeatureValueRecord* values, u32 count /*72*/,
                          Published<ClassicSettingsBlock>*, bool* on);
  void Release();

  Result ReportIdentity(VideoDevice*);  // nothing without a profile
  Result ReportMediaProcessIdentity(VideoDevice*, u32 processId);

  bool IsMessengerHost(VideoDevice*);
  bool HasWebSiteList(VideoDevice*) const;
  bool GetProfileResult() const { return isOn_; }

 private:
  struct Profile;

  Result Load(VideoDevice*, const FeatureValueRecord* firstRequest, Profile* out);
  bool DetectIdentity(VideoDevice*);
  bool NameMediaProcess(VideoDevice*);

  OsMutex mutex_;  // pictures are processed while an event changes the settings
  std::string identity_;
  u32 request_[10] = {};  // five process ids, then a value for each
  bool isBrowser_ = false, isMessenger_ = false;
  bool isLoaded_ = false;
  std::atomic<bool> isOn_ = false;
};

}  // namespace roz
