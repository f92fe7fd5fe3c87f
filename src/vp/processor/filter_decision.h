#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct StabilizationParams;

// What the chain of filters does with a frame.
struct FilterDecision {
  bool denoises = false;
  bool changesColors = false, usesColorTable = false;  // the latter on the earliest family
  bool isAdaptive = false, removesBlocks = false, removesMosquitoNoise = false,
       removesFalseContours = false;
  bool removesScaledNoise = false;  // what enlarging makes visible
  bool correctsChroma = false;
  bool sharpens = false, sharpensByRange = false;
  bool raisesContrast = false, appliesGamma = false;
  bool hasModernContrast = false;  // the filter for both; the earliest family has another one
  bool stabilises = false;
  u32 frameRateVersion = 0;  // of the frame-rate conversion; 0: none

  bool HasStage() const;         // that changes single pictures before contrast and gamma
  bool ChangesPictures() const;  // one by one
  bool HasAny() const;
};

// A processor that somebody suspended keeps only a few stages.
FilterDecision DecideFilterChain(VideoDevice*, const StreamDesc&, bool allowsGamma,
                                 bool isSuspended);
u32 SelectFrcMode(VideoDevice*, const StreamDesc&);  // 0, 1 or 2

// For the next frame, with the user's settings. What was measured must be measured again.
void ResetPassState(VideoDevice*, StabilizationParams*);

}  // namespace roz
