#include "gpu/family/engine_params.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/family/number_set.h"
#include "platform/rounding.h"

namespace roz {
namespace {

struct EncoderRow {
  u32 generation;
  bool isNewer;       // larger SVC streams, clock limits, two more features
  bool hasBPictures;  // in Full mode
  u64 options;        // numbers from 1
};

// clang-format off
constexpr EncoderRow kEncoders[] = {  // by GpuVariant
    {1, false, false, NumberSet({4})},
    {1, false, false, NumberSet({4})},
    {0, false, false, 0},
    {2, false, true,  NumberSet({1})},
    {2, false, true,  NumberSet({1, 9})},
    {2, false, true,  NumberSet({1, 2})},
    {2, false, true,  NumberSet({1})},
    {3, false, true,  NumberSet({1, 3, 5, 6})},
    {3, false, true,  NumberSet({1, 3, 5, 6, 9})},
    {3, true,  false, NumberSet({1, 3, 6, 8, 9, 14})},
    {3, false, true,  NumberSet({1, 3, 5, 6, 7, 12})},
    {3, false, true,  NumberSet({1, 3, 5, 6, 7, 12})},
    {3, false, false, NumberSet({1, 3, 6, 7, 12, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})},
    {4, true,  false, NumberSet({1, 3, 5, 6, 8, 9, 10, 11, 14})}};
// clang-format on
static_assert(std::size(kEncoders) == kGpuVariantCount);

struct Alignment {
  u32 width, height, pitch;
};

Alignment GetAlignment(u32 generation) {
  if (generation == 0) return {1, 1, 1};
  return generation == 1 ? Alignment{16, 16, 16} : Alignment{16, 2, 8};
}

// Words of a capability block.
constexpr u32 kSizes = 0, kProfiles = 16, kLevels = 25, kFlags = 42;
constexpr u32 kMaxBitRate = 100'000'000;
constexpr u32 kSmallestSide = 64;

void Put(KexCapabilityBlock& block, u32 word, std::initializer_list<u32> values) {
  std::copy(values.begin(), values.end(), block.words + word);
}

constexpr u32 Bytes(bool a, bool b, bool c = false, bool d = false) {
  return u32(a) | u32(b) << 8 | u32(c) << 16 | u32(d) << 24;
}

void PutProfiles(KexCapabilityBlock& block) { Put(block, kProfiles, {3, 66, 77, 100}); }

void PutRateControlMethods(KexCapabilityBlock& block, u32 word) {
  Put(block, word, {5, 0, 3, 4, 5, 6});
}

// Macroblocks per second at a clock, for the three presets.
void PutThroughput(KexCapabilityBlock& block, u32 word) {
  Put(block, word, {70000, 721050, 70000, 616680, 70000, 326700});
}

}  // namespace

EngineParams::EngineParams(GpuVariant variant)
    : isNewer_(kEncoders[u32(variant)].isNewer),
      hasBPictures_(kEncoders[u32(variant)].hasBPictures) {
  const EncoderRow& row = kEncoders[u32(variant)];
  generation = row.generation;
  if (generation == 0) return;

  minOutputsFull = 3;
  numFeedbackFull = 16;
  minOutputsEntropy = 12;
  numFeedbackEntropy = 64;
  minOutputsDisplay = 3;
  numFeedbackDisplay = 16;
  numTasksDisplay = 6;
  if (isNewer_) {
    engineValueA = 60000;
    engineValueB = 50000;
  }
  blockMask = 15;
  for (u32 i = 0; i < std::size(options); ++i) options[i] = Contains(row.options, i + 1);
}

Result EngineParams::Initialize(VideoDevice* device) {
  if (device == nullptr) return kResultFailed;
  if (generation == 0) return kResultOk;
  if (generation == 4) {
    constexpr u16 kSpecialDevice = 0x686C;
    const DeviceShell* const shell = device->shell;
    if (shell == nullptr || shell->platform == nullptr) return kResultInvalid;
    if (shell->platform->adapter.deviceId == kSpecialDevice) options[12] = true;
  }

  const bool isLarge = generation >= 3;
  FillFullBlock(isLarge ? 4096 : 1920, isNewer_ ? 4096 : isLarge ? 2160 : 1920);
  FillSvcBlock(isNewer_ ? 4096 : 1920, isNewer_ ? 4096 : 1920);

  Put(blocks_[2], 0, {1, 16});

  KexCapabilityBlock& display = blocks_[3];
  Put(display, kSizes, {1920, 640, 1088, 480, kMaxBitRate, 1, 1});
  PutProfiles(display);
  Put(display, kLevels, {6, 30, 31, 32, 40, 41, 42});
  Put(display, kFlags, {1});
  Put(display, 43, {6, 0, 3, 1, 5, 4, 6});  // rate-control methods
  Put(display, 60, {3, 0, 1, 2});
  return kResultOk;
}

void EngineParams::FillFullBlock(u32 maxWidth, u32 maxHeight) {
  KexCapabilityBlock& block = blocks_[0];
  Put(block, kSizes, {maxWidth, kSmallestSide, maxHeight, kSmallestSide, kMaxBitRate});
  const bool hasSecondUsage = generation >= 2;
  if (hasSecondUsage) {
    Put(block, 5, {2, 1, 4});
  } else {
    Put(block, 5, {1, 1});
  }
  PutProfiles(block);
  FillLevels(block);
  Put(block, kFlags, {Bytes(hasBPictures_, true)});
  PutRateControlMethods(block, 43);
  PutThroughput(block, 62);
  const bool hasDualPipe = generation >= 2;
  Put(block, 68, {Bytes(false, hasDualPipe, isNewer_, isNewer_), Bytes(options[8], options[10])});
}

void EngineParams::FillSvcBlock(u32 maxWidth, u32 maxHeight) {
  KexCapabilityBlock& block = blocks_[1];
  Put(block, kSizes, {maxWidth, kSmallestSide, maxHeight, kSmallestSide, kMaxBitRate, 1, 1});
  PutProfiles(block);
  FillLevels(block);
  Put(block, 43, {3, 0, 0, Bytes(false, true)});  // layer limits, then flags
  PutRateControlMethods(block, 47);
  PutThroughput(block, 66);
}

void EngineParams::FillLevels(KexCapabilityBlock& block) const {
  Put(block, kLevels, {15, 10, 11, 12, 13, 20, 21, 22, 30, 31, 32, 40, 41, 42, 50, 51});
  if (generation < 3) return;
  block.words[kLevels] = 16;
  block.words[kLevels + 16] = 52;
}

const KexCapabilityBlock& EngineParams::GetBlock(u32 mask) const {
  for (u32 i = 0; i < std::size(blocks_); ++i) {
    if ((mask >> i & 1) != 0) return blocks_[i];
  }
  return blocks_[0];
}

void EngineParams::GetValueList(u32 index, u32* count, u32* values) const {
  if (count == nullptr) return;
  if (index > 4) {
    ROZ_LOG(kLogKexEncode);
    *count = 0;
    return;
  }
  const u32 list[] = {0, index + 1};
  *count = values != nullptr ? std::min<u32>(*count, std::size(list)) : std::size(list);
  if (values != nullptr) std::copy_n(list, *count, values);
}

u32 EngineParams::AlignWidth(u32 size, bool halve) const {
  return RoundUp(halve ? size / 2 : size, GetAlignment(generation).width);
}

u32 EngineParams::AlignHeight(u32 size, bool halve) const {
  return RoundUp(halve ? size / 2 : size, GetAlignment(generation).height);
}

u32 EngineParams::AlignPitch(u32 size) const {
  return RoundUp(size, GetAlignment(generation).pitch);
}

}  // namespace roz
