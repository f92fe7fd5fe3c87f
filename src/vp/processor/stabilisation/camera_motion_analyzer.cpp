#include "vp/processor/stabilisation/camera_motion_analyzer.h"

#include <algorithm>
#include <cmath>

#include "capability/featurestate/feature_state.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/processor/stabilisation/motion_tweaks.h"

namespace roz {
namespace {

// Small costs count linearly, large ones hardly more than their limits.
i32 CompressCost(i32 cost) {
  const i32 high = cost / 16 + 8192, low = cost - 512;
  return std::max(std::min(low, high), std::min(std::max(low, high), cost / 64));
}

f32 GetConfidence(const BlockMatchRecord& record, const MotionTuning& tuning, bool compresses,
                  bool caps) {
  i32 costs[3];
  std::ranges::copy(record.costs, costs);
  if (costs[1] < costs[0] || costs[2] < costs[1]) ROZ_LOG(kLogMotion);
  if (compresses) std::ranges::transform(costs, costs, CompressCost);
  const f32 range = std::max(f32(costs[2]) - f32(costs[0]), tuning.minCostRange);
  const f32 confidence = (f32(costs[1]) - f32(costs[0])) / range;
  return caps && record.limitFlag != 0 ? std::min(tuning.confidenceCap, confidence) : confidence;
}

}  // namespace

void CameraMotionAnalyzer::Release() {
  blocks_ = {};
  blockCapacity_ = 0;
  estimator_.Reset();
  path_.Reset();
}

// --- What the GPU found

Result CameraMotionAnalyzer::ReadBlockResults(VideoDevice* device, VideoResource* results,
                                              const PyramidLevel& level, u32 firstBlock,
                                              const ReadOptions& options) {
  const std::span<MotionBlock> blocks(blocks_.data() + firstBlock, level.blockCount);
  const SurfacePlanes* const frame = results != nullptr ? results->GetPlaneSet(kFrame) : nullptr;
  if (frame == nullptr || level.width == 0 || level.height == 0) return kResultFailed;
  const Result result = results->Lock(device, GetLockFlags(*device));
  if (result == kResultBusy) {  // nothing is known of this frame
    std::ranges::fill(blocks, MotionBlock());
    return kResultOk;
  }
  if (result != kResultOk) return result;
  const SurfaceBase& plane = *frame->GetPlane(0);
  if (plane.GetSize() / sizeof(BlockMatchRecord) < level.blockCount) {
    results->Unlock(device);
    return kResultFailed;
  }

  const auto* const records = reinterpret_cast<const BlockMatchRecord*>(plane.cpuAddress);
  const f32 width = f32(level.width), height = f32(level.height);
  for (u32 i = 0; i < level.blockCount; ++i) {
    const BlockMatchRecord& record = records[i];
    MotionBlock& block = blocks[i];
    block.x = f32(record.x) / width - 0.5f;
    block.y = f32(record.y) / width - height * 0.5f / width;
    block.xMatched = f32(record.vectorX) * 0.5f / width + block.x;
    block.yMatched = f32(record.vectorY) * 0.5f / width + block.y;
    block.vectorX = record.vectorX;
    block.vectorY = record.vectorY;
    block.label = 1;
    block.residual = 0;
    block.weight = GetConfidence(record, tuning_, options.compressesCosts, options.capsConfidence);
    block.isValid = block.weight > 0;
    if (options.leavesBorders) {
      const f32 x = f32(record.x), y = f32(record.y);
      block.isValid &= options.marginX < x && x < width - options.marginX && options.marginY < y &&
                       y < height - options.marginY;
    }
    if (options.histogram != nullptr) {
      options.histogram[std::clamp(record.vectorX, -32, 31) + 32]
                       [std::clamp(record.vectorY, -32, 31) + 32] += block.weight;
    }
  }
  results->Unlock(device);
  return kResultOk;
}

Result CameraMotionAnalyzer::ReadLevel(VideoDevice* device, VideoResource* results,
                                       const PyramidLevel& level, bool fitsModel) {
  if (level.blockCount > blockCapacity_) Release();
  blockCapacity_ = std::max<size_t>(blockCapacity_, level.blockCount);
  blocks_.resize(level.blockCount);
  const Result result = ReadBlockResults(device, results, level, 0, {.capsConfidence = true});
  if (fitsModel) FitLevelModel(level.width);
  return result;
}

// One motion without turning; block after block is left out until the others agree.
void CameraMotionAnalyzer::FitLevelModel(u32 width) {
  ModelSums sums = AccumulateModelSums(blocks_, ~0u);
  do {
    sums.strongCount = 0;
    levelModel_ = SolveSimilarity(sums);
    MotionBlock* worst = nullptr;
    for (MotionBlock& block : blocks_) {
      if (!block.isValid) continue;
      block.residual = levelModel_.GetSquaredError(block);
      if (worst == nullptr || block.residual > worst->residual) worst = &block;
    }
    if (worst == nullptr || std::sqrt(worst->residual) * f32(width) <= tuning_.outlierLimit) return;
    worst->isValid = false;
    sums.Remove(*worst);
  } while (sums.w > f32(blocks_.size()) * tuning_.minSupport);
  levelModel_ = {};
}

std::vector<SearchEntry> CameraMotionAnalyzer::BuildSearchTable(
    PyramidLevel* level, const PyramidLevel* previous) const {
  constexpr i32 kStep = 32;
  const bool isFirst = previous == nullptr;
  const bool isSame = !isFirst && previous->index == level->index;
  const u32 across = level->blocksAcross + isSame, down = level->blocksDown + isSame;
  if (isFirst) level->blockCount = across * down;

  const f32 width = f32(level->width), middle = 0.5f * f32(level->height) / width;
  std::vector<SearchEntry> table;
  table.reserve(size_t(across) * down);
  for (i32 row = 0; row < i32(down); ++row) {
    for (i32 column = 0; column < i32(across); ++column) {
      SearchEntry entry = {kStep * column, kStep * row};
      if (isFirst) {
        entry.x += kStep / 2;
        entry.y += kStep / 2;
      } else if (!isSame) {
        entry.x += i32(level->blockWidth / 2);
        entry.y += i32(level->blockHeight / 2);
        const f32 x = f32(entry.x + kStep / 2) / width - 0.5f;
        const f32 y = f32(entry.y + kStep / 2) / width - middle;
        const auto getDistance = [&](f32 to, f32 from) {
          return i32(std::floor(f64(to * width) + 0.5) - std::floor(f64(from * width) + 0.5));
        };
        const FloatPoint to = levelModel_.Move({x, y}, GetProportion(*previous, *level));
        entry.dx = getDistance(to.x, x);
        entry.dy = getDistance(to.y, y);
        entry.x -= std::clamp(entry.dx, -kStep / 2, kStep / 2 - 1);
        entry.y -= std::clamp(entry.dy, -kStep / 2, kStep / 2 - 1);
      }
      table.push_back(entry);
    }
  }
  return table;
}

// --- A frame

Result CameraMotionAnalyzer::Run(VideoDevice* device, const Frame& frame,
                                 StabilizationParams* params) {
  constexpr u32 kFilter = 12;
  const FilterProfileScope scope(device, kFilter);
  const FeatureState* const user = device->shell->featureState.get();
  const f32 zoom = user != nullptr ? user->GetCameraShakeZoom() / 100 : 0;
  zoom_ = std::clamp(Tune(*device, kTweakShakeZoom, zoom), 0.1f, 100.0f);
  const i32 strength = user != nullptr ? TruncateTo<i32>(user->GetCameraShakeStrength()) : 0;
  tuning_ = {};
  tuning_.detectsShake = user != nullptr && user->GetChoices().shakeDetection;
  tuning_.Load(*device, u32(Tune(*device, kTweakShakeStrength, strength)));

  size_t count = 0;
  for (u32 i = frame.firstLevel; i <= frame.lastLevel; ++i) count += frame.levels[i].blockCount;
  if (count > blockCapacity_) Release();
  blockCapacity_ = std::max(blockCapacity_, count);
  blocks_.resize(count);

  const PyramidLevel& full = frame.levels[0];
  if (full.width == 0 || full.height == 0) return kResultFailed;
  u32 first = 0;
  for (u32 i = frame.firstLevel; i <= frame.lastLevel; ++i) {
    const PyramidLevel& level = frame.levels[i];
    const f32 marginX = f32(level.width) * params->leftBorder / f32(full.width);
    const f32 marginY = f32(level.height) * params->topBorder / f32(full.height);
    const ReadOptions options = GetReadOptions(marginX + f32(level.tileWidth) * 0.5f,
                                               marginY + f32(level.tileHeight) * 0.5f);
    const Result result = ReadBlockResults(device, frame.results[i], level, first, options);
    if (result != kResultOk) return result;
    first += level.blockCount;
  }
  width_ = full.width;
  Analyze(device, frame, params);
  return kResultOk;
}

CameraPath::Frame CameraMotionAnalyzer::DescribeFrame(const Frame& frame,
                                                      const MotionEstimate& motion,
                                                      const StabilizationParams& params) const {
  return {.motion = motion,
          .isReset = frame.isReset,
          .fadesOut = frame.hasBars && frame.areBarsSure,
          .sceneValue = frame.sceneValue,
          .delay = GetDelay(params),
          .zoom = zoom_,
          .fade = params.fade,
          .detectsShake = frame.reportsShake || tuning_.detectsShake > 0};
}

void CameraMotionAnalyzer::Analyze(VideoDevice*, const Frame& frame, StabilizationParams* params) {
  constexpr u32 kStandardModels = 2;
  const u32 wanted = TruncateTo<u32>(tuning_.modelCount);
  const u32 models = wanted != 0 ? std::min(wanted, kMotionModels) : kStandardModels;
  const MotionEstimate motion = estimator_.Estimate(blocks_, width_, models, tuning_);
  path_.Update(tuning_, DescribeFrame(frame, motion, *params), params);
}

}  // namespace roz
