#include "encode/xep/property/xep_property.h"

#include <algorithm>
#include <bit>

#include "core/log/trace_logger.h"
#include "encode/xep/property/xep_session.h"

namespace roz {

XepProperty::XepProperty(XepSession& session, const PropertyRow& propertyRow, u32 layer,
                         u32 initial)
    : row(propertyRow),
      group(layer),
      current{.type = propertyRow.type, .word = initial},
      staged(current),
      session_(session) {}

Result XepProperty::Initialize() {
  const Result result = UpdateDependent();
  return result == kResultOk ? Accepts(current) : result;
}

EncodeStatus XepProperty::SetValue(const XepTypedValue* candidate) {
  if (candidate == nullptr || candidate->type != row.type) return kEncodeBadArgument;
  if (session_.GetTable().skipsEqualValues && candidate->word == current.word) return kEncodeOk;

  staged = *candidate;
  if (session_.ValidateDependents(*this) != kResultOk || Accepts(staged) != kResultOk) {
    staged = current;
    return kEncodeBadArgument;
  }
  current = staged;
  session_.OnPropertyChanged(*this);
  return kEncodeOk;
}

Result XepProperty::GetRange(bool, XepTypedValue*, XepTypedValue*) const {
  return kResultNotHandled;
}

Result XepProperty::GetList(bool, u32*, XepTypedValue*) const { return kResultNotHandled; }

bool XepProperty::DependsOn(const XepProperty& source) const {
  const std::span sources(row.rule->sources, row.rule->sourceCount);
  return source.group == 0 && std::ranges::find(sources, source.row.id) != sources.end();
}

void XepProperty::ReadSources(bool useCurrent, u32* values) const {
  for (u32 i = 0; i < row.rule->sourceCount; ++i) {
    const XepProperty* const source = session_.FindProperty(0, row.rule->sources[i]);
    values[i] = useCurrent ? source->current.word : source->staged.word;
  }
}

EncodeStatus XepPlainProperty::SetValue(const XepTypedValue* candidate) {
  if (candidate == nullptr || candidate->type != row.type) return kEncodeBadArgument;
  resource_ = reinterpret_cast<VideoResource*>(candidate->word);
  session_.OnPropertyChanged(*this);
  return kEncodeOk;
}

Result XepPlainProperty::Accepts(const XepTypedValue&) const { return kResultOk; }

XepRangedProperty::XepRangedProperty(XepSession& session, const PropertyRow& propertyRow, u32 layer,
                                     u32 initial, PropertyRange absolute)
    : XepProperty(session, propertyRow, layer, initial),
      absolute_(absolute),
      effective_(absolute) {}

Result XepRangedProperty::GetRange(bool absolute, XepTypedValue* maximum,
                                   XepTypedValue* minimum) const {
  const PropertyRange& range = absolute ? absolute_ : effective_;
  *maximum = {.type = row.type, .word = range.maximum};
  *minimum = {.type = row.type, .word = range.minimum};
  return kResultOk;
}

Result XepRangedProperty::CheckDependent() const {
  PropertyRange range;
  const Result result = ComputeLimits(false, range);
  return result == kResultOk ? IsWithin(range, current) : result;
}

Result XepRangedProperty::UpdateDependent() {
  PropertyRange range;
  const Result result = ComputeLimits(true, range);
  if (result == kResultOk) effective_ = range;
  return result;
}

Result XepRangedProperty::Accepts(const XepTypedValue& value) const {
  return IsWithin(effective_, value);
}

Result XepRangedProperty::ComputeLimits(bool useCurrent, PropertyRange& range) const {
  range = absolute_;
  if (row.rule == nullptr) return kResultOk;

  u32 sources[std::size(LimitRule().sources)];
  ReadSources(useCurrent, sources);
  return row.rule->narrow(sources, range);
}

Result XepRangedProperty::IsWithin(const PropertyRange& range, const XepTypedValue& value) const {
  if (value.type != row.type) return kResultInvalid;
  const bool isWithin =
      value.type == ValueType::Signed
          ? i32(value.word) >= i32(range.minimum) && i32(value.word) <= i32(range.maximum)
          : value.word >= range.minimum && value.word <= range.maximum;
  return isWithin ? kResultOk : kResultInvalid;
}

Result XepListProperty::GetList(bool full, u32* count, XepTypedValue* values) const {
  const u32 wanted = full ? (1u << row.valueCount) - 1 : allowed_;
  if (values == nullptr) {
    *count = u32(std::popcount(wanted));
    return kResultOk;
  }

  u32 written = 0;
  for (u32 i = 0; i < row.valueCount && written < *count; ++i) {
    if (wanted >> i & 1) values[written++] = {.type = row.type, .word = row.values[i]};
  }
  *count = written;
  return kResultOk;
}

Result XepListProperty::CheckDependent() const {
  const u32 allowed = ComputeLimits(false);
  return allowed == 0 ? kResultOk : IsIn(allowed, current);
}

Result XepListProperty::UpdateDependent() {
  // Nothing allowed at all: the limits stay as they were.
  if (const u32 allowed = ComputeLimits(true); allowed != 0) allowed_ = allowed;
  return kResultOk;
}

Result XepListProperty::Accepts(const XepTypedValue& value) const { return IsIn(allowed_, value); }

u32 XepListProperty::ComputeLimits(bool useCurrent) const {
  const u32 all = (1u << row.valueCount) - 1;
  if (row.rule == nullptr) return all;

  u32 sources[std::size(LimitRule().sources)];
  ReadSources(useCurrent, sources);
  u32 allowed = 0;
  for (u32 i = 0; i < row.valueCount; ++i) {
    if (row.rule->allows(sources, row.values[i])) allowed |= 1u << i;
  }
  return allowed;
}

Result XepListProperty::IsIn(u32 allowed, const XepTypedValue& value) const {
  if (value.type != row.type) return kResultInvalid;
  for (u32 i = 0; i < row.valueCount; ++i) {
    if ((allowed >> i & 1) && row.values[i] == value.word) return kResultOk;
  }
  return kResultInvalid;
}

}  // namespace roz
