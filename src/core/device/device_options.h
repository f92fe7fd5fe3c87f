#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct BltProfilingOptions {
  u32 tossPoints = 0 /*1 no Blt, 0x20 no flip*/,
      profiling = 0 /*1 textures 2 x 2, 2 no filter, 4 mask 0*/;
};

// Direct3D 11 derives.
class DeviceOptions : public RootObject {
 public:
  u32 inputBufferCount = 0, bitstreamBufferType = 0, inverseTransformBufferType = 0, adtMode = 0,
      adtGartSurfaces = 0, h264Level51Mode = 0;
  bool disableRenaming = false, useIntermediateBuffers = false, preissueBlt = false,
       familyFlag = false, delayedCreate = false;
  u32 tossPoints = 0, profiling = 0, captureWord = 0, statisticsFlags = 0,
      decodePerformanceMode = 0;
  virtual Result Initialize(DeviceShell&);
  virtual Result LoadSettings(DeviceShell&);
  bool IsFeatureEnabled(const DeviceShell&) const;  // word copies
  u32 GetSurfaceCreationFlags(const DeviceShell&) const;
  u32 GetSurfaceUsage(const DeviceShell&) const;  // of GpuFamilyCaps
  bool NeedsTrailerCommand(const DeviceShell&) const;
  u32 GetCommandAlignment(const DeviceShell&) const;
};

u32 ChooseH264Level51Mode(const DeviceShell&);

}  // namespace roz
