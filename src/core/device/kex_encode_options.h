#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

enum KexMode : u32 { kKexFull = 1, kKexSvc = 2, kKexEntropy = 4, kKexDisplay = 8 };

// Limits and switches of the older H.264 encoder on this device: as the kernel driver and the GPU
// family offer them, with the registry's changes.
class KexEncodeOptions : public RootObject {
 public:
  Result Initialize(VideoDevice*);  // reads the device's decodeCapsQuery, fills its kexLimits

  u32 numInstances = 0;
  u32 modeMask = 0;  // KexMode bits
  u32 minOutputsFull = 0, numFeedbackFull = 0;
  u32 minOutputsEntropy = 0, numFeedbackEntropy = 0;
  u32 minOutputsDisplay = 0, numFeedbackDisplay = 0, numTasksDisplay = 0;
  u32 videoClocks[2] = {};  // where the driver lists none
  u32 refTilingFormat = 1, extraFeedbackSize = 0;

  bool enginePowerFlag = false, disablePowerControl = false, contextBasedPowerManagement = false;
  bool capsFlag = false;
  bool twoPipeModeDisabled = false, mbOffloadingDisabled = false, reservedVmCacheDisabled = false;
  bool enforceHrd = false, enableAsw = true, hasAsw = false;  // copies of the input
  bool enableYuvCopy = false, yuvCopyEnable = false;
  u32 bigSwOptimizationMode = 0;
  bool bigSwOptimizationP2 = false;

  // For tests and diagnostics.
  u32 tossPoints = 0;
  bool disableTaskSubmission = false, enableIbDumping = false, enableIbPlayback = false;
  bool firmwareStatsDump = false;
  const char* firmwareStatsDumpPath = nullptr;
  // Options of the engine whose numbers are unknown. No engine is known to have them.
  bool singleInstance = false, localMode = false, engineOption = false, secondEngine = false;
  bool takesSwizzleModes = false;  // in place of tilings

 private:
  void ReadEncoder(const GpuKexEncoder&);
  void ReadSettings(const VideoDevice&);
};

}  // namespace roz
