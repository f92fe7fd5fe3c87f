#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"
#include "encode/xep/property/xep_property.h"

namespace roz {

// Says with each read of a property what holds its value from now on: bits of the session's masks.
struct PropertyBinding {
  u32 packages = 0;
  u32 blocks = 0;
};

// The settings of an encode session as typed properties. Whatever is derived from them is marked
// in masks, from which a set takes the bits that were bound to the property.
class XepSession : public RootObject {
 public:
  explicit XepSession(const PropertyTable& table) : table_(table) {}

  // Once: a second call finds the properties built.
  Result BuildProperties(const PropertyOptions& options);
  virtual void ReleasePropertyTable(VideoDevice*);

  // For applications, who choose the layer by setting the layer index. A list without `values`
  // gives only the count.
  bool HasProperty(XepPropertyId id) const { return FindProperty(GetPropertyGroup(id), id); }
  bool IsFeedbackProperty(XepPropertyId id) const;
  EncodeStatus GetPropertyValue(XepPropertyId id, XepTypedValue* value) const;
  EncodeStatus SetPropertyValue(XepPropertyId id, const XepTypedValue* value);
  EncodeStatus GetPropertyRange(XepPropertyId id, bool absolute, XepTypedValue* maximum,
                                XepTypedValue* minimum) const;
  EncodeStatus GetPropertyValueList(XepPropertyId id, bool full, u32* count,
                                    XepTypedValue* values) const;

  // Whether the GPU finds all of the pictures that the application has set.
  bool HasWholePictures() const;

  // For the steps that derive something. The property must exist.
  u32 ReadProperty(u32 group, XepPropertyId id, PropertyBinding binding = {});

  bool configurationOpen = true;  // until it starts; static properties can be set

  // What is up to date.
  u32 packagesKnown = 0;  // to the firmware
  u32 blocksKnown = 0;    // parameter blocks, to the later stages

  // For the properties.
  const PropertyTable& GetTable() const { return table_; }
  XepProperty* FindProperty(u32 group, XepPropertyId id) const;
  void AddProperty(std::unique_ptr<XepProperty> property);
  Result ValidateDependents(const XepProperty& source) const;
  void OnPropertyChanged(const XepProperty& source);

 private:
  static constexpr u32 kGroupCount = 4, kMaxIdCount = 133, kMaxDependents = 8;

  void ClearProperties();
  XepProperty* FindForApplication(XepPropertyId id) const;
  u32 GetPropertyGroup(XepPropertyId id) const;
  std::span<XepProperty* const> GetDependents() const { return {dependents_, dependentCount_}; }

  const PropertyTable& table_;
  bool isBuilt_ = false;
  std::unique_ptr<XepProperty> properties_[kGroupCount][kMaxIdCount];
  XepProperty* dependents_[kMaxDependents] = {};  // those with a rule, by id
  u32 dependentCount_ = 0;
};

}  // namespace roz
