#pragma once

#include <memory>

#include "capability/featurestate/feature_state.h"
#include "capability/featurestate/feature_table.h"
#include "core/os/os_mutex.h"
#include "core/settings/driver_settings.h"

namespace roz {

// What the shell's capability manager answers, as bits; none without a manager. All is asked at
// once, as an external callback may take its time.
class FeatureAnswers {
 public:
  enum Kind { kSupported, kAvailable };
  FeatureAnswers(const VideoDevice&, Kind);

  u32 operator[](u32 feature) const { return bits_[feature]; }  // by the number of the FeatureId
  bool Has(u32 feature, u32 bits = 1) const { return (bits_[feature] & bits) != 0; }
  bool HasAny(u32 feature) const { return bits_[feature] != 0; }

 private:
  u32 bits_[32] = {};
};

// Asks the device's platform provider, in whose place another one may stand for a moment.
bool AskPlatform(const VideoDevice&, bool (PlatformInfoProvider::*question)() const);

// A feature state that keeps a descriptor and a value for some rows of the feature table and
// exchanges them with the kernel driver. Without memory for them the queries go on without.
class RecordedFeatureState : public FeatureState {
 public:
  void ReleaseRecords() override;
  u32 GetFirstRow() const override { return firstRow_; }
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
  Result Publish(VideoDevice&, bool isPaused);

  // --- What the two kinds do in their own ways

  virtual void BuildDescriptor(u32 row, FeatureDescriptor*) const = 0;
  virtual bool IsPublicationPaused() const { return isProfileActive_; }
  virtual void UpdateSupported(VideoDevice&, const FeatureAnswers& supported) = 0;
  virtual void UpdateAvailable(VideoDevice&, const FeatureAnswers& available) = 0;
  virtual Result LoadProfile(VideoDevice&, AppProfile&, bool* on) = 0;

  const DriverSettings& settings_;
  std::unique_ptr<FeatureValueRecord[]> values_;

 private:
  Result RegisterNames(VideoDevice&) const;
  Result PublishDescriptors(VideoDevice&);

  const u32 firstRow_, rowCount_;
  OsMutex publicationMutex_;  // threads may publish side by side; not held around questions
  std::unique_ptr<FeatureDescriptor[]> descriptors_;
  bool isProfileActive_ = false;  // the program's profile governs the settings
};

}  // namespace roz
