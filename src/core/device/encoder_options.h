#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// From shell->featureDefaults (numbers: its features) and settings.
class XepEncodeOptions : public RootObject {
 public:
  Result Initialize(VideoDevice*);
  bool hevcAvailable = false /*1*/, h264Available = false /*2*/, qmcFlag = false /*3*/,
       qmc2Flag = false /*4*/, qmc3Flag = false /*5*/, smibs = false, commandDump = false,
       logDump = false;
  u32 worstCaseOutputs = 3, feedbackRingSize = 16, capabilityWordV = 0 /*rate A*/,
      capabilityWordH = 0 /*rate B*/, instance = 0 /*selected target*/;
  bool inputTiling = false /*6*/, pictureStatistics = false /*18*/, option19 = true /*19*/,
       aswAvailable = false /*20*/, multiSlice = false /*21*/, qpMap = false /*22*/;
  bool encodes8K = false /*23*/, localMemory = false /*24*/, resourceSetOptOut = false /*26*/,
       fifthMethod = false /*27*/, thirdMode = false /*28*/, largePictureStatistics = false /*29*/;
};

class LegacyHevcEncodeOptions : public RootObject {
 public:
  Result Initialize(VideoDevice*);  // asks the factory for FamilyFeatureFlags
  bool hevcEncEnabled = false, commandModel = false, commandDump = false, logDump = false,
       chromaWorkaround = false, tilingForm = false;
  u32 worstCaseNumOutputs = 8;
};

}  // namespace roz
