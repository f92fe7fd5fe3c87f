#pragma once

#include <memory>
#include <vector>

#include "capability/description/cap_description.h"
#include "capability/manager/mode_set.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class StreamRegistry;
struct PolicyReport;
struct StreamSnapshot;

// What a decision is for.
enum PolicyRole : u32 {
  kRolePcomSupported = 1,
  kRoleOtherSupported = 2,
  kRoleAllSupported = 3,
  kRolePcomAvailable = 4,
  kRoleOtherAvailable = 8,
  kRoleAllAvailable = 12,
  kRoleCurrent = 16,
  kRoleBaseline = 32
};

struct PolicyClocks {
  u32 engineMHz = 0, memoryMHz = 0;
};

// Keeps the capability records that fit the machine, and decides with them. Tests put another one
// in its place.
class CM2PolicyEngine : public RootObject {
 public:
  virtual Result Initialize(const PlatformInfoProvider&);
  virtual void Release();

  // Takes the records anew, from a description worked out for the present displays.
  virtual Result ReloadRecords(VideoDevice*);
  // Drops the records that ask for more than the machine has; what only a device can tell counts
  // with one.
  virtual Result FilterRecords(VideoDevice* orNull, const PlatformInfoProvider&);
  // Makes the description ask for less, and takes its records.
  virtual void Downgrade(VideoDevice*);

  // The last four may be null.
  virtual Result EvaluateModes(VideoDevice* orNull, PolicyRole, ModeSet* out,
                               const ModeSet* userChoices, const StreamRegistry*,
                               const StreamSnapshot*, PolicyClocks*);

  virtual u32 GetCapClass() const { return capClass_; }
  virtual bool UsesClockFloor(const PlatformInfoProvider&) const;  // in place of requests

  // For reports.
  virtual void Describe(PolicyReport*) const;
  virtual ModeSet GetRecordModes(u32 pipelineId) const;

 private:
  // Records for two kinds of use. Inactive ones count only when no active one does.
  struct Group {
    std::vector<CapFeatureRecord> records;
    std::vector<const CapFeatureRecord*> active, inactive;  // of the former
  };
  struct Clocks {
    u32 engine = 0, memory = 0, aux1 = 0, aux2 = 0;  // 10 kHz
  };
  class PlatformTest;
  class Evaluation;

  Result LoadDescription(const PlatformInfoProvider&);  // none where no chip is served by one
  Result LoadRecords(const PlatformInfoProvider&);
  void SortRecords();
  void ClearRecords();
  bool HasUsableRecords() const;
  template <typename Test>
  void KeepRecords(Test test);
  void KeepCheapestRecords();
  void ReadClocks(const PlatformInfoProvider&);

  Group groups_[2];
  DisplaySnapshot displays_;
  Clocks maxClocks_, driverClocks_;  // the latter with further maximum clocks
  u32 capClass_ = 0;
  std::unique_ptr<CapDescription> description_;
};

}  // namespace roz
