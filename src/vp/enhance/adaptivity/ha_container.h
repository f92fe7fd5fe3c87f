#pragma once

#include <memory>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/resource/work_surface.h"
#include "core/root_object.h"

namespace roz {

class HaBlockinessAnalyser;
class HaMnrFilter;
class HaNoiseFilter;

// Takes out blocks, mosquito noise and false contours, as much as a picture needs. Each stage reads
// what the one before wrote.
class HaContainer : public RootObject {
 public:
  HaContainer();
  ~HaContainer() override;
  void ReleaseResources(VideoDevice*);

  // The first half of a frame; the flags say which stages it has.
  Result Analyze(VideoDevice*, VideoResource* picture, const FloatRect&, FloatPoint, bool blocks,
                 bool mosquitoNoise, bool falseContours);
  // The second half. Fails without the first.
  Result Render(VideoDevice*, VideoResource* toLuma, VideoResource* toChroma,
                VideoResource* fromLuma, VideoResource* fromChroma, const FloatRect&, FloatPoint);
  // Lends a surface to the next Render, which takes it for what lies between two stages if it is
  // like the pictures.
  void SetIntermediate(VideoResource* surface) { lent_ = surface; }

 private:
  Result RunStages(VideoDevice*, VideoResource* toLuma, VideoResource* toChroma,
                   VideoResource* fromLuma, VideoResource* fromChroma, const FloatRect&,
                   VideoResource* lent);

  bool hasBlocks_ = false, hasNoise_ = false, hasContours_ = false;
  bool isAnalyzed_ = false;
  std::unique_ptr<HaBlockinessAnalyser> blocks_;
  std::unique_ptr<HaMnrFilter> noise_;
  std::unique_ptr<HaNoiseFilter> contours_;
  VideoResource* lent_ = nullptr;
  WorkSurface between_;  // two stages
  WorkSurface placed_;   // the whole result, where the picture moves
};

}  // namespace roz
