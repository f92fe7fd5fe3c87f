#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct BltProfilingOptions {
  u32 tossPoints = 0;  // 1 no Blt, 0x20 no flip
  u32 profiling = 0;   // 1 textures of 2 x 2, 2 no filter, 4 mask 0
};

// How the decoder keeps its buffers on this device. Defaults suit all; the registry changes them.
class DecodeBufferOptions : public RootObject {
 public:
  virtual Result Initialize(DeviceShell&);
  virtual Result LoadSettings(DeviceShell&);

  // What the GPU family says of the decoder's surfaces and commands.
  bool CopiesWordsWithCpu(const DeviceShell&) const;
  u32 GetSurfaceCreationFlags(const DeviceShell&) const;
  u32 GetSurfaceUsage(const DeviceShell&) const;
  bool NeedsTrailerCommand(const DeviceShell&) const;
  u32 GetCommandAlignment(const DeviceShell&) const;  // words; 0: none

  u32 inputBufferCount = 0;
  u32 bitstreamBufferType = 0, inverseTransformBufferType = 0;  // 0 to 2
  u32 adtMode = 0 /*0 to 2*/, adtGartSurfaces = 0;
  u32 h264Level51Mode = 0, decodePerformanceMode = 0;
  bool disableRenaming = false, useIntermediateBuffers = false, preissueBlt = false;
  bool delayedCreate = false;
  u32 tossPoints = 0, captureWord = 0, statisticsFlags = 0;

 private:
  bool isInitialized_ = false;
};

u32 ChooseH264Level51Mode(const DeviceShell&);

}  // namespace roz
