/*
 * Builds the list of records for a GPU class. FinishEvaluation empties the list, adds an adjusted
 * copy of each pipeline's record if the displays fit, and then adds the class's own records, some
 * derived from those already there. The derived ones count back from the end of the list, so the
 * order of these calls matters. Every record enters through AddRecord, where a subclass can change
 * it a last time. ApplySupportedFeatures stands apart: it changes the record handed in and leaves
 * the list alone.
 */
#include "capability/description/cap_class.h"

#include <algorithm>

#include "capability/platform/platform_info_provider.h"
#include "core/float_rect.h"

namespace roz {
namespace {

constexpr u32 kAllCodecs = 0x4FFFFF;
constexpr u32 kTwoStreams = 8;  // usage flags of records for two

// Callers set powerProfile or recordState themselves where the defaults don't suit. The clock
// floor is divided by a million, so 300,000,000 gives a minimum of 300.
CapFeatureRecord MakeTemplate(const CapEvalContext& context, u32 id, u32 width, u32 height) {
  constexpr u32 kAny = kNoRequirement;
  CapFeatureRecord record;
  record.limits.word3 = record.limits.word4 = record.limits.deviceId = kAny;
  record.limits.memoryTypeMask = record.limits.osMask = record.limits.compositionAllowed = kAny;
  record.limits.usageFlags = record.limits.word26 = record.limits.subsystemVendorId = kAny;
  record.limits.maxDesktopWidth = width;
  record.limits.maxDesktopHeight = height;
  record.limits.maxDesktopBitsPerPixel = 32;
  record.limits.minMemoryClockMHz = TruncateTo<u32>(context.GetMemoryClockFloor() / 1000000);
  record.limits.pipelineId = id;

  CapFeatureBlock& features = record.features;
  features.decode = kAllCodecs;
  features.decodeType = features.demoMode = 3;
  features.maxResWidth = width;
  features.maxResHeight = height;
  features.maxResBpp = 32;
  features.deinterlace = features.lcdOverdrive = features.mcom = features.subTitle = 1;
  features.interGfx = features.yuvOverlay = features.colorRange = 1;
  return record;
}

// Where stages before it already run in a cheaper way, this one doesn't run at all.
void SwitchOffAfterDowngrade(CapPipeline& pipeline, u32 cmId, CapFeatureBlock* block) {
  bool isDowngraded = false;
  // The walk ends at the stage itself, so its own priority and later stages don't count.
  // Priorities of 1 and 2 ahead of it switch it off, 1 and 1 don't. If no stage has cmId, nothing
  // changes.
  for (CapCmFeature& stage : pipeline.stages) {
    if (stage.cmId == cmId) {
      if (isDowngraded) stage.Apply(0, 2, block);
      return;
    }
    isDowngraded = isDowngraded || stage.selectedPriority != 1;
  }
}

void ExpandDeinterlaceModes(CapFeatureBlock* block) {
  u32& modes = block->deinterlace;
  // A single mode brings lower ones with it: 4 becomes 7, 8 becomes 0xF and 0x40 becomes 0x4F, as
  // the mask stops at the low four bits. Other values, such as 1 or combinations, stay.
  if (modes == 2 || modes == 4 || modes == 8 || modes == 0x40) modes |= (modes - 1) & 0xF;
}

}  // namespace

Result CapClass::FinishEvaluation(const PlatformInfoProvider& provider,
                                  const CapEvalContext& context,
                                  std::span<const CapFeatureRecord> pipelineRecords,
                                  std::span<CapPipeline> pipelines) {
  records_.clear();
  if (FitsDisplays(context.displays)) {
    for (size_t i = 0; i < pipelineRecords.size(); ++i) {
      CapFeatureRecord record = pipelineRecords[i];
      // Record i and pipeline i belong together, so there must be at least as many pipelines as
      // records.
      ApplyPipelineRules(provider, &record, context, pipelines[i]);
      AddRecord(record);
    }
  }
  AddBaseRecord(context);
  AddDesktopRecord(context);
  AddCameraShakeRecords(pipelineRecords.size());
  AddSecondDecodeRecords(pipelineRecords.size());
  AddClassRecords(provider);
  return kResultOk;
}

void CapClass::AddRecord(CapFeatureRecord record) {
  AdjustNewRecord(&record);
  records_.push_back(record);
}

bool CapClass::FitsDisplays(const DisplaySnapshot& displays) const {
  const u32 first = displays.displays[0].GetArea(), second = displays.displays[1].GetArea();
  // A display of 3840 x 2160 has 8,294,400 pixels: under this class's limits it fits as a single
  // desktop, but not when spanning or as one of two. No display, or more than two, leaves out all
  // pipeline records.
  switch (displays.displayCount) {
    case 1:
      return first <= (displays.isSpanning ? GetMaxDisplayArea() : GetMaxDesktopArea());
    case 2:
      return std::max(first, second) <= GetMaxDisplayArea();
    default:
      return false;
  }
}

void CapClass::AddBaseRecord(const CapEvalContext& context) {
  CapFeatureRecord record = MakeTemplate(context, kBase, 8192, 8192);
  record.limits.powerProfile = kNoRequirement;
  AddRecord(record);
}

void CapClass::AddDesktopRecord(const CapEvalContext& context) {
  CapFeatureRecord record = MakeTemplate(context, kDesktop, 1920, 1200);
  record.limits.recordState = 2;
  AddRecord(record);
}

// Both look at the newest records only, the pipelines' number of them.
void CapClass::AddCameraShakeRecords(size_t pipelineCount) {
  // If 14 pipelines were left out, only the base and desktop records are there; the smaller of 2
  // and 15 then gives a first of 0 instead of wrapping. The end is taken once, so records added in
  // the loop aren't visited.
  const size_t end = records_.size(), first = end - std::min(end, pipelineCount + 1);
  for (size_t i = end; i-- > first;) {
    const CapFeatureBlock source = records_[i].features;
    if (source.imageStabilization == 0) continue;
    CapFeatureRecord record;
    record.limits = records_[i].limits;
    record.limits.powerProfile = record.limits.recordState = 2;
    record.limits.pipelineId = kCameraShake;
    for (u32 CapFeatureBlock::*word :
         {&CapFeatureBlock::imageStabilization, &CapFeatureBlock::deinterlace,
          &CapFeatureBlock::maxFps, &CapFeatureBlock::maxResBpp, &CapFeatureBlock::maxResHeight,
          &CapFeatureBlock::maxResWidth, &CapFeatureBlock::decodeType, &CapFeatureBlock::decode,
          &CapFeatureBlock::decodeSecond, &CapFeatureBlock::colorRange,
          &CapFeatureBlock::demoMode}) {
      record.features.*word = source.*word;
    }
    AddRecord(record);
  }
}

void CapClass::AddSecondDecodeRecords(size_t pipelineCount) {
  const size_t end = records_.size(), first = end - std::min(end, pipelineCount);
  for (size_t i = end; i-- > first;) {
    CapFeatureRecord record = records_[i];
    if (record.limits.usageFlags != kTwoStreams || record.features.decodeSecond == 0) continue;
    record.limits.usageFlags = 7;
    record.limits.recordState = 0;
    record.limits.pipelineId = kSecondDecode;
    AddRecord(record);
  }
}

void CapClass::ApplySupportedFeatures(const PlatformInfoProvider& provider,
                                      CapFeatureRecord* record) const {
  AdjustFrameRateConversion(provider, record);
  AdjustSupportedFeatures(provider, record);
}

void CapClass::ApplyPipelineRules(const PlatformInfoProvider& provider, CapFeatureRecord* record,
                                  const CapEvalContext& context, CapPipeline& pipeline) const {
  CapLimitsBlock& limits = record->limits;
  // Device rules come first and pipeline feature rules last, so an override of
  // AdjustPipelineFeatures sees what the others left.
  AdjustForDevice(provider, record);
  for (const u32 cmId : {9, 8, 15, 20, 21, 18, 16}) {
    SwitchOffAfterDowngrade(pipeline, cmId, &record->features);
  }
  record->features.yuvOverlay = limits.usageFlags == kTwoStreams && limits.compositionAllowed == 0;
  if (record->features.superRes != 0 && context.displays.displayCount != 0) {
    limits.maxDesktopWidth = std::min(context.displays.displays[0].width, 9000u);
    limits.maxDesktopHeight = std::min(context.displays.displays[0].height, 6000u);
  }
  ExpandDeinterlaceModes(&record->features);
  ApplyResourceLimits(provider, context, record);
  AdjustFrameRateConversion(provider, record);
  AdjustStaticGamma(provider, record);
  AdjustClockRequirements(provider, record);
  AdjustPipelineFeatures(provider, record);
}

bool CapClass::IsMemoryTooSmall(const PlatformInfoProvider& provider) const {
  // Widening before the shift keeps 4096 MB from overflowing 32 bits. Larger settings count as 4
  // GiB, so a GPU with that much memory is not too small here.
  const u64 least = u64(provider.GetSetting(kSetting_Cm_MinimumMemorySizeForVqFeaturesMb)) << 20;
  return provider.GetMemorySize() < std::min(least, u64{1} << 32);
}

void CapClass::ApplyResourceLimits(const PlatformInfoProvider& provider,
                                   const CapEvalContext& context, CapFeatureRecord* record) const {
  if (provider.GetSetting(kSetting_Cm_DisableMemorySizeLimitation) != 0) return;
  const DisplaySnapshot& displays = context.displays;
  const bool isDesktopTooLarge =
      displays.hasMultiDisplaySurface &&
      displays.displayArea > provider.GetSetting(kSetting_Cm_MaximumDesktopAreaForVqFeatures);
  // Quality features go only if a multi-display surface exceeds the area setting and memory is
  // short as well; either alone changes nothing.
  if (!isDesktopTooLarge || !IsMemoryTooSmall(provider)) return;
  record->DisableQualityFeatures();
  record->limits.recordState = 0;
}

}  // namespace roz
