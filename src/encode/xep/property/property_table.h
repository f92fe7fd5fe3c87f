#pragma once

#include <algorithm>
#include <initializer_list>
#include <span>

#include "core/forward.h"
#include "encode/xep/property/limit_rules.h"
#include "encode/xep/property/typed_value.h"

namespace roz {

class XepSession;

// What the device offers, as far as properties depend on it.
enum PropertyCondition : u32 {
  kExtendedOptions = 0x1,
  kQmc2 = 0x2,
  kQmc3 = 0x4,
  kMultiSlice = 0x8,
  kFifthMethod = 0x10,
  kThirdMode = 0x20,
  kQpMap = 0x40,
  k8K = 0x80,
  kStatisticsBySize = 0x100  // fewer kinds of statistics for large pictures
};

struct PropertyOptions {
  u32 conditions = 0;
  u32 capabilityWord = 0;  // the codec's rate, which applications can read
};

PropertyOptions GetH264PropertyOptions(const XepEncodeOptions&, bool modeFlag);
PropertyOptions GetHevcPropertyOptions(const XepEncodeOptions&);

enum PropertyFlags : u32 {
  kStatic = 0x1,       // can be set only while the session is being configured
  kPerLayer = 0x2,     // has a value for each temporal layer
  kReadOnly = 0x4,     // holds the capability word
  kWholePicture = 0x8  // names one, which the GPU reads or writes in the session's size
};

// One property. Of rows with the same id, the first whose condition is met counts.
struct PropertyRow {
  enum Kind : u8 { kRange, kList, kPlain };

  XepPropertyId id = 0;
  Kind kind = kRange;
  ValueType type = ValueType::Unsigned;
  u32 flags = 0;
  u32 initial = 0;
  PropertyRange range;
  u8 values[16] = {};  // of a list, in the order in which applications get them
  u32 valueCount = 0;
  u32 condition = 0;
  const LimitRule* rule = nullptr;

  constexpr PropertyRow If(u32 met) const {
    PropertyRow row = *this;
    row.condition = met;
    return row;
  }
  constexpr PropertyRow By(const LimitRule& limits) const {
    PropertyRow row = *this;
    row.rule = &limits;
    return row;
  }
};

constexpr PropertyRow Range(XepPropertyId id, u32 flags, u32 initial, u32 minimum, u32 maximum) {
  return {.id = id, .flags = flags, .initial = initial, .range = {minimum, maximum}};
}

constexpr PropertyRow SignedRange(XepPropertyId id, u32 flags, i32 minimum, i32 maximum) {
  return {
      .id = id, .type = ValueType::Signed, .flags = flags, .range = {u32(minimum), u32(maximum)}};
}

constexpr PropertyRow List(XepPropertyId id, u32 flags, u32 initial,
                           std::initializer_list<u8> values) {
  PropertyRow row{.id = id, .kind = PropertyRow::kList, .flags = flags, .initial = initial};
  std::copy(values.begin(), values.end(), row.values);
  row.valueCount = u32(values.size());
  return row;
}

constexpr PropertyRow Flag(XepPropertyId id, u32 flags, bool initial,
                           std::initializer_list<u8> values = {0, 1}) {
  PropertyRow row = List(id, flags, initial, values);
  row.type = ValueType::Bool;
  return row;
}

// A resource of the application, which it can set and nobody can read.
constexpr PropertyRow Plain(XepPropertyId id, u32 flags = 0) {
  return {.id = id, .kind = PropertyRow::kPlain, .type = ValueType::Resource, .flags = flags};
}

inline constexpr XepPropertyId kNoProperty = ~0u;

// The properties of one type of session.
struct PropertyTable {
  std::span<const PropertyRow> rows;
  XepPropertyId width = kNoProperty, height = kNoProperty;  // of the session's pictures
  XepPropertyId layerIndex = kNoProperty;  // its value chooses the layer that the others speak of

  // Ids of results that whoever holds the session answers itself.
  struct {
    XepPropertyId first = 1, last = 0;
  } feedback[2];

  bool skipsEqualValues = false;  // setting a property to its value does nothing
};

extern const PropertyTable kH264PropertyTable, kHevcPropertyTable, kAnalysisPropertyTable,
    kLegacyHevcPropertyTable;

// Gives the session its properties; all of them hold values that they allow.
Result BuildPropertyTable(XepSession& session, std::span<const PropertyRow> rows,
                          const PropertyOptions& options);

}  // namespace roz
