#pragma once

#include <vector>

#include "capability/description/cap_eval_context.h"
#include "capability/description/cap_feature_record.h"

namespace roz {

// One way to carry out a stage
struct CapFeatureValue {
  f32 ComputeCost(const CapEvalContext&, CapWork*) const;  // seconds

  u32 mask = 0, priority = 0;
  std::vector<CapShaderRef> shaders;
  std::span<const f32* const> surfaces;
};

// A stage, with its ways from the best to the cheapest
struct CapCmFeature {
  const CapFeatureValue* FindValue(u32 mask) const;
  u32 FindMaskForLimits(const CapModelClassItem&) const;  // 0: none that the limits allow
  void Apply(u32 mask, u32 priority, CapFeatureBlock*);

  u32 cmId = 0, priority = 0;
  std::vector<CapFeatureValue> values;
  u32 selectedPriority = 0;
  i32 selected = -1;  // index of a value
};

// The stages between a decoded picture and the screen for one kind of content, and which of their
// ways the device can afford. Refers to the model that it was made from.
class CapPipeline {
 public:
  static constexpr u32 kLevelCount = 6;     // of quality
  static constexpr u32 kSearchedLevel = 5;  // found by search, the others by the model's limits
  static constexpr i32 kNoFpsCap = -1;

  struct Options {
    u32 classId = 0;
    const CapFeatureBlock* features = nullptr;  // stages and ways beyond them are left out
    i32 fpsCap = kNoFpsCap;
    bool renumbersValues = false;
  };
  Result Initialize(const CapModelPipeline&, const Options&);

  // --- Costs

  // Fills all levels. Fails when no choice fits the memory.
  Result EvaluateLevels(const PlatformInfoProvider&, CapEvalContext&,
                        const CapFeatureRecord& classRecord,
                        std::span<const CapModelClassItem> limits);
  bool SelectLevel(u32 wanted);  // the highest one up to `wanted` that fits
  // Moves a stage to its next cheaper way. False: there is none.
  bool DowngradeStage(const CapEvalContext&, CapFeatureRecord*,
                      const CapFeatureRecord& classRecord);

  bool HasStage(u32 cmId) const;
  const CapFeatureRecord& GetSelectedRecord() const { return levels_[currentLevel_].record; }

  i32 pipelineId = 0, fpsCap = kNoFpsCap;
  std::vector<CapCmFeature> stages;  // in the order in which they run

 private:
  struct Level {
    CapFeatureRecord record = {};
    f32 totalTime = 0;
    bool fits = false;
    CapWork sums;
  };

  void UpdateEfficiency(const PlatformInfoProvider&);
  f32 GetFrameRate() const;
  bool FitValues(u32 stage, const CapEvalContext&, f32 budget, CapFeatureBlock*);
  void EvaluateLimits(const CapEvalContext&, const CapFeatureRecord& classRecord,
                      const CapModelClassItem&);
  void BuildRecord(const CapEvalContext&, const CapFeatureRecord& classRecord, const CapWork&,
                   CapFeatureRecord*) const;

  u32 classId_ = 0;
  f32 decodeSize_ = 0;  // bytes
  f32 efficiency_ = 0.85f, targetFps_ = 24;
  f32 frameBudget_ = 0;  // seconds
  CapWork costSum_;
  Level levels_[kLevelCount];
  u32 currentLevel_ = kSearchedLevel;
};

// Of a level of the model's limits, counted from 1; 0 is the best one
u32 GetQualityLevel(u32 modelLevel);

}  // namespace roz
