/*
 * Works out which combination of stage values a device can afford within one frame and turns it
 * into capability records. Initialize copies the model's stages into lists sorted by priority.
 * EvaluateLevels then derives a time budget, searches for the best combination that fits it,
 * prices the combinations that the model's limits prescribe for quality levels, and cheapens
 * stages until memory suffices. SelectLevel chooses among those results, so it comes afterwards.
 * Shaders and surface sizes stay in the model, which must outlive the pipeline.
 */
#include "capability/description/cap_pipeline.h"

#include <algorithm>

#include "capability/platform/platform_info_provider.h"
#include "core/float_rect.h"
#include "core/log/trace_logger.h"

namespace roz {
namespace {

constexpr f32 kMega = 1000000;

// The modes of a limit that a stage's mask must have
using Item = CapModelClassItem;
using LimitWords = u32 Item::*[3];
// Indexed by cmId, so the order of the rows matters. A row that starts with null belongs to a
// stage that no limit word controls.
constexpr LimitWords kStageLimits[] = {
    {},
    {&Item::deinterlace},
    {&Item::pulldown},
    {&Item::denoise},
    {&Item::detailEnhance},
    {&Item::dynamicContrast, &Item::staticGamma},
    {&Item::fleshtoneEnhance},
    {&Item::blueStretch},
    {&Item::mosquitoNR, &Item::deblock},
    {&Item::scaling},
    {},
    {},
    {&Item::imageStabilization},
    {&Item::superRes},
    {&Item::fleshtoneEnhance, &Item::colorStretch},
    {&Item::comprArtifRemov, &Item::deblock, &Item::falseContour},
    {&Item::holisticAdaptivity},
    {&Item::falseContour},
    {&Item::comprArtifRemov},
    {&Item::frameRateConv},
    {&Item::mosquitoNR, &Item::falseContour},
    {&Item::deblock}};

// By default each word named in the stage's row has to equal the mask: for stage 8, mosquitoNR 2
// and deblock 2 allow mask 2, while 2 and 1 allow none.
bool IsAllowed(u32 mask, u32 cmId, const Item& limits) {
  constexpr u32 kStabilisation = 12, kColors = 14;
  if (cmId == 0 || cmId >= std::size(kStageLimits)) return false;
  const LimitWords& words = kStageLimits[cmId];
  if (words[0] == nullptr) return mask == 1;
  // One shared bit is enough here: a limit of 6 allows mask 2, which a test for equality would
  // turn away.
  if (cmId == kStabilisation) return (mask & limits.*words[0]) != 0;
  const auto matches = [&](u32 Item::*word) { return limits.*word == mask; };
  // Either word may match, where the general rule below would demand both.
  if (cmId == kColors) return matches(words[0]) || matches(words[1]);
  return std::ranges::all_of(words,
                             [&](u32 Item::*word) { return word == nullptr || matches(word); });
}

struct PipelineCodecs {
  i32 pipelineId;
  u32 decode, decodeSecond;  // 0: as the model says
  u32 usageFlags;
};
// Looked up by pipelineId, not by position. A pipeline without a row keeps the decode words that
// its record already has.
constexpr PipelineCodecs kCodecs[] = {
    {1, 0x408E00, 0, 7},    {2, 0x132141C0, 0, 7},          {3, 0x102038, 0, 7},
    {4, 0x248A1007, 0, 7},  {5, 0x408E00, 0x408E00, 8},     {6, 0x408E00, 0x102038, 8},
    {7, 0x408E00, 0, 8},    {8, 0x132141C0, 0x132141C0, 8}, {9, 0x132141C0, 0x248A1007, 8},
    {10, 0x132141C0, 0, 8}, {11, 0x30000, 0, 31},           {12, 0x248A1007, 0, 8},
    {13, 0x8000000, 0, 6},  {14, 0x8000000, 0, 8}};

Result MakeShaderRef(const CapModelShader& shader, u32 classId, CapShaderRef* out) {
  // Exactly one metrics record is required, plus a rectangle or exactly one kernel. Anything else
  // makes Initialize fail as a whole.
  if (shader.metrics.size() != 1 || (shader.rectangle.empty() && shader.kernel.size() != 1)) {
    return kResultFailed;
  }
  *out = {.shader = &shader};
  // The first entry for the class counts and later ones are ignored. A factor of 0 leaves the
  // default of CapShaderRef in place.
  for (const CapModelEfficiency& efficiency : shader.efficiency) {
    if (efficiency.classId != classId) continue;
    if (efficiency.alu != 0) out->aluEfficiency = efficiency.alu;
    if (efficiency.memory != 0) out->memoryEfficiency = efficiency.memory;
    break;
  }
  return kResultOk;
}

Result MakeStage(const CapModelCMFeature& model, const CapPipeline::Options& options,
                 CapCmFeature* out) {
  *out = {.cmId = model.cmId, .priority = model.priority};
  for (const CapModelFeatureValue& source : model.values) {
    if (options.features != nullptr &&
        !IsFeatureValueEnabled(source.mask, *options.features, model.cmId)) {
      continue;
    }
    CapFeatureValue value = {
        .mask = source.mask, .priority = source.priority, .surfaces = source.surfaces};
    for (const CapModelShader* shader : source.shaders) {
      value.shaders.emplace_back();
      const Result result = MakeShaderRef(*shader, options.classId, &value.shaders.back());
      if (result != kResultOk) return result;
    }
    // Keeps values in ascending priority, on which the search and the downgrades rely. Equal
    // priorities stay in model order.
    const auto place =
        std::ranges::upper_bound(out->values, value.priority, {}, &CapFeatureValue::priority);
    out->values.insert(place, std::move(value));
  }
  // Closes the gaps that dropped values leave: priorities 2 and 5 become 1 and 2.
  for (u32 i = 0; options.renumbersValues && i < out->values.size(); ++i) {
    out->values[i].priority = i + 1;
  }
  return kResultOk;
}

}  // namespace

// Folds model levels into the slots of CapPipeline: 1 gives 0, 2 and 3 give 1, 6 to 8 give 3.
// Level 0 and levels from 12 up give 5, the slot of the searched level.
u32 GetQualityLevel(u32 modelLevel) {
  constexpr u8 kLevels[] = {5, 0, 1, 1, 2, 2, 3, 3, 3, 4, 4, 4};
  return modelLevel < std::size(kLevels) ? kLevels[modelLevel] : 5;
}

// --- Stages

f32 CapFeatureValue::ComputeCost(const CapEvalContext& context, CapWork* work) const {
  *work = {};
  f32 time = 0;
  for (const CapShaderRef& shader : shaders) {
    CapWork shaderWork;
    time += context.ComputeShaderTime(shader, &shaderWork);
    *work += shaderWork;
  }
  // Surfaces add bytes but no time.
  for (const f32* size : surfaces) work->bytes += *size;
  return time;
}

const CapFeatureValue* CapCmFeature::FindValue(u32 mask) const {
  const auto found = std::ranges::find(values, mask, &CapFeatureValue::mask);
  return found != values.end() ? &*found : nullptr;
}

// Values are sorted, so the first match is the allowed one with the lowest priority number.
u32 CapCmFeature::FindMaskForLimits(const CapModelClassItem& limits) const {
  for (const CapFeatureValue& value : values) {
    if (IsAllowed(value.mask, cmId, limits)) return value.mask;
  }
  return 0;
}

// Leaves the index `selected` alone. FitValues and DowngradeStage set it themselves,
// EvaluateLimits doesn't, so a later downgrade goes on from the value that the search chose.
void CapCmFeature::Apply(u32 mask, u32 newPriority, CapFeatureBlock* block) {
  ApplyFeatureValue(mask, cmId, block);
  selectedPriority = newPriority;
}

// --- CapPipeline

Result CapPipeline::Initialize(const CapModelPipeline& model, const Options& options) {
  classId_ = options.classId;
  fpsCap = options.fpsCap;
  // Adds to `stages` without clearing it, so the pipeline has to be fresh. After a failure the
  // stages added so far remain.
  for (const CapModelCMFeature& source : model.features) {
    if (options.features != nullptr && !IsCmFeatureEnabled(*options.features, source.cmId)) {
      continue;
    }
    CapCmFeature stage;
    const Result result = MakeStage(source, options, &stage);
    if (result != kResultOk) return result;
    const auto place =
        std::ranges::upper_bound(stages, stage.priority, {}, &CapCmFeature::priority);
    stages.insert(place, std::move(stage));
  }
  for (u32 i = 0; options.features != nullptr && i < stages.size(); ++i) {
    stages[i].priority = i + 1;
  }
  // Decode sizes aren't summed: the largest one is what EvaluateLevels sets aside.
  for (const CapModelDecode& decode : model.decodes) {
    decodeSize_ = std::max(decodeSize_, decode.size);
  }
  pipelineId = model.pipelineId;
  return pipelineId != 0 ? kResultOk : kResultFailed;
}

bool CapPipeline::HasStage(u32 cmId) const {
  return std::ranges::find(stages, cmId, &CapCmFeature::cmId) != stages.end();
}

// --- Costs

void CapPipeline::UpdateEfficiency(const PlatformInfoProvider& provider) {
  constexpr u32 kIntegrated = 53, kSlower = 56, kFirstFaster = 58;
  const bool hasFlag = classId_ != kIntegrated && provider.HasCapability0();
  const f32 percent = classId_ == kIntegrated ? provider.GetCm2IgpuThreshold()
                      : hasFlag               ? provider.GetCm2DgpuQvThreshold()
                                              : provider.GetCm2DgpuThreshold();
  efficiency_ = classId_ == kIntegrated || hasFlag ? 0.7f : 0.85f;
  // A setting strictly between 0 and 100 replaces the default, so 80 gives 0.8. Class 56 gets 0.75
  // whatever the setting, which is why its line comes later.
  if (percent > 0 && percent < 100) efficiency_ = percent / 100;
  if (classId_ == kSlower) efficiency_ = 0.75f;
  if (classId_ >= kFirstFaster) targetFps_ = 30;
  if (!(efficiency_ > 0 && efficiency_ < 1)) ROZ_LOG(kLogCapDescription);
}

// Needs at least one stage, and UpdateEfficiency before it because of targetFps_. Frame rate
// conversion in first place outranks even the cap.
f32 CapPipeline::GetFrameRate() const {
  if (stages.front().cmId == kCmFrameRateConversion) return 60;
  if (fpsCap > 0) return f32(fpsCap);
  switch (pipelineId) {
    case 2:
    case 4:
    case 8:
    case 9:
    case 10:
    case 11:
    case 12:
      return targetFps_;
    case 13:
    case 14:
      return 30;
    default:
      return 60;
  }
}

Result CapPipeline::EvaluateLevels(const PlatformInfoProvider& provider, CapEvalContext& context,
                                   const CapFeatureRecord& classRecord,
                                   std::span<const CapModelClassItem> limits) {
  constexpr u32 kFirstClassWithoutMemoryFit = 58;
  UpdateEfficiency(provider);
  context.SetMemoryLoad(context.GetDisplayTraffic(), context.GetDecodeLoad(pipelineId, fpsCap));

  Level& searched = levels_[kSearchedLevel];
  if (!stages.empty()) {
    // The seconds of a frame that may be spent: 0.85 at 60 frames per second leaves about 14.2 ms,
    // at 24 about 35.4 ms.
    frameBudget_ = efficiency_ / GetFrameRate();
    searched.record.limits.pipelineId = u32(pipelineId);
    searched.record.limits.subsystemVendorId = kNoRequirement;
    searched.fits = true;
    // FitValues adds to this sum, so it has to start from zero.
    costSum_ = {};
    if (FitValues(0, context, frameBudget_, &searched.record.features)) {
      searched.sums = costSum_;
      BuildRecord(context, classRecord, costSum_, &searched.record);
    }
    for (const CapModelClassItem& item : limits) EvaluateLimits(context, classRecord, item);
  }
  if (classId_ < kFirstClassWithoutMemoryFit) {
    const f32 budget = f32(provider.GetMemorySize()) - decodeSize_;
    // Each round moves one stage one step, so the loop ends when the bytes fit or no stage has a
    // cheaper value left.
    while (costSum_.bytes > budget) {
      if (!DowngradeStage(context, &searched.record, classRecord)) return kResultFailed;
    }
  }
  // Written after the downgrades, since they change costSum_ and rebuild the record.
  searched.record.limits.minMemorySizeMB =
      TruncateTo<u32>((costSum_.bytes + decodeSize_) / 1024 / 1024);
  return kResultOk;
}

// The best ways that fit the time together: the first stages give way last.
bool CapPipeline::FitValues(u32 stage, const CapEvalContext& context, f32 budget,
                            CapFeatureBlock* block) {
  // Searches depth first and backtracks. With a budget of 10 ms, a first stage costing 6 or 3 and
  // a second costing 5, the 6 leaves only 4, so the first stage falls back to 3. A stage without
  // values makes the search fail.
  CapCmFeature& feature = stages[stage];
  for (u32 i = 0; i < feature.values.size(); ++i) {
    CapWork work;
    const f32 remaining = budget - std::max(feature.values[i].ComputeCost(context, &work), 0.0f);
    // Written as a negation so that a NaN cost is turned away too.
    if (!(remaining >= 0)) continue;
    if (stage + 1 < stages.size() && !FitValues(stage + 1, context, remaining, block)) continue;
    // Reached only once all later stages fit, so a dead end changes neither the block nor
    // costSum_. Choices are stored from the last stage back to the first.
    feature.Apply(feature.values[i].mask, feature.values[i].priority, block);
    feature.selected = i32(i);
    costSum_ += work;
    return true;
  }
  return false;
}

void CapPipeline::EvaluateLimits(const CapEvalContext& context, const CapFeatureRecord& classRecord,
                                 const CapModelClassItem& limits) {
  constexpr u32 kStabilisation = 12, kSuperResolution = 13;
  // These three stages must be present exactly when the limits name them; otherwise the item
  // describes another kind of pipeline and its level stays untouched.
  if (HasStage(kCmFrameRateConversion) != (limits.frameRateConv != 0) ||
      HasStage(kStabilisation) != (limits.imageStabilization != 0) ||
      HasStage(kSuperResolution) != (limits.superRes != 0)) {
    return;
  }
  Level& level = levels_[GetQualityLevel(limits.level)];
  // Several items can share a slot, as model levels 2 and 3 do. The totals start over, and the
  // later item decides whether the level fits.
  level.totalTime = 0;
  level.sums = {};
  level.record.limits.pipelineId = u32(pipelineId);
  level.record.limits.subsystemVendorId = kNoRequirement;
  for (CapCmFeature& stage : stages) {
    const u32 mask = stage.FindMaskForLimits(limits);
    // A stage without an allowed value adds no cost and leaves its feature words alone.
    if (mask == 0) continue;
    CapWork work;
    level.totalTime += std::max(stage.FindValue(mask)->ComputeCost(context, &work), 0.0f);
    level.sums += work;
    stage.Apply(mask, 1, &level.record.features);
  }
  level.fits = level.totalTime <= frameBudget_;
  if (level.fits) BuildRecord(context, classRecord, level.sums, &level.record);
}

bool CapPipeline::DowngradeStage(const CapEvalContext& context, CapFeatureRecord* record,
                                 const CapFeatureRecord& classRecord) {
  // Starts at the end, so the last stage goes down to its cheapest value before an earlier one
  // gives way.
  for (u32 i = u32(stages.size()); i-- > 0;) {
    CapCmFeature& stage = stages[i];
    // A negative index means that the search chose nothing for this stage; there is nothing to
    // step down from.
    if (stage.selected < 0 || u32(stage.selected) + 1 >= stage.values.size()) continue;
    CapWork before, after;
    stage.values[stage.selected].ComputeCost(context, &before);
    const CapFeatureValue& next = stage.values[++stage.selected];
    next.ComputeCost(context, &after);
    stage.Apply(next.mask, next.priority, &record->features);
    costSum_ +=
        {after.engine - before.engine, after.memory - before.memory, after.bytes - before.bytes};
    BuildRecord(context, classRecord, levels_[currentLevel_].sums, record);
    return true;
  }
  return false;
}

bool CapPipeline::SelectLevel(u32 wanted) {
  if (wanted >= kLevelCount) return false;
  // Counts down from `wanted` to 0 inclusive: 3 tries 3, 2, 1, 0. When none fits, the current
  // level stays as it was.
  for (u32 level = wanted + 1; level-- > 0;) {
    if (!levels_[level].fits) continue;
    currentLevel_ = level;
    levels_[level].record.features.levelIndex = level;
    levels_[level].record.features.levelTime = levels_[level].totalTime;
    costSum_ = levels_[level].sums;
    return true;
  }
  return false;
}

void CapPipeline::BuildRecord(const CapEvalContext& context, const CapFeatureRecord& classRecord,
                              const CapWork& work, CapFeatureRecord* record) const {
  // Work per frame divided by the budget gives the clock: 8.5 million engine cycles in 14.17 ms
  // need about 600 MHz. Needs a nonzero frameBudget_, so EvaluateLevels sets it first. The memory
  // clock never falls below the context's floor.
  record->InitLimits(work.engine / frameBudget_ / kMega,
                     std::max(work.memory / frameBudget_, context.GetMemoryClockFloor()) / kMega);
  CapLimitsBlock& limits = record->limits;
  CapFeatureBlock& features = record->features;
  for (const PipelineCodecs& codecs : kCodecs) {
    if (codecs.pipelineId != pipelineId) continue;
    features.decode = codecs.decode;
    if (codecs.decodeSecond != 0) features.decodeSecond = codecs.decodeSecond;
    limits.usageFlags = codecs.usageFlags;
  }
  features.maxResWidth = features.maxResHeight = 8192;
  features.maxResBpp = 32;
  features.maxFps = fpsCap > 0 ? u32(fpsCap) : 0;
  features.demoMode = 3;
  features.colorRange = 1;
  features.decodeType = 3;
  features.thirdPartyFilters = classRecord.features.thirdPartyFilters;
  limits.pipelineId = u32(pipelineId);
}

}  // namespace roz
