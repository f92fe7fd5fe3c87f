#pragma once

#include "core/forward.h"
#include "core/registry/notification_receiver.h"

namespace roz {

enum UnderlayState : u32 {
  kUnderlayNone = 0,
  kUnderlayPermitted = 1,
  kUnderlayRefused = 2,  // by the capability manager; other states come with notifications
};

// Whether the display hardware may show a resource under the desktop: hears of changes through the
// service registry and tells the kernel driver about them.
class UnderlayRegistration : public NotificationReceiver {
 public:
  void Register(VideoDevice* device);
  void Unregister(VideoDevice* device);

  // Does nothing for other formats, and, unless forced, when the driver knows the state.
  void Report(VideoDevice* device, VideoResource* resource, bool force);

  void HandleNotification(DeviceNotification& notification) override;

  u32 GetState() const { return state_; }
  void SetState(u32 state) { state_ = state; }

 private:
  u32 state_ = kUnderlayNone;
  u32 reportedState_ = kUnderlayNone;
};

}  // namespace roz
