/*
 * Turns the constant rows of a session type into property objects owned by the session. The
 * encoder options are first reduced to a set of condition bits and a capability word, and the bits
 * decide which rows apply. Building then takes two passes over the rows, one to create the
 * properties and one to initialise them.
 */
#include "encode/xep/property/property_table.h"

#include <memory>

#include "core/device/encoder_options.h"
#include "core/make.h"
#include "encode/xep/property/xep_session.h"

namespace roz {
namespace {

constexpr u32 kLayerCount = 4;

u32 GetConditions(const XepEncodeOptions& options) {
  const struct {
    bool isMet;
    PropertyCondition condition;
  } kConditions[] = {{options.resourceSetOptOut, kExtendedOptions},
                     {options.qmc2Flag, kQmc2},
                     {options.qmc3Flag, kQmc3},
                     {options.multiSlice, kMultiSlice},
                     {options.fifthMethod, kFifthMethod},
                     {options.thirdMode, kThirdMode},
                     {options.qpMap, kQpMap},
                     {options.encodes8K, k8K}};

  u32 conditions = 0;
  for (const auto& [isMet, condition] : kConditions) {
    if (isMet) conditions |= condition;
  }
  return conditions;
}

std::unique_ptr<XepProperty> CreateProperty(XepSession& session, const PropertyRow& row, u32 layer,
                                            u32 capabilityWord) {
  switch (row.kind) {
    case PropertyRow::kPlain:
      return Make<XepPlainProperty>(session, row, layer, row.initial);
    case PropertyRow::kList:
      return Make<XepListProperty>(session, row, layer, row.initial);
    case PropertyRow::kRange:
      break;
  }
  // A read-only range ignores the row's own initial value and limits: the capability word is its
  // value and both of its bounds.
  if (row.flags & kReadOnly) {
    const PropertyRange only = {capabilityWord, capabilityWord};
    return Make<XepRangedProperty>(session, row, layer, capabilityWord, only);
  }
  return Make<XepRangedProperty>(session, row, layer, row.initial, row.range);
}

}  // namespace

PropertyOptions GetH264PropertyOptions(const XepEncodeOptions& options, bool modeFlag) {
  u32 conditions = GetConditions(options);
  // Only H.264 sessions can get this condition; the HEVC function leaves it out.
  if (modeFlag && !options.largePictureStatistics) conditions |= kStatisticsBySize;
  return {conditions, options.capabilityWordH};
}

PropertyOptions GetHevcPropertyOptions(const XepEncodeOptions& options) {
  return {GetConditions(options), options.capabilityWordV};
}

Result BuildPropertyTable(XepSession& session, std::span<const PropertyRow> rows,
                          const PropertyOptions& options) {
  for (const PropertyRow& row : rows) {
    // Every bit the row asks for must be present. A row with kQmc2 and kQpMap is skipped if only
    // kQmc2 is met, and a row with no condition always applies.
    const bool isMet = (row.condition & ~options.conditions) == 0;
    // The first applicable row for an id wins, so the order of rows with the same id matters.
    if (!isMet || session.FindProperty(0, row.id) != nullptr) continue;

    const u32 layers = row.flags & kPerLayer ? kLayerCount : 1;
    for (u32 layer = 0; layer < layers; ++layer) {
      auto property = CreateProperty(session, row, layer, options.capabilityWord);
      if (property == nullptr) return kResultOutOfMemory;
      session.AddProperty(std::move(property));
    }
  }

  // The limits of some follow from others, so all must be there first.
  for (const PropertyRow& row : rows) {
    for (u32 layer = 0; layer < kLayerCount; ++layer) {
      XepProperty* const property = session.FindProperty(layer, row.id);
      // Properties without kPerLayer exist for layer 0 only, and rows whose conditions failed may
      // have none.
      if (property == nullptr) continue;
      if (const Result result = property->Initialize(); result != kResultOk) return result;
    }
  }
  return kResultOk;
}

}  // namespace roz
