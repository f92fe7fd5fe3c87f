#pragma once

#include "encode/xep/property/xep_session.h"
#include "encode/xep/session/hevc_parameters.h"

namespace roz {

class LegacyHevcTask;

// The settings of the older HEVC encoder. It puts into each task what has changed since the one
// before.
class LegacyHevcSession : public XepSession {
 public:
  LegacyHevcSession();

  Result Initialize();

  // All that is derived from the settings. The other stages begin with it.
  void GetConfigSnapshot(HevcHeaderParameters* parameters);

  // It runs, and static properties stay as they are, until Release.
  void CloseConfiguration();
  Result Process(VideoDevice* device, LegacyHevcTask& task);
  void Release();
};

}  // namespace roz
