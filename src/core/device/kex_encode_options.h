#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class KexEncodeOptions : public RootObject {
 public:
  Result Initialize(VideoDevice*);  // reads decodeCapsQuery and engineParameters of the device
  u32 numInstances = 0, modeMask = 0 /*1 Full, 2 SVC, 4 Entropy, 8 Display*/, minOutputsFull = 0,
      numFeedbackFull = 0, minOutputsEntropy = 0, numFeedbackEntropy = 0;
  u32 minOutputsDisplay = 0, numFeedbackDisplay = 0, numTasksDisplay = 0, engineValueA = 0,
      engineValueB = 0, refTilingFormat = 1, extraFeedbackSize = 0, tossPoints = 0;
  bool disableTaskSubmission = false, enableIbDumping = false, enableIbPlayback = false,
       enginePowerFlag = false, engineFlagB = false, engineFlagC = false;
  bool disablePowerControl = false, enforceHrd = false, enableYuvCopy = false, capsFlag = false,
       contextBasedPowerManagement = false;
  bool twoPipeModeDisabled = false, mbOffloadingDisabled = false, reservedVmCacheDisabled = false;
  bool engineFlagD = false, engineFlagE = false, engineFlagF = false, engineFlagG = false,
       yuvCopyEnable = false, enableAsw = true;
  bool firmwareStatsDump = false;
  const char* firmwareStatsDumpPath = nullptr;
  u32 bigSwOptimizationMode = 0;
  bool bigSwOptimizationP2 = false, clockRaised = false;
  bool singleInstance = false, localMode = false, engineOption = false, secondEngine = false,
       takesSwizzleModes = false;
};

}  // namespace roz
