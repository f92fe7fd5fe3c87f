/*
 * Works out which values a property may take from the current values of others. Each rule lists
 * its source properties and one callback, which either narrows a range or accepts or refuses a
 * single list value. Callbacks read their sources by position, so the order of ids in a rule must
 * match the indexes used in its function. The H.264 rules count in macroblocks, the HEVC ones in
 * luma samples.
 */
#include "encode/xep/property/limit_rules.h"

#include <algorithm>

#include "encode/xep/header/h264_level_limits.h"
#include "encode/xep/property/analysis_properties.h"
#include "encode/xep/property/h264_properties.h"
#include "encode/xep/property/hevc_properties.h"
#include "platform/rounding.h"

namespace roz {
namespace {

// Sizes that are out of all bounds wrap; the range of the width or height itself refuses them.
u32 ToMacroblocks(u32 pixels) { return DivideUp(pixels, 16); }

// Can only lower the maximum, so a bound above the property's own range changes nothing.
Result LimitMaximum(PropertyRange& range, u32 bound) {
  range.maximum = std::min(range.maximum, bound);
  return kResultOk;
}

// Width or height: {level, the other one}.
Result NarrowH264Size(const u32* sources, PropertyRange& range) {
  const u32 other = ToMacroblocks(sources[1]);
  if (other == 0) return kResultInvalid;
  // Dividing before multiplying keeps whole macroblocks. With a limit of 8192 and a height of
  // 1088, 8192 / 68 gives 120 macroblocks, so a width of 1920.
  return LimitMaximum(range, GetH264LevelLimits(sources[0]).maxFrameSize / other * 16);
}

// {width, height}
bool AllowsH264Level(const u32* sources, u32 level) {
  return GetH264LevelLimits(level).maxFrameSize >=
         ToMacroblocks(sources[0]) * ToMacroblocks(sources[1]);
}

// {long-term references, temporal layers, level, width, height, B pictures}
Result NarrowReferenceFrames(const u32* sources, PropertyRange& range) {
  // Indexed by the number of temporal layers, from 0 to 4.
  static constexpr u32 kFramesOfLayers[] = {0, 1, 1, 2, 4};

  const u32 longTerm = sources[0], layers = sources[1];
  const u32 size = ToMacroblocks(sources[3]) * ToMacroblocks(sources[4]);
  if (size == 0) return kResultInvalid;
  const u32 frames = GetH264LevelLimits(sources[2]).maxBufferSize / size;
  // Not even one picture of this size fits the level's buffer, so no range can be offered.
  if (frames == 0) return kResultFailed;

  u32 needed = sources[5] != 0 ? 2 : 1;
  if (layers > 1 || longTerm != 0) {
    // Three layers and one long-term reference need 2 + 1 = 3 frames, or fewer if the level holds
    // fewer. This replaces the count from B pictures above.
    needed = std::min((layers <= 4 ? kFramesOfLayers[layers] : 0) + longTerm, frames);
  }
  range.minimum = std::max(range.minimum, needed);
  return LimitMaximum(range, frames);
}

// {width, height}
bool AllowsStatistics(const u32* sources, u32 mode) {
  // Both dimensions must reach the limit before a nonzero mode is refused: 4096x2048 still passes,
  // 3840x2160 does not.
  return mode == 0 || sources[0] < 3840 || sources[1] < 2160;
}

// Width or height: {level, the other one}.
Result NarrowHevcSize(const u32* sources, PropertyRange& range) {
  if (sources[1] == 0) return kResultInvalid;
  // At level 120 and a height of 1088, 2228224 / 1088 allows a width of 2048. An unknown level has
  // size 0 and brings the maximum down to 0.
  return LimitMaximum(range, HevcMaxLumaPictureSize(sources[0]) / sources[1]);
}

// {width, height}
bool AllowsHevcLevel(const u32* sources, u32 level) {
  return HevcMaxLumaPictureSize(level) >= sources[0] * sources[1];
}

// {codec}: the last two modes are H.264's.
bool AllowsUnifiedMode(const u32* sources, u32 mode) {
  return mode <= 3 || sources[0] == AnalysisProperty::kH264;
}

// {codec}: only HEVC has blocks as large as the last one.
bool AllowsUnifiedGranularity(const u32* sources, u32 granularity) {
  return granularity <= 3 || sources[0] == AnalysisProperty::kHevc;
}

}  // namespace

// Limits the width, which is why the height is its other source; the next rule does the reverse.
const LimitRule XepPerMbRowProperty = {
    2, {H264Property::Level, H264Property::PictureHeight}, NarrowH264Size};

const LimitRule XepPerMbColumnProperty = {
    2, {H264Property::Level, H264Property::PictureWidth}, NarrowH264Size};

const LimitRule XepFrameMbListProperty = {
    2, {H264Property::PictureWidth, H264Property::PictureHeight}, nullptr, AllowsH264Level};

// Uses all six source slots that LimitRule has.
const LimitRule XepDerivedRangeProperty = {
    6,
    {H264Property::LongTermRefCount, H264Property::TemporalLayerCount, H264Property::Level,
     H264Property::PictureWidth, H264Property::PictureHeight, H264Property::BPictureCount},
    NarrowReferenceFrames};

const LimitRule XepSizeListProperty = {
    2, {H264Property::PictureWidth, H264Property::PictureHeight}, nullptr, AllowsStatistics};

const LimitRule XepHevcWidthProperty = {
    2, {HevcProperty::Level, HevcProperty::PictureHeight}, NarrowHevcSize};

const LimitRule XepHevcHeightProperty = {
    2, {HevcProperty::Level, HevcProperty::PictureWidth}, NarrowHevcSize};

const LimitRule XepHevcLevelListProperty = {
    2, {HevcProperty::PictureWidth, HevcProperty::PictureHeight}, nullptr, AllowsHevcLevel};

const LimitRule XepUnifiedModeList = {1, {AnalysisProperty::Codec}, nullptr, AllowsUnifiedMode};

const LimitRule XepUnifiedGranularityList = {
    1, {AnalysisProperty::Codec}, nullptr, AllowsUnifiedGranularity};

// Levels are written as thirty times their number, as in the HEVC syntax, so 93 is level 3.1. Only
// exact matches count.
u32 HevcMaxLumaPictureSize(u32 level) {
  static constexpr struct {
    u32 level, size;
  } kLevels[] = {{30, 36864},     {60, 122880},    {63, 245760},   {90, 552960},   {93, 983040},
                 {120, 2228224},  {123, 2228224},  {150, 8912896}, {153, 8912896}, {156, 8912896},
                 {180, 35651584}, {183, 35651584}, {186, 35651584}};
  for (const auto& row : kLevels) {
    if (row.level == level) return row.size;
  }
  return 0;
}

}  // namespace roz
