#pragma once

#include <span>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/root_object.h"

namespace roz {

// One GPU engine context of the host.
class DeviceContext : public RootObject {
 public:
  explicit DeviceContext(EngineKind);
  const EngineKind kind;
  u32 nesting = 0;
  u64 gpuAddress = 0;
  u8* bufferStart = nullptr;
  u32* cpuPointer = nullptr;
  u32 writeIndex = 0, committedWords = 0, capacityWords = 0;
  virtual void Acquire();
  virtual u32 Release();
  virtual Result IsAvailable();
  virtual void ReleasePowerTag();
  virtual u32 GetHostContext() = 0;

  virtual Result Begin(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference);
  virtual void End(u32 id, u32 hostReference);
  Result Reopen(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference);
  virtual u32 GetFreeWords();
  u32 GetWritePosition()
      const;  // words; bytes from bufferStart to the next word, after ProcessTree
  virtual void TagJobStart(std::span<const u32> tags);
  virtual void TagJobEnd(u32 record[18]);
  virtual Result ReserveSpace(u32 words, u32 alignment) = 0;
  virtual Result Commit() = 0;
  virtual void ResetSpace() = 0;
  void SetEntries(const u32 block[15]);
  void SetFlagEntry(bool on);
  virtual void FlushEntries() = 0;
  // A GPU address among the next words, `word` from the write index
  virtual void AddPatchLocation(const AllocationHandles*, u32 value, u32 type, u32 word,
                                u32 extra) = 0;

  virtual void AddPatchLocationPair(const AllocationHandles*, u32 lowValue, u32 lowType,
                                    u32 lowWord, u32 highValue, u32 highType, u32 highWord,
                                    u32 extra) = 0;
  virtual void AddFixedPatchPair(u32 value) = 0;
  virtual Result ReportEngineWorkload(u32 a, u32 b, u32 extra) = 0;
  virtual Result ClearEngineWorkload(u32 a, u32 extra) = 0;
  virtual Result QueryEngineInfo(u32* a, u32* b) = 0;
  virtual u32 Escape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out);
  // Around GPU work on a resource; nothing on Direct3D 11
  virtual void WaitFirstFence(VideoResource*);
  virtual void SignalSecondFence(VideoResource*);

  virtual void WaitSecondFence(VideoResource*);
  virtual void SignalFirstFence(VideoResource*);

  virtual Result SignalSyncObject();
  virtual Result WaitSyncObject(u32 value);
  virtual Result GetFenceValue(u32* out);  // kResultNotHandled on Direct3D 9
  virtual void EmitStartMarkers(VideoDevice*);
  virtual void SetProtectedMode(bool on);
  virtual bool IsContextIntact();

 protected:
  OsMutex stateMutex;
  u32 pendingMask = 0, entries[14] = {};  // for FlushEntries: bit i, entry i is new to the host
};

}  // namespace roz
