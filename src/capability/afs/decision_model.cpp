#include "capability/afs/decision_model.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <iterator>

#include "capability/afs/debug_print.h"
#include "core/float_rect.h"
#include "gpu/family/gpu.h"

namespace roz {

struct ModelParameters {
  u32 baseMemBandwidth;  // bytes per second that the rest of the system needs
  u32 dwmSurfaceCount;
  f64 memEfficiency, shaderEfficiency;
  f64 dwmFactor, dwmClocksPerPixel;
  f64 decodeFactor;
  bool restrictSmallMemory;
};

namespace {

constexpr i32 kTopLevel = 7;
constexpr u32 kSmallMemoryMB = 80;

// clang-format off
constexpr ModelParameters kFullModel =   {            0, 1, 0.65, 0.75, 1.01, 0.75, 4.5, false};
constexpr ModelParameters kBasicModel =  {2'000'000'000, 1, 0.65, 0.75, 1.01, 0.75, 5.6, true};
constexpr ModelParameters kFamily142 =   {2'000'000'000, 1, 0.65, 0.75, 1.01, 0.75, 4.6, true};

// What processing costs at a level.
struct LevelCosts {
  f64 clocksPerSourcePixel, clocksPerTargetPixel;
  f64 bytesPerSourcePixel, moreBytesPerSourcePixel;
  f64 bytesPerTargetPixel, moreBytesPerTargetPixel;
  f64 overhead;    // on the first of both byte counts
  f64 deepFactor;  // on the source bytes of 10-bit output
};

constexpr LevelCosts kInterlacedCosts[] = {
    { 0.4,  0.75,  2.25,  1.5,  0, 4.0, 1.01, 1.0},
    { 1.0,  2.0,   9.0,   2.25, 0, 4.0, 1.05, 1.0},
    {15.0,  2.0,   8.44,  3.01, 0, 4.0, 1.05, 1.0},
    { 3.25, 2.0,  11.5,   4.75, 0, 4.0, 1.05, 1.0},
    {17.25, 2.0,  19.0,   5.51, 0, 4.0, 1.05, 1.0},
    { 8.0,  2.0,  17.5,  13.0,  0, 4.0, 1.05, 1.0},
    { 8.0,  2.0,  17.5,  13.0,  0, 4.0, 1.05, 1.0},
    { 0,    0,     0,     0,    0, 0,   0,    0},
};

constexpr LevelCosts kProgressiveCosts[] = {
    { 0,    0.75,  1.5,   0,    0, 4.0, 1.01, 2.0},
    { 0,    2.0,   1.5,   0,    0, 4.0, 1.05, 2.0},
    { 0,    4.75,  3.0,   0,    0, 8.0, 1.05, 1.0},
    {14.0,  2.0,   7.69,  1.51, 0, 4.0, 1.05, 1.0},
    { 2.25, 2.0,   4.0,   2.5,  0, 4.0, 1.05, 1.375},
    {16.25, 2.0,  11.0,   4.01, 0, 4.0, 1.05, 1.0},
    {30.0,  2.0,  13.0,  13.0,  0, 4.0, 1.05, 1.0},
    { 6.0,  2.0,   9.0,   5.0,  0, 4.0, 1.05, 1.0},
};

constexpr u8 kKept = 0xFF;  // the level says nothing about the feature

struct LevelFeature {
  FeatureId feature;
  u8 bits[kTopLevel + 1];
};

constexpr LevelFeature kLevelFeatureBits[] = {
    {FeatureId::Deinterlacing,      {    1,     4,     4,     4,     4,     4,     8,     8}},
    {FeatureId::Scaling,            {    0,     1,     1,     1,     1,     1,     1,     1}},
    {FeatureId::Pulldown,           {kKept,     1,     1,     1,     1,     1,     1,     1}},
    {FeatureId::DemoMode,           {kKept, kKept, kKept,     2,     2,     2,     2,     2}},
    {FeatureId::ImageStabilization, {kKept, kKept, kKept,     2, kKept,     2, kKept, kKept}},
    {FeatureId::DetailEnhancement,  {kKept, kKept, kKept, kKept,    16,    16,     2,     2}},
    {FeatureId::Denoise,            {kKept, kKept, kKept, kKept,     4,     4,     1,     1}},
    {FeatureId::DynamicContrast,    {kKept, kKept, kKept, kKept,     4,     4,     2,     2}},
    {FeatureId::StaticGamma,        {kKept, kKept, kKept, kKept,     1,     1,     1,     1}},
    {FeatureId::FrameRateConv,      {kKept, kKept, kKept, kKept, kKept, kKept,     2,     2}},
};
// clang-format on

// Revisions that no row names are like the family's last one.
FeatureCosts FindFeatureCosts(u32 family, u32 revision) {
  if (const Gpu* const gpu = FindGpu(family, revision)) return gpu->featureCosts;
  for (u32 variant = kGpuVariantCount; variant-- != 0;) {
    const Gpu& gpu = GetGpu(GpuVariant(variant));
    if (gpu.family == family) return gpu.featureCosts;
  }
  return FeatureCosts::Few;
}

const ModelParameters& GetParameters(FeatureCosts costs) {
  switch (costs) {
    case FeatureCosts::All:
      return kFullModel;
    case FeatureCosts::FewOf142:
      return kFamily142;
    default:
      return kBasicModel;
  }
}

// Bytes and clock cycles per second. All of these are whole numbers, far below 2^53.
struct Load {
  f64 display = 0, decode = 0, composition = 0, processing = 0;
  f64 compositionClocks = 0, processingClocks = 0;
};

Load EstimateLoad(const ModelParameters& parameters, const LevelCosts& costs,
                  const DecisionInputs& in) {
  const f64 sourcePixels = f64(in.srcWidth) * in.srcHeight;
  const f64 sourceRate = in.srcFps * sourcePixels;
  const f64 desktopPixels = f64(in.dstWidth) * in.dstHeight;
  const f64 actualPixels = f64(in.actualDstWidth) * in.actualDstHeight;
  const f64 surfaceFactor = parameters.dwmFactor * (1 + parameters.dwmSurfaceCount);
  Load load;

  load.display = f64(in.dstWidth) * 4 * in.horizontalFrequencyHz;
  load.decode = std::trunc(
      1.5 * ((parameters.decodeFactor + 1) * sourceRate * (in.srcPixelDepth > 8 ? 1.5 : 1) +
             (in.dstPixelDepth > 8 ? 2 : 1) * sourceRate));
  load.composition = std::trunc((1 + surfaceFactor) * desktopPixels * 4) * in.dstFps;
  if (in.monitorPixelDepth == 16) {
    load.display *= 2;
    load.composition *= 2;
  }

  const f64 bytesPerSourcePixel =
      costs.bytesPerSourcePixel * (in.dstPixelDepth == 10 ? costs.deepFactor : 1);
  load.processing =
      std::trunc(sourcePixels *
                     (costs.overhead * bytesPerSourcePixel + costs.moreBytesPerSourcePixel) +
                 desktopPixels *
                     (costs.bytesPerTargetPixel * costs.overhead + costs.moreBytesPerTargetPixel)) *
      in.srcFps;
  if (in.virtualResolutionEnabled) {
    load.composition +=
        std::trunc(surfaceFactor * desktopPixels * 4 + actualPixels * 4) * in.dstFps;
  }

  load.compositionClocks =
      std::trunc(desktopPixels * in.dstFps * parameters.dwmClocksPerPixel / in.gpuEngines);
  load.processingClocks = std::trunc((in.srcFps * desktopPixels * costs.clocksPerTargetPixel +
                                      sourceRate * costs.clocksPerSourcePixel) /
                                     in.gpuEngines);
  if (in.decodeOutputFormat == 2) load.processingClocks += std::trunc(sourceRate * 1.5);

  if (in.usePcom) {
    load.composition *= 2;
    load.compositionClocks *= 2;
  }
  if (in.virtualResolutionEnabled && in.virtualResolutionWithShaders) {
    load.compositionClocks += std::trunc(f64(in.actualDstHeight) * in.dstFps *
                                         parameters.dwmClocksPerPixel / in.gpuEngines) *
                              in.actualDstWidth;
  }
  return load;
}

void PrintInputs(const DecisionInputs& in) {
  struct Line {
    const char* name;
    u32 value;
  };
  const auto print = [](const char* title, std::initializer_list<Line> lines) {
    AFSDebugPrint("%s\n", title);
    for (const Line& line : lines) AFSDebugPrint("    %-29s: %d\n", line.name, i32(line.value));
  };
  AFSDebugPrint("**************BEGIN decision inputs*************\n");
  print("SYS INFO", {{"mem width per channel", in.memWidthPerChannel},
                     {"mem channels", in.memChannels},
                     {"mem clock (Hz)", in.memClockHz},
                     {"mem type", in.memType},
                     {"mem size  (MB)", in.memSizeMB},
                     {"gpu clk   (Hz)", in.gpuClockHz},
                     {"gpu engines", in.gpuEngines}});
  print("SOURCE", {{"scan type", in.scanType},
                   {"src width", in.srcWidth},
                   {"src height", in.srcHeight},
                   {"src fps", in.srcFps},
                   {"src pixel depth", in.srcPixelDepth},
                   {"src out width", in.srcOutWidth},
                   {"src out height", in.srcOutHeight},
                   {"dst pixel depth", in.dstPixelDepth},
                   {"decode output format", in.decodeOutputFormat}});
  print("DEST", {{"dst width", in.dstWidth},
                 {"dst height", in.dstHeight},
                 {"dst fps", in.dstFps},
                 {"horizontal frequency (Hz)", in.horizontalFrequencyHz},
                 {"monitor pixel depth", in.monitorPixelDepth},
                 {"virtual resolution enabled", in.virtualResolutionEnabled},
                 {"virtual resolution w shaders", in.virtualResolutionWithShaders},
                 {"actual dst width", in.actualDstWidth},
                 {"actual dst height", in.actualDstHeight},
                 {"wireless display enabled", in.wirelessDisplayEnabled}});
  print("OTHER", {{"use PCOM", in.usePcom},
                  {"multiple stream", in.multipleStream},
                  {"forceLevel", in.forceLevel}});
  AFSDebugPrint("**************END decision inputs*************\n");
}

void PrintAmount(const char* name, f64 amount) {
  AFSDebugPrint("%-23s: %llu\n", name, TruncateTo<u64>(amount));
}

}  // namespace

bool HasAllDecisionInputs(const DecisionInputs& in) {
  const u32 needed[] = {in.srcFps,
                        in.srcWidth,
                        in.srcPixelDepth,
                        in.srcHeight,
                        in.srcOutWidth,
                        in.srcOutHeight,
                        in.dstPixelDepth,
                        in.gpuClockHz,
                        in.gpuEngines,
                        in.memChannels,
                        in.memClockHz,
                        in.memSizeMB,
                        in.memWidthPerChannel,
                        in.actualDstWidth,
                        in.actualDstHeight,
                        in.monitorPixelDepth,
                        in.dstWidth,
                        in.dstHeight,
                        in.horizontalFrequencyHz,
                        in.dstFps};
  return std::find(std::begin(needed), std::end(needed), 0u) == std::end(needed);
}

DecisionModel::DecisionModel(u32 family, u32 revision)
    : parameters_(&GetParameters(FindFeatureCosts(family, revision))),
      modelLevel_(parameters_ == &kFullModel ? kTopLevel : 1) {}

void DecisionModel::SetFeatureLevelOverride(i32 level) {
  hasOverride_ = true;
  overrideLevel_ = level;
}

bool DecisionModel::RunModel(i32 level, const DecisionInputs& in, ModelResult* result) const {
  AFSDebugPrint("==========START running model===================\n");
  AFSDebugPrint("Assessing Mode         : %d\n", level);
  PrintInputs(in);
  if (!HasAllDecisionInputs(in)) {
    AFSDebugPrint("At least 1 decision input is 0. Return false.\n");
    AFSDebugPrint("MODEL PASSED: 0\n");
    AFSDebugPrint("=========END running model======================\n");
    return false;
  }
  if (!in.multipleStream) result->accumMemBandwidth = result->accumGpuLoad = 0;

  const ModelParameters& parameters = *parameters_;
  const f64 memoryBits = f64(in.memWidthPerChannel) * in.memChannels;
  const f64 physicalBandwidth = std::trunc(memoryBits * in.memClockHz * 2 / 8);
  const f64 effectiveBandwidth = std::trunc(physicalBandwidth * parameters.memEfficiency);
  const f64 engineCycles = std::trunc(in.gpuClockHz * parameters.shaderEfficiency);
  const Load load = EstimateLoad(
      parameters, (in.scanType == 1 ? kInterlacedCosts : kProgressiveCosts)[level], in);

  AFSDebugPrint("Feature Level Assessed : %d\n", level);
  PrintAmount("Physical BW", physicalBandwidth);
  PrintAmount("Effective BW", effectiveBandwidth);
  PrintAmount("Display BW", load.display);
  PrintAmount("Encode BW", 0);
  PrintAmount("Decode BW", load.decode);
  PrintAmount("DWM BW", load.composition);
  PrintAmount("VP BW", load.processing);
  PrintAmount("Virtual Resolution BW", 0);
  PrintAmount("DWM clocks", load.compositionClocks);
  PrintAmount("VP clocks", load.processingClocks);
  PrintAmount("Input Accum Mem BW", f64(result->accumMemBandwidth));
  PrintAmount("Input Accum GPU", f64(result->accumGpuLoad));

  // The first stream already counted what the display, the composition and the system need.
  f64 memoryTotal = std::trunc(load.decode + load.processing / parameters.shaderEfficiency);
  f64 engineTotal = load.processingClocks;
  PrintAmount("Mem BW Needed", memoryTotal);
  if (in.multipleStream) {
    memoryTotal += f64(result->accumMemBandwidth);
    engineTotal += f64(result->accumGpuLoad);
  } else {
    memoryTotal += parameters.baseMemBandwidth + load.composition + load.display;
    engineTotal += load.compositionClocks;
  }
  const f64 memorySlack = effectiveBandwidth - memoryTotal;
  const f64 engineSlack = engineCycles - engineTotal;
  AFSDebugPrint("Mem BW Slack (Bps)     : %lld\n", TruncateTo<i64>(memorySlack));
  AFSDebugPrint("GPU Slack (Hz)         : %lld\n", TruncateTo<i64>(engineSlack));

  result->memClockRequestHz =
      TruncateTo<u32>(memoryTotal * 8 / (2 * parameters.memEfficiency * memoryBits));
  result->gpuClockRequestHz = TruncateTo<u32>(engineTotal / parameters.shaderEfficiency);
  PrintAmount("Mem CLK Req (Hz)", result->memClockRequestHz);
  PrintAmount("GPU CLK Req (Hz)", result->gpuClockRequestHz);

  const bool passes = memorySlack > 0 && engineSlack > 0;
  if (passes || !in.multipleStream) {
    result->accumMemBandwidth = TruncateTo<u64>(memoryTotal);
    result->accumGpuLoad = TruncateTo<u64>(engineTotal);
  }
  PrintAmount("Out Accum Mem BW", f64(result->accumMemBandwidth));
  PrintAmount("Out Accum GPU", f64(result->accumGpuLoad));
  AFSDebugPrint("MODEL PASSED           : %d\n", passes);
  AFSDebugPrint("=========END running model======================\n");
  return passes;
}

bool DecisionModel::IsRestricted(const DecisionInputs& in) const {
  return in.restrictLevels || (parameters_->restrictSmallMemory && in.memSizeMB < kSmallMemoryMB);
}

bool DecisionModel::IsAllowed(i32 level, const DecisionInputs& in) const {
  return level <= GetSupportedFeatureLevel() || in.forceLevel;
}

bool DecisionModel::CheckMode(i32 level, const DecisionInputs& in, ModelResult* result) const {
  if (level == 2) return RunModel(level, in, result);  // no limit holds for it
  if (level < 0 || level > kTopLevel || !IsAllowed(level, in)) return false;
  if (level > 1 && IsRestricted(in)) return false;
  if (level >= 6 && (in.memChannels == 1 || in.dstPixelDepth == 10)) return false;
  return RunModel(level, in, result);
}

i32 DecisionModel::AssessPcomMode(const DecisionInputs& in, ModelResult* result,
                                  bool* passes) const {
  *passes = true;
  if (in.forceLevelTwo) {
    RunModel(2, in, result);
    return 2;
  }
  const i32 topLevel = in.srcFps > 30 ? 7 : 6;
  if (CheckMode(topLevel, in, result)) return topLevel;
  if (IsAllowed(4, in) && !IsRestricted(in) && RunModel(4, in, result)) return 4;
  if (IsAllowed(1, in) && RunModel(1, in, result)) return 1;
  *passes = IsAllowed(0, in) && RunModel(0, in, result);
  return 0;
}

i32 DecisionModel::AssessSvMode(const DecisionInputs& in, ModelResult* result, bool* passes) const {
  *passes = true;
  if (in.forceLevelTwo) {
    RunModel(2, in, result);
    return 2;
  }
  if (IsAllowed(5, in) && !IsRestricted(in) && RunModel(5, in, result)) return 5;
  *passes = IsAllowed(3, in) && !IsRestricted(in) && RunModel(3, in, result);
  return 3;
}

void ApplyLevelFeatures(i32 level, LevelFeatureBlock* block) {
  if (level < 0 || level > kTopLevel) return;
  for (const LevelFeature& row : kLevelFeatureBits) {
    if (row.bits[level] != kKept) (*block)[row.feature] = row.bits[level];
  }
}

void AccumulateLevelFeatures(i32 maxLevel, LevelFeatureBlock* block) {
  for (i32 level = 0; level <= std::min(maxLevel, kTopLevel); ++level) {
    for (const LevelFeature& row : kLevelFeatureBits) {
      if (row.bits[level] != kKept) (*block)[row.feature] |= row.bits[level];
    }
  }
}

}  // namespace roz
