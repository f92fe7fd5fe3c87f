#pragma once

#include <span>

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/root_object.h"

namespace roz {

// One GPU engine context of the host: its command space, into which a CommandBatch writes, the
// count of its users and the engine state that they ask for. Each front end derives its own.
class DeviceContext : public RootObject {
 public:
  explicit DeviceContext(EngineKind kind) : kind(kind) {}

  const EngineKind kind;

  // Uses of the host's context. Begin gives an id and the host's reference for End.
  u32 nesting = 0;
  virtual void Acquire();
  virtual u32 Release();  // uses that are left
  virtual Result Begin(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference);
  virtual void End(u32 id, u32 hostReference);
  Result Reopen(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference);
  virtual Result IsAvailable();
  virtual bool IsContextIntact();
  virtual void ReleasePowerTag();
  virtual u32 GetHostContext() = 0;
  // False: it lives inside another engine's context, which would get its command words.
  virtual bool HasOwnContext() const { return true; }

  // Command space. `cpuPointer` is null and the rest 0 while none is held; the next word goes to
  // cpuPointer[writeIndex]. The buffer that holds the space begins at `bufferStart`, which the GPU
  // sees at `gpuAddress`.
  u64 gpuAddress = 0;
  u8* bufferStart = nullptr;
  u32* cpuPointer = nullptr;
  u32 writeIndex = 0, committedWords = 0, capacityWords = 0;
  virtual Result ReserveSpace(u32 words, u32 alignment) = 0;
  virtual Result Commit() = 0;
  virtual void ResetSpace() = 0;
  virtual u32 GetFreeWords();
  u32 GetWritePosition() const;  // bytes from bufferStart to the next word

  // Engine state: entries that are new go to the host with FlushEntries.
  void SetEntries(const u32 block[15]);  // the first word does not count
  void SetFlagEntry(bool on);            // and all other entries off
  virtual void FlushEntries() = 0;

  // A GPU address among the next words, `word` from the write index.
  virtual void AddPatchLocation(const AllocationHandles* handles, u32 value, u32 type, u32 word,
                                u32 extra) = 0;
  virtual void AddPatchLocationPair(const AllocationHandles* handles, u32 lowValue, u32 lowType,
                                    u32 lowWord, u32 highValue, u32 highType, u32 highWord,
                                    u32 extra) = 0;
  virtual void AddFixedPatchPair(u32 value) = 0;

  // Requests to the kernel driver for this engine.
  virtual u32 Escape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out);
  virtual Result ReportEngineWorkload(u32 a, u32 b, u32 extra) = 0;
  virtual Result ClearEngineWorkload(u32 a, u32 extra) = 0;
  virtual Result QueryEngineInfo(u32* a, u32* b) = 0;
  virtual void TagJobStart(std::span<const u32> tags);
  virtual void TagJobEnd(u32 record[18]);

  // Around GPU work that reads a resource; nothing on Direct3D 11.
  virtual void WaitToRead(VideoResource* resource);
  virtual void NoteRead(VideoResource* resource);
  // Around GPU work that writes it.
  virtual void WaitToWrite(VideoResource* resource);
  virtual void NoteWritten(VideoResource* resource);

  // Direct3D 11 only; kResultNotHandled elsewhere.
  virtual Result SignalSyncObject();
  virtual Result WaitSyncObject(u32 value);
  virtual Result GetFenceValue(u32* out);
  virtual void EmitStartMarkers(VideoDevice* device);
  virtual void SetProtectedMode(bool on);

 protected:
  // Around the host's part of a commit: whether there are words that lie within the space, and that
  // they are gone.
  bool CanCommit() const;
  void NoteCommit();

  OsMutex stateMutex;                     // guards the two below
  u32 pendingMask = 0, entries[14] = {};  // bit i: entry i is new to the host
};

}  // namespace roz
