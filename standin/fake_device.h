#pragma once

#include <memory>
#include <vector>

#include "core/device/device_context.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/allocation_handles.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/resource_manager.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "gpu/family/gpu_variant.h"
#include "standin/gpu.h"
#include "standin/gpu_memory.h"
#include "standin/host_picture.h"
#include "standin/kernel_driver.h"

namespace roz {

class FakeVideoDevice;

// A GPU address that the library announced: `word` and the words around it lie in a submission.
struct RecordedPatch {
  const AllocationHandles* allocation = nullptr;
  u32 position = 0;  // of the next word when it came
  u32 value = 0, type = 0, word = 0;
  u32 highValue = 0, highType = 0, highWord = 0;  // of a pair
  u32 extra = 0;
};

// What one commit handed over.
struct Submission {
  u32 engineKind = 0;
  std::vector<u32> words;
  std::vector<RecordedPatch> patches;
};

struct FenceEvent {
  enum Kind { kWaitToRead, kWritten, kWaitToWrite, kRead } kind;
  VideoResource* resource;
  u32 submissionCount;  // how many submissions came before it
};

// A device context on plain memory.
class FakeDeviceContext : public DeviceContext {
 public:
  FakeDeviceContext(FakeVideoDevice&, EngineKind);
  ~FakeDeviceContext() override;

  u32 GetHostContext() override { return 0x100 + kind; }
  Result Begin(u32* id, u32 sizeA, u32 sizeB, u32 priority, u32* hostReference) override;
  void End(u32 id, u32 hostReference) override;
  Result ReserveSpace(u32 words, u32 alignment) override;
  Result Commit() override;
  void ResetSpace() override;
  void FlushEntries() override;
  void AddPatchLocation(const AllocationHandles*, u32 value, u32 type, u32 word,
                        u32 extra) override;
  void AddPatchLocationPair(const AllocationHandles*, u32 lowValue, u32 lowType, u32 lowWord,
                            u32 highValue, u32 highType, u32 highWord, u32 extra) override;
  void AddFixedPatchPair(u32 value) override;
  Result ReportEngineWorkload(u32, u32, u32) override { return kResultOk; }
  Result ClearEngineWorkload(u32, u32) override { return kResultOk; }
  Result QueryEngineInfo(u32* a, u32* b) override;
  u32 Escape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out) override;
  void WaitToRead(VideoResource*) override;
  void NoteRead(VideoResource*) override;
  void WaitToWrite(VideoResource*) override;
  void NoteWritten(VideoResource*) override;
  bool IsContextIntact() override;

  bool HasUnsentUse(const AllocationHandles*) const;  // by commands that were committed

  std::vector<u32> flushedEntries;  // values of the last FlushEntries
  u32 flushedMask = 0;
  i32 openUses = 0;
  u32 engineInfo[2] = {};  // what the kernel driver says of the engine

 private:
  void AddFence(FenceEvent::Kind, VideoResource*);

  FakeVideoDevice& device_;
  u64 space_ = 0;
  u32 spaceWords_ = 0;
  std::vector<RecordedPatch> patches_;
  std::vector<const AllocationHandles*> unsent_;
};

// A resource in plain memory. One of the heap that the CPU does not see can't be locked.
class FakeResource : public VideoResource, public AllocationHandles {
 public:
  FakeResource(FakeVideoDevice&, u32 width, u32 height, ResourceFormat, const ResourceCreateDesc&);
  ~FakeResource() override;

  Result Lock(VideoDevice*, u32 flags) override;
  Result Unlock(VideoDevice*) override;
  Result SetupPlanes(VideoDevice*) override;
  u32 GetHandleCount() const override { return 1; }
  u32 GetHandle(u32) const override { return handle_; }

  const ResourceCreateDesc desc;
  HostPicture picture;

 private:
  FakeVideoDevice& device_;
  u32 handle_;
};

// What stands behind a FakeVideoDevice; it outlives the device's own members.
struct FakeHost {
  explicit FakeHost(GpuVariant variant) : gpu(memory, variant) {}

  GpuMemory memory;
  KernelDriver driver;
  FakeGpu gpu;
  DeviceShell ownShell;
};

// A device that works from the first line on, for tests of everything that only needs a
// VideoDevice:
//
//   FakeVideoDevice device(GpuVariant::k130c);
//   CommandWriter* writer = device.GetWriter(kEngineMain);
//
// It has a shell with settings, platform information and all that differs by GPU, a writer for the
// main engine, resources in plain memory and a blitter that copies on the CPU. Members that a test
// needs beside these, it makes itself: `device.shaderEngine = ...`.
class FakeVideoDevice : public FakeHost, public VideoDevice {
 public:
  explicit FakeVideoDevice(GpuVariant = GpuVariant::k130c);
  ~FakeVideoDevice() override;

  const GpuVariant variant;

  // What came.
  std::vector<Submission> submissions;
  std::vector<FenceEvent> fences;
  u32 liveResources = 0;

  // What goes wrong.
  u32 failCreation = 0;             // 1: the next creation fails, 2: the one after it, ...
  u32 failLock = 0;                 // the same for locks
  u32 failBlit = 0;                 // the same for copies on the CPU
  bool locksAreBusy = false;        // to those that won't wait
  bool commandSpaceIsFull = false;  // no reservation succeeds
  bool isLost = false;              // nothing succeeds any more

  bool blitsOnCpu = true;             // else the library's own passes blit
  u32 commandSpaceWords = 64 * 1024;  // of the next reservation, at most
  bool givesOnlyWhatIsAsked = false;  // else all of that

  void SetSetting(SettingId, u32 value);
  CommandWriter* AddWriter(EngineKind);  // with its context; the main engine has one already

  // Memory of a plane, whether it is locked or not.
  u8* GetPixels(VideoResource*, u32 plane = 0);

  u32 SendEscape(u32 code, u32 inBytes, const void* in, u32 outBytes, void* out,
                 u32 flags) override;
  OverlayController* GetOverlayController() override { return nullptr; }
  u32 SetFullScreenOptimization(bool) override { return 0; }
  bool IsExclusive() override { return false; }
  bool UsesVcopClocks() override { return usesVcopClocks; }
  std::unique_ptr<DeviceContext> CreateContext(EngineKind) override;

  bool usesVcopClocks = false;
};

}  // namespace roz
