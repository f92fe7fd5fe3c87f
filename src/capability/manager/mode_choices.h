#pragma once

#include <span>

#include "capability/featurestate/user_choices.h"
#include "capability/manager/mode_set.h"
#include "core/forward.h"
#include "core/settings/setting_ids.h"

namespace roz {

// The settings that overrule a feature's modes: what is supported, and what shall run.
struct FeatureSettings {
  FeatureEntry ModeSet::*feature;
  SettingId support, mode;  // kNoSupportSetting: none
  bool isForRecords;        // only the record-based core follows them
};
inline constexpr SettingId kNoSupportSetting = SettingId(kSettingCount);

std::span<const FeatureSettings> GetFeatureSettings();

// The largest composition that settings name; 0 there names none.
void ApplyCompositionLimits(const DriverSettings&, ModeSet*);

// The user's switches as modes, marked valid. Stabilisation and what not every core knows are left
// to the caller, and so is frame-rate conversion that is off.
void ReadUserChoices(const UserChoices&, ModeSet*);

// Deinterlacing modes are bits; a better one includes all below it.
inline constexpr u32 kAdvancedDeinterlacing = 0x4C;

}  // namespace roz
