#pragma once

#include "core/resource/kept_resource.h"
#include "core/root_object.h"
#include "encode/interface/encode_interface_factory.h"
#include "encode/xep/property/property_table.h"

namespace roz {

// A value of a session that applications can set, with the values that it may take. Setting it is
// a transaction: the properties that depend on it are asked before it changes.
class XepProperty : public RootObject {
 public:
  XepProperty(XepSession& session, const PropertyRow& row, u32 group, u32 initial);

  const PropertyRow& row;
  const u32 group;  // the temporal layer
  XepTypedValue current, staged;

  // What holds this value: bits of the session's masks.
  u32 packages = 0, blocks = 0;

  Result Initialize();  // the limits; kResultInvalid when they exclude the value
  virtual EncodeStatus SetValue(const XepTypedValue* candidate);
  virtual u32 Read() const { return current.word; }

  // kResultNotHandled: has no such limits.
  virtual Result GetRange(bool absolute, XepTypedValue* maximum, XepTypedValue* minimum) const;
  virtual Result GetList(bool full, u32* count, XepTypedValue* values) const;

  bool DependsOn(const XepProperty& source) const;

  // When a source of its rule is about to change: could it keep its value? And when it has changed.
  virtual Result CheckDependent() const { return kResultOk; }
  virtual Result UpdateDependent() { return kResultOk; }
  virtual Result Accepts(const XepTypedValue& value) const = 0;

 protected:
  // The values of the rule's sources.
  void ReadSources(bool useCurrent, u32* values) const;

  XepSession& session_;
};

// Any resource, until the application destroys it.
class XepPlainProperty : public XepProperty {
 public:
  using XepProperty::XepProperty;
  EncodeStatus SetValue(const XepTypedValue* candidate) override;
  u32 Read() const override { return reinterpret_cast<u32>(resource_.Get()); }
  Result Accepts(const XepTypedValue& value) const override;

 private:
  KeptResource resource_;
};

class XepRangedProperty : public XepProperty {
 public:
  XepRangedProperty(XepSession& session, const PropertyRow& row, u32 group, u32 initial,
                    PropertyRange absolute);

  Result GetRange(bool absolute, XepTypedValue* maximum, XepTypedValue* minimum) const override;
  Result CheckDependent() const override;
  Result UpdateDependent() override;
  Result Accepts(const XepTypedValue& value) const override;

 private:
  Result ComputeLimits(bool useCurrent, PropertyRange& range) const;
  Result IsWithin(const PropertyRange& range, const XepTypedValue& value) const;

  const PropertyRange absolute_;
  PropertyRange effective_;
};

class XepListProperty : public XepProperty {
 public:
  using XepProperty::XepProperty;

  Result GetList(bool full, u32* count, XepTypedValue* values) const override;
  Result CheckDependent() const override;
  Result UpdateDependent() override;
  Result Accepts(const XepTypedValue& value) const override;

 private:
  u32 ComputeLimits(bool useCurrent) const;
  Result IsIn(u32 allowed, const XepTypedValue& value) const;

  u32 allowed_ = (1u << row.valueCount) - 1;  // a bit for each value of the row
};

}  // namespace roz
