#pragma once

#include <span>

#include "capability/model/cap_model.h"
#include "core/forward.h"
#include "platform/types.h"

namespace roz {

inline constexpr u32 kNoRequirement = 0xFFFFFFFF;

// What a GPU and its system must have; kNoRequirement leaves a word open.
struct CapLimitsBlock {
  u32 size = 144;
  u32 recordGroup = 1, capClass = 0, word3 = 0, word4 = 0, deviceId = 0;
  u32 memoryKind = 0, minMemorySizeMB = 0, memoryTypeMask = 0, minMemoryWidth = 0;
  u32 minEngineClockMHz = 0, minMemoryClockMHz = 0;
  u32 minUmaChannels = 0, minSidePortClockMHz = 0, minSidePortSize = 0;
  u32 minHtLinkFrequencyMHz = 0, minHtLinkWidth = 0;
  u32 minAuxClock1MHz = 0, minAuxClock2MHz = 0;
  u32 maxDesktopWidth = 0, maxDesktopHeight = 0, maxDesktopBitsPerPixel = 0;
  u32 osMask = 0, compositionAllowed = 0, powerProfile = 0, usageFlags = 0, word26 = 0;
  u32 recordState = 0;  // 0: inactive
  u32 word28 = 0, minCpuCores = 0, word30 = 0, minRenderBackends = 0, minSimdCount = 0;
  u32 pipelineId = 0, subsystemVendorId = 0, platformWord = 0;
};

// The modes of each feature. What ends in Class or Type has bits for codecs.
struct CapFeatureBlock {
  u32 size = 160;
  u32 decode = 0, decodeSecond = 0, deinterlace = 0, denoise = 0, pulldown = 0, scaling = 0;
  u32 detailEnhance = 0, colorVibrance = 0, dynamicContrast = 0, fleshtoneEnhance = 0;
  u32 trueWhite = 0, comprArtifRemov = 0, lcdOverdrive = 0, frameRateConv = 0, mcom = 0;
  u32 yuvOverlay = 0, maxResWidth = 0, maxResHeight = 0, maxResBpp = 0, maxFps = 0;
  u32 interGfx = 0, subTitle = 0, blueStretch = 0, staticGamma = 0, thirdPartyFilters = 0;
  u32 colorRange = 0, decodeType = 0, demoMode = 0, mosquitoNR = 0, deblock = 0, decodeTile = 0;
  u32 imageStabilization = 0, yuy2ToNv12 = 0, holisticAdaptivity = 0, colorStretch = 0;
  u32 superRes = 0, falseContour = 0;
  u32 levelIndex = 0;  // the level of quality that a pipeline got
  f32 levelTime = 0;   // and its time in seconds
};

// Also a record of capability files, as it is.
struct CapFeatureRecord {
  CapLimitsBlock limits;
  CapFeatureBlock features;

  // Nothing is required but these clocks.
  void InitLimits(f32 engineClockMHz, f32 memoryClockMHz);
  // Switches off all that improves the picture.
  void DisableQualityFeatures();
};
static_assert(sizeof(CapLimitsBlock) == 144 && sizeof(CapFeatureBlock) == 160);

// How a word is called elsewhere. Members may be null.
struct FeatureWord {
  u32 CapFeatureBlock::*word;
  const char* attribute;  // in description files
  u32 CapModelHardware::*hardware;
  u32 CapModelClassItem::*limit;
  bool isMerged;  // over the records of a class
};
std::span<const FeatureWord> GetFeatureWords();

// --- Stages of a pipeline have ids from 1 to 21; most carry out one feature or a few.

inline constexpr u32 kCmFrameRateConversion = 19;

bool IsGatedCmFeature(u32 cmId);  // without it the whole pipeline makes no sense
bool IsCmFeatureEnabled(const CapFeatureBlock& block, u32 cmId);
bool IsFeatureValueEnabled(u32 mask, const CapFeatureBlock& block, u32 cmId);
void ApplyFeatureValue(u32 mask, u32 cmId, CapFeatureBlock* block);

// --- Records and mode sets

void MergeRecordMax(CapFeatureBlock* target, const CapFeatureBlock& source);
void AddRecordToModeSet(const CapFeatureRecord& record, ModeSet* set);  // clears nothing
void SetModeSetFromRecord(const CapFeatureRecord& record, ModeSet* set);

}  // namespace roz
