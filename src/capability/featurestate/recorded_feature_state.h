#pragma once

#include <memory>

#include "capability/featurestate/feature_state.h"
#include "capability/featurestate/feature_table.h"
#include "core/settings/driver_settings.h"

namespace roz {

// A feature state that keeps a descriptor and a value for some rows of the feature table and
// exchanges them with the kernel driver. Without memory for them the queries go on without.
class RecordedFeatureState : public FeatureState {
 public:
  void ReleaseRecords() override;
  std::span<const FeatureDescriptor> GetDescriptors() const override;
  std::span<const FeatureValueRecord> GetValues() const override;
  Result RefreshFromKernel(VideoDevice*) override;
  Result PublishRecords(VideoDevice*) override;
  Result ApplyApplicationProfile(VideoDevice*) override;
  Result ApplyChanges(VideoDevice*) override;
  void RefreshUnderlayState(VideoDevice*) override;

 protected:
  RecordedFeatureState(const DriverSettings& settings, u32 firstRow, u32 rowCount)
      : settings_(settings), firstRow_(firstRow), rowCount_(rowCount) {}

  // The value of a setting, or of its default when the user left it unset.
  u32 ReadSetting(SettingId chosen, SettingId fallback) const;

  // Makes the records from the table, once; false without memory or when they are there.
  bool CreateRecords();
  bool HasRecords() const { return values_ != nullptr; }

  // Rows by their number in the table; only with records.
  FeatureDescriptor& Descriptor(u32 row) const { return descriptors_[row - firstRow_]; }
  FeatureValueRecord& Value(u32 row) const { return values_[row - firstRow_]; }
  bool HasFlag(u32 row, u32 flag) const { return (Descriptor(row).flags & flag) != 0; }
  void SetFlag(u32 row, u32 flag, bool on);

  bool IsOn(u32 row) const;      // the user wants it
  bool IsUsable(u32 row) const;  // supported, and available now
  bool IsInForce(u32 row) const { return IsUsable(row) && IsOn(row); }

  void WriteValue(VideoDevice&, u32 row);

  // --- What the two kinds do in their own ways

  virtual void BuildDescriptor(u32 row, FeatureDescriptor*) const = 0;
  virtual bool IsPublicationPaused() const { return isProfileActive_; }
  virtual void UpdateSupported(VideoDevice&) = 0;
  virtual void UpdateAvailable(VideoDevice&) = 0;
  virtual Result LoadProfile(VideoDevice&, AppProfile&, bool* on) = 0;

  const DriverSettings& settings_;
  std::unique_ptr<FeatureValueRecord[]> values_;

 private:
  Result RegisterNames(VideoDevice&) const;
  Result PublishDescriptors(VideoDevice&) const;

  const u32 firstRow_, rowCount_;
  std::unique_ptr<FeatureDescriptor[]> descriptors_;
  bool isProfileActive_ = false;  // the program's profile governs the settings
};

// What the shell's capability manager answers, as bits; none without a manager.
class FeatureAnswers {
 public:
  enum Kind { kSupported, kAvailable };
  FeatureAnswers(const VideoDevice&, Kind);

  u32 operator[](u32 feature) const;  // by the number of the FeatureId
  bool Has(u32 feature, u32 bits = 1) const { return ((*this)[feature] & bits) != 0; }
  bool HasAny(u32 feature) const { return (*this)[feature] != 0; }

 private:
  const CapManager* manager_;
  Kind kind_;
};

}  // namespace roz
