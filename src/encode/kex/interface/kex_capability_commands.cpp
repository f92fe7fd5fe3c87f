#include "encode/kex/interface/kex_capability_commands.h"

#include <algorithm>
#include <bit>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/os/power_services.h"
#include "core/os/system_event_listener.h"
#include "encode/kex/session/kex_stream_limits.h"

namespace roz {

namespace {

// --- Modes

u32 GetOfferedModes(const KexCommandCall& call) {
  const u32 modes = call.device->kexEncodeOptions->modeMask & (kKexFull | kKexSvc | kKexEntropy);
  return call.level >= kKexSvcLevel ? modes : modes & ~kKexSvc;
}

// --- What a mode can do

struct ModeCapabilities {
  u32 unused, mask;
  u32 sizesAndBitRate[5];  // as the engine has them
  u32 usageCount, usages[10];
  u32 profileCount, profiles[64];
  u32 levelCount, levels[64];
  u32 methodCount, methods[16];  // of rate control
  u32 features[10];
};
static_assert(sizeof(ModeCapabilities) == 700);

// A word of the engine's capabilities, or a flag in one of its bytes.
struct Feature {
  u32 index;  // among ModeCapabilities::features; the first of them is no feature
  u32 level;  // of the interface
  i32 bit;    // of the mask
  u32 word;
  i32 byte = -1;
};
constexpr Feature kFullFeatures[] = {
    {1, 4, 0, kKexFlags, 0},          {2, 5, 1, kKexFullMaxReferences},
    {3, 5, 1, kKexFullMinReferences}, {4, 6, 2, kKexFullFeatures, 0},
    {5, 8, 3, kKexFullFeatures, 1},   {6, 9, 4, kKexFullFeatures, 2},
    {7, 9, 4, kKexFullFeatures, 3},   {8, 15, 5, kKexFullFeatures2, 0},
    {9, 16, 6, kKexFullFeatures2, 1},
};
constexpr u32 kKexSvcFeatures = 72;
constexpr Feature kSvcFeatures[] = {
    {1, 0, -1, kKexFlags, 0},           {2, 0, -1, kKexSvcMaxTemporalLayer},
    {3, 0, -1, kKexSvcMaxQualityLayer}, {4, 0, -1, kKexSvcQualityMode3},
    {5, 0, -1, kKexSvcFlags, 0},        {6, 5, 0, kKexSvcMaxReferences},
    {7, 5, 0, kKexSvcMinReferences},    {8, 6, 1, kKexSvcFeatures, 0},
};

constexpr u32 kUsageList = 5;

u32 MapUsageOut(u32 usage) {
  constexpr u32 kCodes[] = {0, 1, 3, 4, 2};
  return usage < std::size(kCodes) ? kCodes[usage] : 0;
}

template <u32 capacity>
void CopyList(const KexCapabilityBlock& block, u32 word, u32* count, u32 (&values)[capacity]) {
  const std::span<const u32> list = GetKexList(block, word);
  *count = u32(std::min<size_t>(list.size(), capacity));
  std::copy_n(list.begin(), *count, values);
}

void DescribeMode(const KexCapabilityBlock& block, u32 mode, u32 level, ModeCapabilities* out) {
  const bool isFull = mode == kKexFull;
  std::copy_n(block.words, std::size(out->sizesAndBitRate), out->sizesAndBitRate);
  CopyList(block, kUsageList, &out->usageCount, out->usages);
  std::transform(out->usages, out->usages + out->usageCount, out->usages, MapUsageOut);
  CopyList(block, kKexProfileList, &out->profileCount, out->profiles);
  CopyList(block, kKexLevelList, &out->levelCount, out->levels);
  CopyList(block, isFull ? kKexMethodList : kKexSvcMethodList, &out->methodCount, out->methods);

  out->features[0] = HasKexFlag(block, isFull ? kKexFlags : kKexSvcFlags, 1) ? 2 : 1;
  out->mask = 0;
  const std::span<const Feature> features =
      isFull ? std::span<const Feature>(kFullFeatures) : std::span<const Feature>(kSvcFeatures);
  for (const Feature& feature : features) {
    if (level < feature.level) continue;
    out->features[feature.index] = feature.byte < 0
                                       ? block.words[feature.word]
                                       : HasKexFlag(block, feature.word, u32(feature.byte));
    if (feature.bit >= 0) out->mask |= 1u << feature.bit;
  }
}

// --- Questions whose answer takes some work: words of the application's blocks

enum QueryKind : u32 {
  kMacroblockRate = 1,
  kStreamLimits = 2,
  kDecodeFlag = 3,
  kOptimization = 4,
  kPowerSource = 5
};

Result QueryStreamLimits(VideoDevice* device, const u32* query, u32* answer) {
  const u32* const isGiven = query + 1;
  const u32* const values = query + 8;
  const auto get = [&](u32 index) {
    return isGiven[index] == 1 ? std::optional(values[index]) : std::nullopt;
  };
  KexLimitRequest request = {.mode = KexMode(MapKexEngineCode(query[0])),
                             .level = get(0),
                             .width = get(1),
                             .height = get(2),
                             .references = get(3),
                             .reservedReferences = get(4),
                             .layers = get(5)};
  if (isGiven[6] == 1) request.bPictures = values[6] == 1;

  KexStreamLimits limits;
  const Result result = NegotiateStreamLimits(device, request, &limits);
  if (result != kResultOk) return result;
  const u32 words[] = {limits.minLevel,
                       limits.maxLevel,
                       limits.minWidth,
                       limits.maxWidth,
                       limits.minHeight,
                       limits.maxHeight,
                       limits.minReferences,
                       limits.maxReferences,
                       limits.minReservedReferences,
                       limits.maxReservedReferences,
                       limits.minLayers,
                       limits.maxLayers};
  *reinterpret_cast<u8*>(std::ranges::copy(words, answer).out) = limits.bPictures;
  return kResultOk;
}

}  // namespace

EncodeStatus GetKexModeCount(const KexCommandCall& call) {
  call.output->values[0] = u32(std::popcount(GetOfferedModes(call)));
  return kEncodeOk;
}

EncodeStatus ListKexModes(const KexCommandCall& call) {
  const u32 modes = GetOfferedModes(call);
  if (u32(std::popcount(modes)) > call.input->values[0]) return kEncodeListTooSmall;
  u32* const codes = GetKexBlock(call.output->values[1]);
  if (codes == nullptr) return kEncodeBadArgument;
  u32 count = 0;
  for (const u32 code : {1, 3, 2}) {  // in the order of the modes' bits
    if ((modes & MapKexEngineCode(code)) != 0) codes[count++] = code;
  }
  call.output->values[0] = count;
  return kEncodeOk;
}

EncodeStatus GetKexModeCapabilities(const KexCommandCall& call) {
  const u32 mode = MapKexEngineCode(call.input->values[0]);
  u32* const out = GetKexBlock(call.output->values[0]);
  if (mode == 0 || out == nullptr || (mode == kKexSvc && call.level < kKexSvcLevel)) {
    return kEncodeBadArgument;
  }
  KexCapabilityBlock block;
  const Result result = GetKexCapabilities(call.device, &block, mode);
  if (result != kResultOk) return KexResultToStatus(result);
  if (mode != kKexEntropy) {
    DescribeMode(block, mode, call.level, reinterpret_cast<ModeCapabilities*>(out));
    return kEncodeOk;
  }
  out[kKexBlockMask] = 0;
  out[kKexBlockFields] = HasKexFlag(block, 0, 0) ? 2 : 1;
  out[kKexBlockFields + 1] = block.words[1];
  return kEncodeOk;
}

EncodeStatus QueryKexCapability(const KexCommandCall& call) {
  if (call.input->values[1] == 0 || call.output->values[0] == 0) return kEncodeBadArgument;
  const u32* const query = GetKexBlock(call.input->values[1]) + kKexBlockFields;
  u32* const answer = GetKexBlock(call.output->values[0]) + kKexBlockFields;
  const KexEncodeOptions& options = *call.device->kexEncodeOptions;
  switch (call.input->values[0]) {
    case kMacroblockRate:
      return KexResultToStatus(EstimateMacroblockRate(
          call.device, KexMode(MapKexEngineCode(query[0])), query[1], query[2] != 0, answer));
    case kStreamLimits:
      return KexResultToStatus(QueryStreamLimits(call.device, query, answer));
    case kDecodeFlag:
      *answer = options.capsFlag ? 2 : 1;
      return kEncodeOk;
    case kOptimization:
      *answer = options.bigSwOptimizationP2;
      return kEncodeOk;
    case kPowerSource: {
      const SystemEventListener* const listener = call.device->shell->listener.get();
      if (listener == nullptr || listener->power == nullptr) return kEncodeFailed;
      answer[0] = listener->power->GetAcLineStatus();
      answer[1] = listener->power->GetBatteryPercent();
      return kEncodeOk;
    }
    default:
      return kEncodeBadArgument;
  }
}

EncodeStatus ListKexDisplayModes(const KexCommandCall& call) {
  constexpr u32 kModeList = 60;
  KexCapabilityBlock block;
  const Result result = GetKexCapabilities(call.device, &block, kKexDisplay);
  if (result != kResultOk) return KexResultToStatus(result);
  const std::span<const u32> modes = GetKexList(block, kModeList);
  call.output->values[0] = u32(modes.size());
  std::ranges::copy(modes, &call.output->values[1]);
  return kEncodeOk;
}

}  // namespace roz
