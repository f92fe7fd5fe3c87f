#pragma once

#include "core/forward.h"
#include "core/registry/slot_table_base.h"

namespace roz {

struct DisplayEventRecord {
  u32 flags = 0, width = 0, height = 0, refresh = 0, words[12] = {};
};  // flags bit 2: display group

// Host events.
class DeviceWorker : public SlotTableBase {
 public:
  explicit DeviceWorker(const DriverSettings&);
  ~DeviceWorker() override;
  u32 displayCount = 0, displayWords[2] = {};
  DisplayEventRecord displays[6] = {};
  void Register(VideoDevice*);
  void Unregister(VideoDevice*);
  void DispatchEvent(VideoDevice*, u32 kind, const void* data);
  void HandleNotification(DeviceNotification&) override;
  void RunPendingJobs(VideoDevice*);
  void StartJobQueue(VideoDevice*);
  void RemoveDeviceJobs(VideoDevice*);
  void RemoveAllJobs(VideoDevice*);
  u32 GetEngineStateWord() const;
  bool GetPowerFlag() const;
  bool HasNoEngineState() const;
};

}  // namespace roz
