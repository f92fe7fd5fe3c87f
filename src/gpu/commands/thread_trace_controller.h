#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct ThreadTraceConfig {
  u32 targetCu = 0, targetSh = 0, mode = 0, maskSelect = 15, reserved4 = 0, maskUpper = 65535,
      selectLow = 65535, selectHigh = 255, halfMask = 65535, counterControl = 31,
      reserved10 = 65535;
};

struct ThreadTracePerfCounter {
  u32 counterId = 0, highSelect = 0, counterMask = 15;
  bool enabled = false;
};

class ThreadTraceController : public RootObject {
 public:
  u32 state = 0 /*1 tracing, 2 paused*/;
  ThreadTraceConfig config;
  ThreadTracePerfCounter perfCounters[16];
  Result CreateStatusBuffer(VideoDevice*);
  void ReleaseStatusBuffer(VideoDevice*);
  Result Configure(VideoDevice*, const ThreadTraceConfig&);
  Result AddPerfCounter(u32 counterId, u32 index);
  Result InsertMarker(VideoDevice*, u32 marker);  // marker: kind << 28 | value
  Result Start(VideoDevice*, std::span<SurfaceBase* const> buffers, u32 bytes);
  Result Pause(VideoDevice*);
  Result Resume(VideoDevice*);
  Result Stop(VideoDevice*);
  u32 ReadWritePointer(VideoDevice*, u32 engine);
  u32 GetEngineCount(VideoDevice*) const;
  u32 GetArrayCount(VideoDevice*) const;
};

}  // namespace roz
