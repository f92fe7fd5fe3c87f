#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// What encoders of the newer firmware interface may do.
struct XepFeatures {
  bool hevcAvailable = false, h264Available = false;
  bool qmcFlag = false, qmc2Flag = false, qmc3Flag = false;
  bool encodes8K = false, aswAvailable = false, multiSlice = false, qpMap = false;
  bool inputTiling = false, localMemory = false;
  bool pictureStatistics = false, largePictureStatistics = false;
  bool resourceSetOptOut = false, fifthMethod = false, thirdMode = false, prefersOwnSwizzle = true;
  u32 capabilityWordV = 0, capabilityWordH = 0;  // rates
};

// The same on this device: as its GPU offers it, with the registry's changes.
class XepEncodeOptions : public RootObject, public XepFeatures {
 public:
  Result Initialize(VideoDevice*);

  u32 worstCaseOutputs = 3, feedbackRingSize = 16;
  u32 instance = 0;  // of the encoder block

  bool logDump = false;
};

// The same for the older HEVC encoder.
class LegacyHevcEncodeOptions : public RootObject {
 public:
  Result Initialize(VideoDevice*);

  bool hevcEncEnabled = false, tilingForm = false, chromaWorkaround = false;
  u32 worstCaseNumOutputs = 8;
  bool logDump = false;
};

}  // namespace roz
