#pragma once

#include <memory>
#include <vector>

#include "capability/description/cap_pipeline.h"

namespace roz {

// Rules of a class of GPUs that its model doesn't say, and the records that the policy engine gets:
// one for each pipeline and some of the class's own. This one serves all classes without rules.
class CapClass : public RootObject {
 public:
  Result FinishEvaluation(const PlatformInfoProvider&, const CapEvalContext&,
                          std::span<const CapFeatureRecord> pipelineRecords,
                          std::span<CapPipeline> pipelines);
  const std::vector<CapFeatureRecord>& GetRecords() const { return records_; }  // the oldest first

  virtual void ApplySupportedFeatures(const PlatformInfoProvider&, CapFeatureRecord*) const;
  virtual bool UsesClockFloor(const PlatformInfoProvider&) const { return false; }
  virtual u32 GetPipelineLevel(const PlatformInfoProvider&, i32 pipelineId) const { return 4; }

 protected:
  enum RecordId : u32 { kBase = 0, kDesktop = 100, kCameraShake, kSecondDecode };

  virtual void ApplyPipelineRules(const PlatformInfoProvider&, CapFeatureRecord*,
                                  const CapEvalContext&, CapPipeline&) const;
  virtual void AddClassRecords(const PlatformInfoProvider&) {}
  void AddRecord(CapFeatureRecord);

  // Single rules; classes replace those that differ.
  virtual void AdjustForDevice(const PlatformInfoProvider&, CapFeatureRecord*) const {}
  virtual void AdjustFrameRateConversion(const PlatformInfoProvider&, CapFeatureRecord*) const {}
  virtual void AdjustStaticGamma(const PlatformInfoProvider&, CapFeatureRecord*) const {}
  virtual void AdjustClockRequirements(const PlatformInfoProvider&, CapFeatureRecord*) const {}
  virtual void AdjustSupportedFeatures(const PlatformInfoProvider&, CapFeatureRecord*) const {}
  virtual void AdjustPipelineFeatures(const PlatformInfoProvider&, CapFeatureRecord*) const {}
  virtual void AdjustNewRecord(CapFeatureRecord*) const {}
  virtual bool IsMemoryTooSmall(const PlatformInfoProvider&) const;
  virtual u32 GetMaxDisplayArea() const { return 4'147'200; }   // pixels
  virtual u32 GetMaxDesktopArea() const { return 24'576'000; }  // pixels

 private:
  bool FitsDisplays(const DisplaySnapshot&) const;
  void AddBaseRecord(const CapEvalContext&);
  void AddDesktopRecord(const CapEvalContext&);
  void AddCameraShakeRecords(size_t pipelineCount);
  void AddSecondDecodeRecords(size_t pipelineCount);
  void ApplyResourceLimits(const PlatformInfoProvider&, const CapEvalContext&,
                           CapFeatureRecord*) const;

  std::vector<CapFeatureRecord> records_;
};

std::unique_ptr<CapClass> CreateCapClass(u32 classId);

}  // namespace roz
