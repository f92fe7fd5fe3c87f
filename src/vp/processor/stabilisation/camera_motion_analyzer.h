#pragma once

#include <vector>

#include "core/forward.h"
#include "core/root_object.h"
#include "vp/processor/stabilisation/camera_path.h"
#include "vp/processor/stabilisation/motion_models.h"
#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {

// What the GPU found for a block.
struct BlockMatchRecord {
  i32 costs[3] = {};             // of the best matches, rising
  i32 limitFlag = 0;             // the search ended at its limit
  i32 vectorX = 0, vectorY = 0;  // half pixels
  i32 x = 0, y = 0;              // the block's middle in its level
};
static_assert(sizeof(BlockMatchRecord) == 32);

// Where the GPU shall look for a block.
struct SearchEntry {
  i32 x = 0, y = 0, dx = 0, dy = 0;
};

// Works out how the camera moves, from what the GPU found in pictures of several sizes, and how to
// move the pictures against it. From the coarsest level down, ReadLevel takes what was found, which
// says where to look in the next one; in the end comes Run.
class CameraMotionAnalyzer : public RootObject {
 public:
  struct Frame {
    VideoResource* const* results = nullptr;  // by level
    const PyramidLevel* levels = nullptr;
    u32 firstLevel = 0, lastLevel = 0;
    bool isReset = false;
    bool hasBars = false, areBarsSure = false;  // black ones, above and below or beside
    u32 sceneValue = 0;
    bool reportsShake = false;  // HistogramAnalyzer only
  };
  Result Run(VideoDevice*, const Frame&, StabilizationParams*);

  // With `fitsModel`, one motion is fitted to all blocks. Results that aren't there yet are no
  // motion.
  Result ReadLevel(VideoDevice*, VideoResource* results, const PyramidLevel&, bool fitsModel);

  // Entries for a level, out of the last one that was read: `previous`. Null: there is none. The
  // level itself: only its grid, with one more row and column.
  std::vector<SearchEntry> BuildSearchTable(PyramidLevel*, const PyramidLevel* previous) const;

  void Release();  // forgets everything

  // Of the last 500 frames, where a tuning tool has them collected.
  const MotionCosts& GetCosts() const { return lastCosts_; }

 protected:
  struct ReadOptions {
    bool compressesCosts = false, capsConfidence = false;
    bool leavesBorders = false;  // blocks near the edge count for nothing
    f32 marginX = 0, marginY = 0;
    f32 (*histogram)[64] = nullptr;  // of the vectors, by row and column + 32
  };

  virtual ReadOptions GetReadOptions(f32 /*marginX*/, f32 /*marginY*/) {
    return {.compressesCosts = true};
  }
  virtual u32 GetLockFlags(const VideoDevice&) const { return 0; }
  virtual void Analyze(VideoDevice*, const Frame&, StabilizationParams*);
  virtual u32 GetDelay(const StabilizationParams& params) const { return u32(params.centreIndex); }

  Result ReadBlockResults(VideoDevice*, VideoResource* results, const PyramidLevel&, u32 firstBlock,
                          const ReadOptions&);
  CameraPath::Frame DescribeFrame(const Frame&, const MotionEstimate&,
                                  const StabilizationParams&) const;

  MotionTuning tuning_;
  f32 zoom_ = 1;
  u32 width_ = 0;  // of the full picture
  std::vector<MotionBlock> blocks_;
  SimilarityModel levelModel_;
  MotionModelEstimator estimator_;
  CameraPath path_;

 private:
  void FitLevelModel(u32 width);

  size_t blockCapacity_ = 0;
  MotionCosts costs_, lastCosts_;
  u32 costFrames_ = 0;
};

}  // namespace roz
