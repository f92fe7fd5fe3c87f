#pragma once

#include "vp/processor/color/color_area.h"
#include "vp/processor/color/skin_tone_model.h"

namespace roz {

// Learns from the pictures what skin looks like, and makes a table over all chroma pairs that pulls
// colours there. The GPU measures each picture and keeps the model; for tuning, the CPU may keep it
// out of the measures of the picture before.
class FleshtoneEnhancer {
 public:
  FleshtoneEnhancer();

  // The table has 256 by 256 elements of two bytes; a strength of 0 to 1.
  Result Process(VideoDevice*, SurfaceBase* table, SurfaceBase* chroma, SurfaceBase* luma,
                 const ColorArea&, f32 strength);
  void Release();  // forgets everything

 private:
  Result Prepare(VideoDevice*, const ColorArea&);
  Result CreateSurfaces(VideoDevice*);
  Result Measure(VideoDevice*, SurfaceBase* chroma, SurfaceBase* luma, const ColorArea&,
                 SurfaceBase* histograms, u32 scale);
  Result UpdateModelOnGpu(VideoDevice*, SurfaceBase* histograms, u32 scale);
  Result UpdateModelOnCpu(VideoDevice*, const WorkSurface& histograms, u32 scale);
  Result MakeTable(VideoDevice*, SurfaceBase* table, SurfaceBase* histograms, u32 scale,
                   f32 strength);

  ShaderPass measurePass_, histogramPass_, modelPass_, tablePass_;
  WorkSurface measures_;
  WorkSurface histograms_[2];  // in turns
  u32 next_ = 0;               // of them
  WorkSurface curves_[3], peaks_[2], lumaFactor_;
  u32 width_ = 0, height_ = 0;  // 0: nothing is there
  SkinToneModel model_;         // the CPU's
};

}  // namespace roz
