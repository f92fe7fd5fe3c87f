#pragma once

#include <memory>

#include "vp/processor/stabilisation/histogram_analyzer.h"
#include "vp/processor/stabilisation/statistics_pass.h"
#include "vp/processor/stabilisation/vector_field.h"

namespace roz {

class TwoPassShaderFilter;

// Measures how a picture moves, for stabilisation and for noise removal. The GPU works out by
// itself where to look in each size of the picture, so that the CPU only reads the end, one picture
// late. Noise removal gets the vectors of the full picture and needs no CPU at all.
class MotionStatisticsFilter : public RootObject {
 public:
  MotionStatisticsFilter();
  ~MotionStatisticsFilter() override;

  // Nothing happens while nobody wants the results, and with pictures that aren't NV12 or tiny.
  Result Run(VideoDevice*, VideoResource* picture, StabilizationParams&, bool reset);

  // As in StatisticsPass. `dense`: all of the picture in small blocks.
  Result RunLevel(VideoDevice*, VideoResource* results, VideoResource* picture, i32 level,
                  bool reset, bool standalone, bool predictFromModel, bool dense);

  // What StabilizationParams say of levels and results ends here.
  void ReleaseResources(VideoDevice*);

 private:
  struct Demand {
    bool stabilises = false, denoises = false;
    bool staysReady = false;  // goes on without anybody
  };
  static Demand GetDemand(const VideoDevice&);

  bool IsSimple(VideoDevice*);
  Result SetUp(VideoDevice*, const LevelOptions&);
  Result SearchLevels(VideoDevice*, bool reset);
  Result PredictPlaces(VideoDevice*, u32 level);  // by the GPU
  Result ComputePlaces(VideoDevice*, u32 level);  // by the CPU
  Result WritePlaces(VideoDevice*, u32 level);
  Result Analyze(VideoDevice*, const VideoResource& picture, StabilizationParams*, bool reset,
                 bool reportsShake);
  Result RefineVectors(VideoDevice*, VideoResource* picture);

  StatisticsPass simple_;  // instead of all that follows
  bool isSimple_ = false;

  PicturePyramid pyramid_;
  WorkSurface records_[StabilizationParams::kLevels];  // of the levels, and room for vectors
  VectorPredictor predictor_;
  CandidateList candidates_;
  std::vector<SearchEntry> places_;

  FrameAnalyzer frameAnalyzer_;
  HistogramAnalyzer motionAnalyzer_;
  BlockVectorField vectorField_;
  std::unique_ptr<TwoPassShaderFilter> smoother_;  // made when it is wanted
  bool isActive_ = false, refinesVectors_ = false;
};

}  // namespace roz
