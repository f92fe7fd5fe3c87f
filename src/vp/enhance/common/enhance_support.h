#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

enum class EnhanceStage : u8 {
  Denoise,
  TemporalDenoise,
  HolisticAdaptivity,
  MosquitoNoise,
  Detail,
  LegacyDetail,
  ArtefactRemoval,
  MultiScaleDetail,
  Color,
  FleshTone,
  ChromaCorrector,
  Contrast,
  HistogramContrast,
  StaticGamma,
  CameraShake,
  FrameRateV1,
  FrameRateV2
};

// Whether the GPU has the programs of a stage. Without them it must stay off: a stage that fails
// fails the picture.
bool HasEnhancePrograms(const VideoDevice&, EnhanceStage);

}  // namespace roz
