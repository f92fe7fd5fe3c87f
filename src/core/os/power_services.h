#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct PowerStateRecord {
  i32 onAcPower = -1, batteryPercent = -1, unused[2] = {-1, -1},
      videoPlaybackMode = -1 /*1 saving, 2 balanced, 3 quality*/, unused5 = -1, schemeMode = -1;
  u32 enabledMask = 0;
};

// Values are -1 until known.
class PowerServices : public RootObject {
 public:
  PowerStateRecord state;
  Result Register(const DriverSettings&);
  void Unregister();
  void Broadcast(VideoDevice* orNull);  // null: every device
  u32 GetAcLineStatus() const;
  u32 GetBatteryPercent() const;
};

}  // namespace roz
