#pragma once

#include <span>
#include <vector>

#include "core/float_rect.h"
#include "vp/processor/stabilisation/motion_tuning.h"

// Finds the few motions that explain how the blocks of a picture have moved. Positions are parts of
// the picture's width, from its middle on.
namespace roz {

struct MotionBlock {
  bool isValid = false;
  f32 x = 0, y = 0;                // the block's middle,
  f32 xMatched = 0, yMatched = 0;  // and where it is in the other picture
  i32 vectorX = 0, vectorY = 0;    // the same in half pixels
  f32 weight = 0;                  // how sure that is
  u32 label = 1;                   // bit of the model that it belongs to
  f32 residual = 0;                // squared distance from what that model says
};

// A picture that is moved, turned and scaled.
struct SimilarityModel {
  f32 tx = 0, ty = 0;
  f32 m00 = 1, m10 = 0, m01 = 0, m11 = 1;
  f32 scale = 1, angle = 0;

  f32 GetSquaredError(const MotionBlock&) const;
  // A point of a picture whose height differs by `proportion` from that of the model's.
  FloatPoint Move(FloatPoint, f32 proportion) const;
};

// Weighted moments of blocks, for the best model of them.
struct ModelSums {
  u32 strongCount = 0;
  f32 w = 0, x = 0, y = 0, u = 0, v = 0;
  f32 xx = 0, yy = 0, xy = 0, ux = 0, uy = 0, vx = 0, vy = 0;

  void Add(const MotionBlock& block) { Add(block, block.weight, 1); }
  void Remove(const MotionBlock& block) { Add(block, -block.weight, -1); }

 private:
  void Add(const MotionBlock&, f32 weight, i32 count);
};

SimilarityModel SolveSimilarity(const ModelSums&);  // with a single strong block it only moves

inline constexpr u32 kMotionModels = 4, kMotionValues = 4;

// Of one model in one frame.
struct MotionModelResult {
  f32 values[kMotionValues] = {};  // change of scale, angle, x and y
  f32 weight = 0;
  u32 count = 0;             // strong blocks
  bool isUnstable = false;   // too many blocks don't fit
  bool isSupported = false;  // by enough blocks
};

struct MotionEstimate {
  MotionModelResult models[kMotionModels];
  u32 modelCount = 1;
  f32 totalWeight = 0;
};

ModelSums AccumulateModelSums(std::span<const MotionBlock>, u32 labelMask);

// Fits a model to its blocks until the rest agrees with it. `fit` makes the model of some sums.
template <typename Fit>
MotionModelResult RefitModel(std::span<MotionBlock>, u32 labelMask, u32 width, const MotionTuning&,
                             f32* totalWeight, const Fit& fit);

// Takes out the blocks that are too far from the model. false: there was none.
bool RejectOutliers(std::span<MotionBlock>, const SimilarityModel&, u32 labelMask, u32 width,
                    const MotionTuning&, ModelSums*);

template <typename Fit>
MotionModelResult RefitModel(std::span<MotionBlock> blocks, u32 labelMask, u32 width,
                             const MotionTuning& tuning, f32* totalWeight, const Fit& fit) {
  const PerfTimer timer;
  MotionModelResult result;
  ModelSums sums = AccumulateModelSums(blocks, labelMask);
  *totalWeight += sums.w;
  const u32 mostPasses = GetMostRefits(tuning, u32(blocks.size()));
  SimilarityModel model;
  u32 passes = 0;
  do {
    model = fit(sums);
    result.weight = sums.w;
    result.count = sums.strongCount;
    result.isSupported = sums.w > f32(blocks.size()) * tuning.minSupport;
    result.isUnstable = RejectOutliers(blocks, model, labelMask, width, tuning, &sums);
    ++passes;
  } while (result.isUnstable && result.isSupported && passes < mostPasses);
  if (tuning.costs != nullptr) tuning.costs->refits.Add(timer, u64(blocks.size()) * passes);
  if (result.isUnstable) return result;
  result.values[0] = model.scale - 1;
  result.values[1] = model.angle;
  result.values[2] = model.tx;
  result.values[3] = model.ty;
  return result;
}

// Remembers where the blocks of the last picture belonged.
class MotionModelEstimator {
 public:
  // With several models the first one is the picture that stands still.
  MotionEstimate Estimate(std::span<MotionBlock>, u32 width, u32 modelCount, const MotionTuning&);
  void Reset() { previous_.clear(); }

 private:
  void SeedModels(std::span<const MotionBlock>, u32 width, u32 count, SimilarityModel*) const;
  bool LabelBlocks(std::span<MotionBlock>, u32 width, u32 count, const SimilarityModel*,
                   f32 dataFactor, f32 priorVariance) const;

  std::vector<MotionBlock> previous_;
};

}  // namespace roz
