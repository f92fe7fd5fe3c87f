#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class IntermediateSurfaces;
class SurfaceRing;
struct StabilizationParams;

// The first step of the video processor: makes a frame of the main stream's current field, in the
// best way that the GPU, the samples and the user allow, and finds out on the way what film the
// fields come from, how noisy the picture is and how the camera moved. A progressive picture is
// only copied, if that.
class DeinterlaceStage : public RootObject {
 public:
  DeinterlaceStage();
  ~DeinterlaceStage() override;

  Result Initialize(VideoDevice*);
  void Release(VideoDevice*);

  // Draws to the stream's place in *output. Without `toOutput` the picture keeps its place and
  // size, and *output may become the source itself.
  Result Run(VideoDevice*, ProcessingObjectCache&, DenoiseEstimatorHolder&, VideoResource** output,
             bool toOutput, StreamDesc&, StabilizationParams*);
  void ForgetFrames(VideoDevice*, ProcessingObjectCache&);

  VideoResource* GetIntermediateSurface(VideoDevice*, const StreamDesc&);  // or null

 private:
  struct Frame;
  struct Canvas;
  static constexpr u32 kModes = 6;

  Deinterlacer* ChooseDeinterlacer(const Frame&);
  void ChooseContrast(Frame&);
  Result Deinterlace(Frame&, Deinterlacer&);
  // `isLikeSource`: the frame is needed as a whole before it reaches the output.
  Result ChooseCanvas(Frame&, Deinterlacer&, VideoResource* output, bool isLikeSource, Canvas*);
  Result RenderField(Frame&, Deinterlacer&, const PassFieldTable&, const FloatRect&,
                     const FloatPoint&);
  Result CopyLastRows(const Frame&, VideoResource* to);
  void Denoise(Frame&, PassFieldTable*);
  Result PassOn(Frame&);
  Result MeasureMotion(Frame&, VideoResource* picture);
  Result RunContrast(Frame&, VideoResource* picture, u32 modes);
  void DetectFrameCadence(Frame&, VideoResource* picture);

  std::unique_ptr<Deinterlacer> deinterlacers_[kModes];  // by mode; none for 0
  std::unique_ptr<CadenceDetectionFilter> cadenceFilter_;
  std::unique_ptr<MotionStatisticsFilter> motionStatistics_;  // may be null
  std::unique_ptr<SilverDcFilter> contrast_;                  // made when it is wanted
  std::unique_ptr<IntermediateSurfaces> resources_;

  // Films in frames at 60 Hz
  std::unique_ptr<SurfaceRing> history_;
  u32 fastFrameCount_ = 0;
  bool isCadenceKnown_ = false;
};

// Phases of a film count from 1: five with 3:2 pulldown, two with 2:2.
u32 WrapCadencePhase(u32 cadenceId, u32 phase);

}  // namespace roz
