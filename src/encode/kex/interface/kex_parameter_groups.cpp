#include "encode/kex/interface/kex_parameter_groups.h"
#include "platform/rounding.h"

#include <algorithm>
#include <cstddef>
#include <iterator>
#include <span>

namespace roz {
namespace {

enum class Rule : u8 {
  Copy,
  Flag,       // written: 1 if it is 1, else 0
  Byte,       // the block has one byte
  LowByte,    // of the word; written as a flag
  Clock,      // the low 22 bits; the others stay, in either direction
  ClockTime,  // the low 17 bits
  ReadOnly
};

// Words of a block, and where they stand in the configuration. Optional ones need a level of the
// interface, and have a bit in the block's mask.
struct Field {
  u16 offset = 0, word = 0, count = 1;
  Rule rule = Rule::Copy;
  u8 level = 0;
  i8 bit = -1;
};

#define ROZ_GROUP(name, member) \
  constexpr u16 name = offsetof(KexSessionConfig, member) / sizeof(u32)
ROZ_GROUP(kPicture, pictureControl);
ROZ_GROUP(kLayers, layers);
ROZ_GROUP(kRate, rateControl);
ROZ_GROUP(kMotion, motionEstimation);
ROZ_GROUP(kDistortion, rateDistortion);
ROZ_GROUP(kLogging, enablePerfLogging);
ROZ_GROUP(kVui, vui);
ROZ_GROUP(kBuffering, bufferingPeriod);
ROZ_GROUP(kTiming, pictureTiming);
ROZ_GROUP(kPanScan, rectangles);
ROZ_GROUP(kSeventeen, group17);
ROZ_GROUP(kEighteen, group18);
ROZ_GROUP(kNineteen, group19);
#undef ROZ_GROUP

using enum Rule;

constexpr Field kPictureFields[] = {{8, kPicture, 3},
                                    {20, kPicture + 3, 11},
                                    {72, kPicture + 16},
                                    {84, kPicture + 20, 1, Copy, 3, 0},
                                    {88, kPicture + 21, 1, Copy, 3, 1},
                                    {92, kPicture + 22, 1, Copy, 3, 2},
                                    {100, kPicture + 23, 1, Copy, 3, 4},
                                    {108, kPicture + 14, 1, Copy, 3, 6},
                                    {112, kPicture + 24, 1, Copy, 4, 7},
                                    {116, kPicture + 29, 1, LowByte, 4, 7},
                                    {120, kPicture + 30, 1, Copy, 6, 8},
                                    {128, kPicture + 32, 1, Copy, 6, 9}};
constexpr Field kRateFields[] = {{8, kRate, 4},
                                 {24, kRate + 9},
                                 {28, kRate + 4, 5},
                                 {48, kRate + 11, 1, Copy, 3, 0},
                                 {52, kRate + 10, 1, Copy, 3, 1},
                                 {56, kRate + 16, 1, Copy, 4, 2},
                                 {60, kRate + 17, 1, Copy, 4, 3},
                                 {64, kRate + 18, 1, Copy, 4, 4},
                                 {68, kRate + 19, 1, Copy, 4, 5},
                                 {72, kRate + 20, 1, Copy, 4, 6},
                                 {76, kRate + 21, 1, Copy, 4, 7},
                                 {80, kRate + 22, 1, Copy, 4, 8},
                                 {84, kRate + 23, 1, Copy, 6, 9},
                                 {88, kRate + 24, 1, Copy, 7, 10},
                                 {92, kRate + 25, 1, Copy, 7, 11}};
constexpr Field kMotionFields[] = {{8, kMotion, 20}, {88, kMotion + 20, 4, Copy, 6, 0}};
constexpr Field kDistortionFields[] = {{8, kDistortion, 4},
                                       {24, kDistortion + 10, 2},
                                       {32, kDistortion + 12, 1, Byte},
                                       {36, kDistortion + 4, 6, Copy, 6, 0}};
constexpr Field kVuiFields[] = {{8, kVui, 1, Flag},         {12, kVui + 1, 3},
                                {24, kVui + 4, 1, Flag},    {28, kVui + 5},
                                {32, kVui + 6, 1, Flag},    {36, kVui + 7, 2},
                                {44, kVui + 9, 1, Flag},    {48, kVui + 10, 3},
                                {60, kVui + 13, 1, Flag},   {64, kVui + 14, 2},
                                {72, kVui + 16, 1, Flag},   {76, kVui + 17, 3},
                                {88, kVui + 20, 1, Flag},   {92, kVui + 21, 3},
                                {232, kVui + 56},           {360, kVui + 88},
                                {488, kVui + 120, 5},       {508, kVui + 125, 1, Flag},
                                {512, kVui + 126, 1, Flag}, {516, kVui + 127, 7}};
constexpr Field kBufferingFields[] = {{8, kBuffering, 1, Flag}, {12, kBuffering + 1, 66}};
constexpr Field kTimingFields[] = {{8, kTiming, 1, Flag},
                                   {12, kTiming + 1, 3},
                                   {24, kTiming + 4, 3},
                                   {36, kTiming + 7, 3, Clock},
                                   {48, kTiming + 10, 3, ClockTime},
                                   {60, kTiming + 13, 3}};
constexpr Field kPanScanFields[] = {{8, kPanScan, 1, Flag}, {12, kPanScan + 1, 17}};
constexpr Field kSeventeenFields[] = {{8, kSeventeen, 1, Flag}, {12, kSeventeen + 1}};
constexpr Field kLayerFields[] = {{8, kLayers, 9},
                                  {44, kLayers + 9, 1, Byte},
                                  {45, kLayers + 10, 1, Byte},
                                  {46, kLayers + 11, 1, Byte},
                                  {47, kLayers + 12, 1, Byte},
                                  {48, kLayers + 13},
                                  {52, kLayers + 15, 1, LowByte, 5, 0},
                                  {56, kLayers + 14, 1, Copy, 6, 1}};
constexpr Field kNineteenFields[] = {{8, kNineteen}};

constexpr Field kDisplayFields[] = {{8, kPicture + 6},
                                    {12, kPicture + 19},
                                    {16, kPicture},
                                    {20, kRate, 3},
                                    {32, kRate + 4},
                                    {40, kEighteen, 1, Copy, 4, 1},
                                    {44, kRate + 8, 1, Copy, 5, 2},
                                    {48, kRate + 10, 1, Copy, 5, 3},
                                    {52, kRate + 16, 1, Copy, 5, 4},
                                    {56, kRate + 17, 1, Copy, 5, 5},
                                    {60, kRate + 18, 1, Copy, 5, 6},
                                    {64, kPicture + 3, 1, Copy, 5, 7},
                                    {68, kPicture + 13, 1, Copy, 5, 8},
                                    {72, kRate + 23, 1, Copy, 6, 9},
                                    {80, kRate + 5, 1, Copy, 6, 11},
                                    {84, kRate + 6, 1, Copy, 6, 12},
                                    {88, kMotion + 1, 1, Copy, 6, 13},
                                    {92, kMotion + 2, 1, Copy, 6, 14},
                                    {96, kVui + 16, 1, Copy, 6, 15}};
constexpr Field kDisplayWords[] = {{4, kPicture + 1, 2},
                                   {12, kPicture + 4, 2},
                                   {20, kPicture + 7, 6},
                                   {48, kPicture + 16},
                                   {56, kRate + 3, 1, ReadOnly},
                                   {60, kRate + 7},
                                   {64, kRate + 9, 1, ReadOnly},
                                   {68, kRate + 11},
                                   {72, kRate + 20},
                                   {80, kMotion},
                                   {84, kMotion + 3, 17},
                                   {156, kDistortion, 4},
                                   {172, kDistortion + 10, 2},
                                   {180, kDistortion + 12, 1, Byte},
                                   {188, kLogging}};

struct Group {
  u32 mask;
  std::span<const Field> fields;
};

Group GetGroup(KexParameterGroup group) {
  switch (group) {
    case kKexGroupPicture:
      return {kKexPictureControl, kPictureFields};
    case kKexGroupRate:
    case kKexGroupLayerRate:
      return {kKexRateControl, kRateFields};
    case kKexGroupMotion:
      return {kKexMotionEstimation, kMotionFields};
    case kKexGroupDistortion:
      return {kKexRateDistortion, kDistortionFields};
    case kKexGroupVui:
      return {kKexVui, kVuiFields};
    case kKexGroupBuffering:
      return {kKexBufferingPeriod, kBufferingFields};
    case kKexGroupTiming:
      return {kKexPictureTiming, kTimingFields};
    case kKexGroupPanScan:
      return {kKexRectangles, kPanScanFields};
    case kKexGroupSeventeen:
      return {kKexGroup17, kSeventeenFields};
    case kKexGroupLayers:
      return {kKexLayers, kLayerFields};
    case kKexGroupNineteen:
      return {kKexGroup19, kNineteenFields};
  }
  return {};
}

constexpr u32 kMask = 1;  // word of every block

u32 Merge(u32 to, u32 from, u32 bits) { return (to & ~bits) | (from & bits); }
constexpr u32 kClockBits = (1 << 22) - 1, kClockTimeBits = (1 << 17) - 1;

bool HasBit(u32 mask, i32 bit) { return (mask >> bit & 1) != 0; }

u8& ByteAt(u32* block, u32 offset) { return reinterpret_cast<u8*>(block)[offset]; }
u8 ByteAt(const u32* block, u32 offset) { return reinterpret_cast<const u8*>(block)[offset]; }

void ReadField(const Field& field, const u32* words, u32* block) {
  if (field.rule == Byte) {
    ByteAt(block, field.offset) = u8(words[0]);
    return;
  }
  u32* const to = block + field.offset / sizeof(u32);
  for (u32 i = 0; i < field.count; ++i) {
    to[i] = field.rule == Clock       ? Merge(to[i], words[i], kClockBits)
            : field.rule == ClockTime ? Merge(to[i], words[i], kClockTimeBits)
            : field.rule == LowByte   ? words[i] & 0xFF
                                      : words[i];
  }
}

void WriteField(const Field& field, const u32* block, u32* words) {
  if (field.rule == Byte) {
    words[0] = ByteAt(block, field.offset);
    return;
  }
  const u32* const from = block + field.offset / sizeof(u32);
  for (u32 i = 0; i < field.count && field.rule != ReadOnly; ++i) {
    words[i] = field.rule == Clock       ? Merge(words[i], from[i], kClockBits)
               : field.rule == ClockTime ? Merge(words[i], from[i], kClockTimeBits)
               : field.rule == LowByte   ? Merge(words[i], from[i] == 1, 0xFF)
               : field.rule == Flag      ? u32(from[i] == 1)
                                         : from[i];
  }
}

const u32* GetWords(const KexSessionConfig& config) {
  return reinterpret_cast<const u32*>(&config);
}
u32* GetWords(KexSessionConfig* config) { return reinterpret_cast<u32*>(config); }

constexpr u32 GetLayerWords(u32 layer) { return layer * sizeof(KexRateControlConfig) / 4; }

// How applications number the ways in which intra macroblocks move over the picture.
constexpr u32 kRefreshCodes[] = {0, 6, 7};

u32 GetRefreshCode(const KexSessionConfig& config) {
  const u32 mode = config.pictureControl.intraRefreshMode;
  return mode < std::size(kRefreshCodes) ? kRefreshCodes[mode] : 0;
}

bool SetRefreshCode(u32 code, KexPictureControlConfig* config) {
  const auto found = std::ranges::find(kRefreshCodes, code);
  if (found == std::end(kRefreshCodes)) return false;
  config->intraRefreshMode = u32(found - kRefreshCodes);
  return true;
}

// Words of the picture's block that no rule covers. Some exist on one level only.
enum PictureWord : u32 {
  kSliceCount = 16,
  kRefreshCode = 17,
  kTemporalLayers = 24,
  kAlwaysOne = 26,
  kSliceMode = 31
};
constexpr u32 kFirstLayerLevel = 3, kSliceModeLevel = 6;

void ReadPictureWords(const KexGroupContext& context, const KexSessionConfig& config, u32* block) {
  const KexPictureControlConfig& picture = config.pictureControl;
  if (picture.numMbsPerSlice != 0) {
    block[kSliceCount] = DivideUp(context.macroblockCount, picture.numMbsPerSlice);
  }
  block[kRefreshCode] = GetRefreshCode(config);
  if (context.level == kFirstLayerLevel) {
    block[kTemporalLayers] = config.layers.numTemporalEnhancementLayers;
    block[kAlwaysOne] = 1;
    block[kMask] |= 0x28;
  }
  if (context.level >= kSliceModeLevel) {
    block[kSliceMode] = picture.sliceMode == 1 || picture.sliceMode == 2 ? picture.sliceMode : 0;
  }
}

bool WritePictureWords(u32 level, const u32* block, KexSessionConfig* config) {
  if (level == kFirstLayerLevel) {
    config->groups |= kKexLayers;
    if (HasBit(block[kMask], 3)) {
      config->layers.numTemporalEnhancementLayers = block[kTemporalLayers];
    }
  }
  if (level >= kSliceModeLevel && HasBit(block[kMask], 9)) {
    config->pictureControl.sliceMode = block[kSliceMode] == 2 ? 2 : 1;
  }
  if (level < kFirstLayerLevel) return true;
  KexPictureControlConfig& picture = config->pictureControl;
  return SetRefreshCode(block[kRefreshCode], &picture) &&
         (picture.intraRefreshMode == 0 || picture.intraRefreshNumMbsPerSlot != 0);
}

}  // namespace

void ReadKexGroup(KexParameterGroup id, const KexGroupContext& context,
                  const KexSessionConfig& config, u32 layer, u32* block) {
  const Group group = GetGroup(id);
  const u32* const words = GetWords(config) + GetLayerWords(layer);
  if (id != kKexGroupTiming) block[kMask] = 0;
  for (const Field& field : group.fields) {
    if (context.level < field.level) continue;
    ReadField(field, words + field.word, block);
    if (field.bit >= 0) block[kMask] |= 1u << field.bit;
  }
  if (id == kKexGroupPicture) ReadPictureWords(context, config, block);
}

bool WriteKexGroup(KexParameterGroup id, const KexGroupContext& context, const u32* block,
                   u32 layer, KexSessionConfig* config) {
  const Group group = GetGroup(id);
  u32* const words = GetWords(config) + GetLayerWords(layer);
  for (const Field& field : group.fields) {
    const bool isGiven = field.bit < 0 || HasBit(block[kMask], field.bit);
    if (context.level >= field.level && isGiven) WriteField(field, block, words + field.word);
  }
  config->groups |= group.mask << layer;
  return id != kKexGroupPicture || WritePictureWords(context.level, block, config);
}

// --- Display

namespace {

enum DisplayWord : u32 { kRefreshCount = 9, kFillerData = 19, kDisplayRefreshCode = 11 };
constexpr u32 kRefreshLevel = 4, kFillerLevel = 6;
constexpr i32 kRefreshBit = 0, kFillerBit = 10;

bool IsWanted(u32 level, const u32* block, u32 leastLevel, i32 bit) {
  return level >= leastLevel && (bit < 0 || HasBit(block[kMask], bit));
}

}  // namespace

void ReadKexDisplayGroup(u32 level, const KexSessionConfig& config, u32* block) {
  for (const Field& field : kDisplayFields) {
    if (IsWanted(level, block, field.level, field.bit)) {
      ReadField(field, GetWords(config) + field.word, block);
    }
  }
  const KexPictureControlConfig& picture = config.pictureControl;
  if (IsWanted(level, block, kRefreshLevel, kRefreshBit)) {
    block[kRefreshCount] = picture.intraRefreshMode != 0 ? picture.intraRefreshNumMbsPerSlot : 0;
  }
  if (IsWanted(level, block, kFillerLevel, kFillerBit)) {
    block[kFillerData] = config.rateControl[0].fillerDataEnable != 0;
  }
}

void WriteKexDisplayGroup(u32 level, const u32* block, KexSessionConfig* config) {
  for (const Field& field : kDisplayFields) {
    if (!IsWanted(level, block, field.level, field.bit)) continue;
    WriteField(field, block, GetWords(config) + field.word);
    if (field.word == kEighteen) config->groups |= kKexGroup18;
  }
  if (IsWanted(level, block, kRefreshLevel, kRefreshBit) && block[kRefreshCount] != 0) {
    config->pictureControl.intraRefreshNumMbsPerSlot = block[kRefreshCount];
    config->pictureControl.intraRefreshMode = 1;
  }
  if (IsWanted(level, block, kFillerLevel, kFillerBit)) {
    config->rateControl[0].fillerDataEnable = block[kFillerData] == 1 ? 2 : 0;
  }
  config->groups |= kKexPictureControl | kKexRateControl;
  if (level >= kFillerLevel) config->groups |= kKexMotionEstimation | kKexVui;
}

void ReadKexDisplayWords(const KexSessionConfig& config, u32* block) {
  for (const Field& field : kDisplayWords) ReadField(field, GetWords(config) + field.word, block);
  block[kDisplayRefreshCode] = GetRefreshCode(config);
}

bool WriteKexDisplayWords(const u32* block, KexSessionConfig* config) {
  for (const Field& field : kDisplayWords) WriteField(field, block, GetWords(config) + field.word);
  config->groups |= kKexPictureControl | kKexRateControl | kKexMotionEstimation |
                    kKexRateDistortion | kKexPerformanceLogging;
  return SetRefreshCode(block[kDisplayRefreshCode], &config->pictureControl);
}

}  // namespace roz
