#pragma once

#include "platform/types.h"

namespace roz {

// What both codecs derive from their properties in the same way. Values that only the firmware
// understands keep the names of the properties.

// How many bits pictures get.
struct RateControlBlock {
  u32 method = 0;  // 3: constant, the peak rate is the target rate
  u32 limit = 0;
  u32 qpAdaptMode = 0, percent = 0, qp = 0;
  u32 statisticsMode = 0;
  u32 qpAdaptStrength = 0;
};
static_assert(sizeof(RateControlBlock) == 28);

// The same for a temporal layer.
struct LayerRateBlock {
  u32 targetBitrate = 0, peakBitrate = 0;  // bits per second
  u32 frameRateNumerator = 0, frameRateDenominator = 0;
  u32 bufferSize = 0;  // bits
  u32 targetBitsPerPicture = 0;
  u32 peakBitsPerPicture = 0, peakBitsFraction = 0;  // of 2^32
};
static_assert(sizeof(LayerRateBlock) == 32);

struct LayerQpBlock {
  u32 qpIntra = 0, qpInter = 0;
  u32 minQpIntra = 0, maxQpIntra = 0, minQpInter = 0, maxQpInter = 0;
  u32 limitValue = 0;
  u32 optionA = 0, layerFlagB = 0, layerFlagC = 0;
};
static_assert(sizeof(LayerQpBlock) == 40);

// What the firmware hears first.
struct SessionInitRecord {
  u32 codedWidth = 0, codedHeight = 0;
  u32 widthPadding = 0, heightPadding = 0;  // how much of them is not the picture's
  u32 secondPictureMode = 0;                // 0, 1, 2, 4
  bool sessionInitFlag = false;
  bool modeFlag = false;  // H.264 only
};

// Which default tables the firmware works with, and how. Only the firmware knows the lettered
// options, here and below.
struct TableConfig {
  u32 optionA = 0;
  u32 hasHighMode = 0;  // `mode` is 4 or more
  u32 optionE = 0, optionB = 0, optionC = 0, optionD = 0;
  u32 mode = 0;  // 0 to 8
};

struct TableParams {
  u32 optionF = 0, optionG = 0, highBitDepth = 0, optionH = 0;
};

// Parts of the VUI, which applications may set. What they hold goes into the SPS as it is.
struct VuiAspectRatio {
  bool isPresent = false;
  u32 code = 0, width = 0, height = 0;
};

struct VuiOverscan {
  bool isPresent = false;
  u32 isAppropriate = 0;
};

struct VuiVideoSignal {
  bool isPresent = false;
  u32 format = 0, isFullRange = 0, hasColorDescription = 0;
  u32 primaries = 0, transfer = 0, matrix = 0;
};

struct VuiChromaLocation {
  bool isPresent = false;
  u32 topField = 0, bottomField = 0;
};

}  // namespace roz
