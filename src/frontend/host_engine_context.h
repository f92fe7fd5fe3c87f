#pragma once

#include "core/device/device_context.h"

namespace roz {

// What the engine contexts of both hosts have in common: the first use opens a context with its
// clocks, the last one closes it; further uses are announced to the host or to the kernel driver.
class HostEngineContext : public DeviceContext {
 public:
  HostEngineContext(EngineKind, VideoDevice&);

  u32 GetHostContext() override { return hostContext_; }
  Result Begin(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference) override;
  void End(u32 id, u32 hostReference) override;
  void ReleasePowerTag() override;

  void FlushEntries() override;
  Result ReportEngineWorkload(u32 a, u32 b, u32 hostReference) override;
  Result ClearEngineWorkload(u32 a, u32 hostReference) override;
  Result QueryEngineInfo(u32* a, u32* b) override;

 protected:
  struct EngineOperation {
    enum Code : u32 { kReport, kClear, kQuery };
    u32 size = 64, words[3] = {}, code = 0, words20[11] = {};
  };
  static constexpr u32 kEscapeEngineOperation = 0x0300AC03;

  // What each host wants in its own words.
  virtual bool CreateHostContext(u32 flags, u32 sizeA, u32 sizeB) = 0;  // sets hostContext_
  virtual void DestroyHostContext() = 0;
  virtual Result RequestStartClocks();
  virtual bool RegisterUse(u32 id, u32 flags, u32* hostReference) = 0;
  virtual void ReleaseUse(u32 hostReference) = 0;
  virtual bool SendEntries(const u32* values, u32 mask) = 0;
  virtual u32 GetEngineType() const = 0;
  // Without a use's reference it concerns the whole context. 0: done.
  virtual u32 SendOperation(const EngineOperation&, const u32* hostReference, u32 answer[16]) = 0;

  bool HasSpace() const { return capacityWords != 0 && cpuPointer != nullptr; }
  void ClearSpace();

  u32 hostContext_ = 0;
  u32 powerTag_ = 0;  // 0: none is registered

 private:
  Result Open(u32 priority, u32 sizeA, u32 sizeB);
  void Close();
  u32 GetFlags(u32 priority) const;
  Result TakePowerTag();

  bool CountsUses() const;
  bool HasIds() const;  // else the kernel driver gives them
  Result AnnounceUse(u32* id, u32 flags, u32* hostReference);
  Result WithdrawUse(u32 id, u32 hostReference);
  Result RunOperation(const EngineOperation&, u32 hostReference);

  VideoDevice& device_;
};

// The first of a resource's allocations; 0: there is none.
u32 GetFirstAllocation(const AllocationHandles*);

}  // namespace roz
