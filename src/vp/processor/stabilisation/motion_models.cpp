#include "vp/processor/stabilisation/motion_models.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "core/float_rect.h"

namespace roz {
namespace {

constexpr f32 kStrong = 0.05f;

bool Belongs(const MotionBlock& block, u32 labelMask) {
  return block.isValid && (block.label & labelMask) != 0;
}

// e to the power of -x, or 0 for what hardly counts. It is asked for each pair of blocks.
f32 GetDecay(f32 x) {
  constexpr u32 kEntries = 3200;
  constexpr f32 kStep = 0.000625f;  // up to 2
  static const std::array<f32, kEntries> table = [] {
    std::array<f32, kEntries> values;
    for (u32 i = 0; i < kEntries; ++i) values[i] = f32(std::exp(-f64(f32(i) * kStep)));
    return values;
  }();
  if (!(x >= 0 && x < f32(kEntries) * kStep)) return 0;
  return table[std::min(u32(x / kStep), kEntries - 1)];
}

}  // namespace

// --- One model

f32 SimilarityModel::GetSquaredError(const MotionBlock& block) const {
  const f32 dx = block.xMatched - (tx + m00 * block.x + m01 * block.y);
  const f32 dy = block.yMatched - (ty + m10 * block.x + m11 * block.y);
  return dx * dx + dy * dy;
}

FloatPoint SimilarityModel::Move(FloatPoint point, f32 proportion) const {
  const f32 y = point.y * proportion;
  return {tx + m00 * point.x + m01 * y, (ty + m10 * point.x + m11 * y) / proportion};
}

void ModelSums::Add(const MotionBlock& block, f32 weight, i32 count) {
  const f32 bx = block.x, by = block.y, bu = block.xMatched, bv = block.yMatched;
  if (block.weight > kStrong) strongCount += u32(count);
  w += weight;
  x += weight * bx;
  y += weight * by;
  u += weight * bu;
  v += weight * bv;
  xx += weight * bx * bx;
  yy += weight * by * by;
  xy += weight * bx * by;
  ux += weight * bu * bx;
  uy += weight * bu * by;
  vx += weight * bv * bx;
  vy += weight * bv * by;
}

SimilarityModel SolveSimilarity(const ModelSums& s) {
  constexpr f32 kTooSmall = 0.0001f;
  SimilarityModel model;
  if (!(s.w > 0)) return model;
  const f32 xx = s.xx * s.w - s.x * s.x, yy = s.yy * s.w - s.y * s.y, xy = s.xy * s.w - s.x * s.y;
  if (s.strongCount >= 2 && std::fabs(xx) > kTooSmall && std::fabs(yy) > kTooSmall) {
    const f32 ux = s.ux * s.w - s.u * s.x, uy = s.uy * s.w - s.u * s.y;
    const f32 vx = s.vx * s.w - s.v * s.x, vy = s.vy * s.w - s.v * s.y;
    const f32 d1 = xx - xy * xy / yy, d2 = yy - xy * xy / xx;
    const bool isSolvable1 = std::fabs(d1) > kTooSmall, isSolvable2 = std::fabs(d2) > kTooSmall;
    const f32 a11 = isSolvable1 ? (ux - uy * xy / yy) / d1 : 1;
    const f32 a12 = isSolvable2 ? (uy - ux * xy / xx) / d2 : 0;
    const f32 a21 = isSolvable1 ? (vx - vy * xy / yy) / d1 : 0;
    const f32 a22 = isSolvable2 ? (vy - vx * xy / xx) / d2 : 1;
    model.scale = std::hypot((a11 + a22) / 2, (a21 - a12) / 2);
    model.angle = std::atan2(a21 - a12, a11 + a22);
  }
  model.m00 = model.m11 = model.scale * std::cos(model.angle);
  model.m10 = model.scale * std::sin(model.angle);
  model.m01 = -model.m10;
  model.tx = (s.u - model.m00 * s.x - model.m01 * s.y) / s.w;
  model.ty = (s.v - model.m10 * s.x - model.m11 * s.y) / s.w;
  return model;
}

ModelSums AccumulateModelSums(std::span<const MotionBlock> blocks, u32 labelMask) {
  ModelSums sums;
  for (const MotionBlock& block : blocks) {
    if (Belongs(block, labelMask)) sums.Add(block);
  }
  return sums;
}

bool RejectOutliers(std::span<MotionBlock> blocks, const SimilarityModel& model, u32 labelMask,
                    u32 width, const MotionTuning& tuning, ModelSums* sums) {
  MotionBlock* worst = nullptr;
  f32 total = 0;
  u32 count = 0;
  for (MotionBlock& block : blocks) {
    if (!Belongs(block, labelMask)) continue;
    block.residual = model.GetSquaredError(block);
    if (worst == nullptr || block.residual > worst->residual) worst = &block;
    total += block.residual;
    ++count;
  }
  if (worst == nullptr) return true;
  if (std::sqrt(worst->residual) * f32(width) <= tuning.outlierLimit) return false;

  const f32 mean = total / f32(count);
  f32 variance = 0;
  for (const MotionBlock& block : blocks) {
    const f32 distance = block.residual - mean;
    if (Belongs(block, labelMask)) variance += distance * distance;
  }
  const f32 limit =
      count > 1 ? tuning.outlierSigmas * std::sqrt(variance / f32(count - 1)) : INFINITY;
  for (MotionBlock& block : blocks) {
    if (!Belongs(block, labelMask)) continue;
    if (&block != worst && !(std::fabs(block.residual - mean) > limit)) continue;
    sums->Remove(block);
    block.isValid = false;
  }
  return true;
}

// --- Several models

// Each further model begins with the block that the others explain worst.
void MotionModelEstimator::SeedModels(std::span<const MotionBlock> blocks, u32 width, u32 count,
                                      SimilarityModel* models) const {
  constexpr f32 kLeastDistance = 4, kLeastWeight = 0.1f, kFar = 1000000, kElsewhere = 0.1f;
  for (u32 k = 1; k < count; ++k) {
    f32 best = 0;
    models[k].tx = models[k - 1].tx + kElsewhere;
    models[k].ty = models[k - 1].ty + kElsewhere;
    for (const MotionBlock& block : blocks) {
      if (!block.isValid || !(block.weight > kLeastWeight)) continue;
      const f32 dx = block.xMatched - block.x, dy = block.yMatched - block.y;
      f32 nearest = kFar;  // squared pixels
      for (u32 j = 0; j < k; ++j) {
        const f32 x = (models[j].tx - dx) * f32(width), y = (models[j].ty - dy) * f32(width);
        nearest = std::min(nearest, x * x + y * y);
      }
      const f32 score = std::sqrt(nearest) * block.weight;
      if (nearest < kLeastDistance || !(score > best)) continue;
      best = score;
      models[k].tx = dx;
      models[k].ty = dy;
    }
  }
}

// Whether any block changes its model. A block belongs where its motion fits, and where those near
// it belonged in the last picture.
bool MotionModelEstimator::LabelBlocks(std::span<MotionBlock> blocks, u32 width, u32 count,
                                       const SimilarityModel* models, f32 dataFactor,
                                       f32 priorVariance) const {
  const f32 squaredWidth = f32(width) * f32(width);
  bool hasChanged = false;
  for (MotionBlock& block : blocks) {
    if (!block.isValid) continue;
    f32 scores[kMotionModels] = {};
    for (const MotionBlock& earlier : previous_) {
      const f32 x = earlier.x - block.xMatched, y = earlier.y - block.yMatched;
      const f32 nearness = GetDecay((x * x + y * y) / priorVariance);
      for (u32 k = 0; k < count && nearness > 0; ++k) {
        if (earlier.label == 1u << k) scores[k] += nearness * block.weight * earlier.weight;
      }
    }
    u32 best = 0;
    for (u32 k = 0; k < count; ++k) {
      const f32 error = models[k].GetSquaredError(block) * (k == 0 && count > 1 ? 2.0f : 1.0f);
      scores[k] += GetDecay(error * squaredWidth) * dataFactor;
      if (scores[k] > scores[best]) best = k;
    }
    hasChanged |= block.label != 1u << best;
    block.label = 1u << best;
  }
  return hasChanged;
}

MotionEstimate MotionModelEstimator::Estimate(std::span<MotionBlock> blocks, u32 width,
                                              u32 modelCount, const MotionTuning& tuning) {
  constexpr f32 kLeastWeight = 0.5f, kFirstDataFactor = 0.01f;
  MotionEstimate estimate;
  estimate.modelCount = modelCount;
  SimilarityModel models[kMotionModels];
  SeedModels(blocks, width, modelCount, models);
  for (i32 pass = 0; pass < TruncateTo<i32>(tuning.maxLabelPasses); ++pass) {
    const f32 factor = pass == 0 && !previous_.empty() ? kFirstDataFactor : 1;
    if (!LabelBlocks(blocks, width, modelCount, models, factor, tuning.priorVariance)) break;
    for (u32 k = modelCount > 1 ? 1 : 0; k < modelCount; ++k) {
      const ModelSums sums = AccumulateModelSums(blocks, 1u << k);
      if (modelCount == 1 || sums.w > kLeastWeight) models[k] = SolveSimilarity(sums);
    }
  }
  previous_.assign(blocks.begin(), blocks.end());

  for (u32 k = 0; k < modelCount; ++k) {
    const bool isStill = k == 0 && modelCount > 1;
    estimate.models[k] = RefitModel(
        blocks, 1u << k, width, tuning, &estimate.totalWeight,
        [&](const ModelSums& sums) { return isStill ? models[0] : SolveSimilarity(sums); });
  }
  return estimate;
}

}  // namespace roz
