#pragma once

#include "platform/types.h"

namespace roz {

// What a frame of commands does, as the host hears it at the frame's end: the bits that
// CommandBatch::SetJobTagBit takes.
enum JobTag : u8 {
  kTagNone = 0,  // bit 0 is nobody's

  kTagDecode = 4,
  kTagDirectDecode = 5,
  kTagAlternateDirectDecode = 6,
  kTagRegisterJob = 7,

  // Deinterlacing
  kTagFieldDifferences = 12,
  kTagBob = 14,
  kTagMa1 = 15,
  kTagMa2 = 16,
  kTagCaf7y = 17,
  kTagMotionMap = 29,
  kTagFieldWindow = 41,

  // Scaling, conversion, composition
  kTagCubicScaling = 21,
  kTagComposeToYuv = 23,
  kTagCompose = 24,
  kTagGamma = 25,
  kTagScaler = 45,

  // Colours and contrast
  kTagContrastDraw = 18,
  kTagHues = 19,
  kTagBlueStretch = 26,
  kTagContrast = 40,
  kTagColorEnhancement = 42,

  // Noise, detail, what coding left
  kTagDenoise = 13,
  kTagSharpen = 20,
  kTagMosquitoMap = 27,
  kTagBlockMap = 28,
  kTagSpectralDenoise = 33,
  kTagDenoiseAlongMotion = 34,
  kTagDetail = 35,
  kTagMeasureNoise = 36,
  kTagMosquitoNoise = 37,
  kTagDeblock = 38,
  kTagContours = 39,

  // Motion of the whole picture
  kTagSmallBlockSearch = 22,
  kTagStabilisation = 30,
  kTagFuseFrames = 31,
  kTagSmoothSurface = 43,
  kTagSceneChange = 44
};

}  // namespace roz
