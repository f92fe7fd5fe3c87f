#pragma once

#include <array>

#include "core/float_rect.h"
#include "shader/operations/shader_pass.h"

namespace roz {

// Finds the black bars around a small NV12 picture and notices cuts. The GPU looks at one picture
// while the CPU reads what it found in the one before.
class FrameAnalyzerBase : public RootObject {
 public:
  static constexpr u32 kMaxWidth = 256, kMaxHeight = 128;
  static constexpr u32 kNewScene = 1023;

  FrameAnalyzerBase();

  virtual Result Analyze(VideoDevice*, VideoResource* picture);
  virtual void ReleaseResources(VideoDevice*);

  bool HasClearEdges() const { return isValid_ && hasClearEdges_; }  // the picture's own count too
  virtual bool AreBarsSure() const { return HasClearEdges(); }
  bool IsLetterboxed() const { return isValid_ && isLetterboxed_; }  // by bars of equal size
  FloatRect GetContentRect() const;  // between the bars; its last column and row belong to it
  FloatRect GetFrameRect() const;    // the same for the whole picture
  u32 GetSceneValue() const { return sceneValue_; }  // how new the picture is, up to kNewScene

 protected:
  enum Edge { kLeft, kRight, kTop, kBottom, kEdges };
  using Edges = std::array<i32, kEdges>;

  i32 width_ = 0, height_ = 0;
  Edges content_ = {};
  bool hasClearEdges_ = false, isLetterboxed_ = false, isValid_ = false;
  u32 luma_ = 0;  // mean

 private:
  Result CreateResources(VideoDevice*, const VideoResource& picture);
  Result SetUpPasses(VideoDevice*);
  Result RunPasses(VideoDevice*, SurfaceBase* luma);
  Result ReadEdges(VideoDevice*, const WorkSurface& map, u32 flags, Edge first, bool* areClear);
  Result ReadStatistics(VideoDevice*, u32 flags);
  bool HasEqualBars(const VideoDevice&) const;
  void UpdateScene(const VideoDevice&, u32 variance);

  ShaderPass rowSums_, columnSums_, rowEdges_, columnEdges_;
  WorkSurface columnStatistics_;
  struct Output {
    WorkSurface rowStatistics, rowMap, columnMap;
  } outputs_[2];
  u32 turn_ = 0;  // which of them comes next
  bool areRowsClear_ = false, areColumnsClear_ = false;

  struct Look {
    i32 mean = 0, deviation = 0;
  } previous_[2];
  bool hasPrevious_ = false;
  u32 sceneValue_ = kNewScene;
};

// The same over time: reports bars once they have been there for a while, alike on both sides and
// around a picture of a usual shape, and then doesn't let them go for a single picture.
class FrameAnalyzer : public FrameAnalyzerBase {
 public:
  Result Analyze(VideoDevice*, VideoResource* picture) override;
  void ReleaseResources(VideoDevice*) override;
  bool AreBarsSure() const override { return isValid_; }

 private:
  void Track(const VideoDevice&);
  void SmoothEdges(const VideoDevice&);

  struct History {
    i32 samples[kEdges][10] = {};
    f32 averages[kEdges][30] = {};
    u32 sampleCount = 0, averageCount = 0;
    f32 score = 0;  // how sure the bars are, up to 1
    bool isLocked = false;
    Edges held = {};
  } history_;
};

}  // namespace roz
