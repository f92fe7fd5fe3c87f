#pragma once

#include <span>

#include "vp/processor/stabilisation/frame_analyzer.h"
#include "vp/processor/stabilisation/picture_pyramid.h"

namespace roz {

// What the camera's motion follows from: the finest search, and the bars and cuts that a small
// picture shows. Without such a picture, what the frame says of them stays.
Result DescribeFrame(VideoDevice*, PicturePyramid&, FrameAnalyzerBase&,
                     CameraMotionAnalyzer::Frame*);

// Measures how the camera moves, for the simple kind of stabilisation: the CPU reads what the GPU
// finds in each size of the picture before the next one is searched.
class StatisticsPass : public RootObject {
 public:
  static bool IsWanted(const VideoDevice&);

  // Nothing happens unless it is wanted, and with pictures that aren't NV12.
  Result Run(VideoDevice*, VideoResource* picture, StabilizationParams&, bool reset);

  // Searches a picture in the one before. A standalone call does that for a single level of the
  // picture, anew or, with `predictFromModel`, without the edges; `dense` has no meaning here.
  Result RunLevel(VideoDevice*, VideoResource* results, VideoResource* picture, i32 level,
                  bool reset, bool standalone, bool predictFromModel, bool dense);

  void ReleaseResources(VideoDevice*);

 private:
  Result SetUp(VideoDevice*, const LevelOptions&);
  Result SearchLevels(VideoDevice*, bool reset);
  Result Analyze(VideoDevice*, StabilizationParams*, bool reset);

  PicturePyramid pyramid_;
  FrameAnalyzerBase frameAnalyzer_;
  CameraMotionAnalyzer motionAnalyzer_;
  bool isActive_ = false;
};

// Searches two pictures, the second one in the first. `Pass`: this one or MotionStatisticsFilter.
template <typename Pass>
Result SearchPictures(VideoDevice* device, VideoResource* results,
                      std::span<VideoResource* const, 2> pictures, i32 level, bool predictFromModel,
                      bool dense) {
  Pass pass;
  Result result = kResultOk;
  for (VideoResource* const picture : pictures) {
    if (result != kResultOk) break;
    result = pass.RunLevel(device, results, picture, level, false, true, predictFromModel, dense);
  }
  pass.ReleaseResources(device);
  return result;
}

}  // namespace roz
