#pragma once

#include "core/root_object.h"
#include "encode/xep/property/typed_value.h"

namespace roz {

struct PropertyRange {
  u32 minimum = 0, maximum = 0;
};

// Limits that follow from other properties. Setting one of the sources asks the rule first whether
// the property could keep its value.
struct LimitRule {
  u32 sourceCount = 0;
  XepPropertyId sources[6] = {};  // of layer 0

  // One of the two; both get the sources' values. A range comes in as it is without the rule.
  Result (*narrow)(const u32* sources, PropertyRange& range) = nullptr;
  bool (*allows)(const u32* sources, u32 value) = nullptr;  // one of a list's values
};

// H.264: width, height, level, number of reference frames, kind of statistics.
extern const LimitRule XepPerMbRowProperty, XepPerMbColumnProperty, XepFrameMbListProperty,
    XepDerivedRangeProperty, XepSizeListProperty;

// HEVC: width, height, level.
extern const LimitRule XepHevcWidthProperty, XepHevcHeightProperty, XepHevcLevelListProperty;

// The third session: what each codec can do.
extern const LimitRule XepUnifiedModeList, XepUnifiedGranularityList;

// In luma samples; 0 for an unknown level.
u32 HevcMaxLumaPictureSize(u32 level);

}  // namespace roz
