#pragma once

#include <atomic>
#include <memory>
#include <vector>

#include "gpu/family/gpu_variant.h"
#include "platform/host/d3d9_ddi.h"
#include "standin/adapter_presets.h"
#include "standin/changed_calls.h"
#include "standin/engine_queues.h"
#include "standin/gpu.h"
#include "standin/gpu_memory.h"
#include "standin/handle_map.h"
#include "standin/host_cost.h"
#include "standin/host_picture.h"
#include "standin/kernel_driver.h"

namespace roz {

// A Direct3D 9 driver that loads the library. It keeps resources, contexts and fences, and counts
// whatever the library leaves behind. Its engines run late: see EngineQueues. Before it copies or
// fills anything it asks the library; before the GPU runs it moves all memory that the words name.
//
//   Dx9Host host(mmdllInitUMDFuncs, GpuVariant::k110b);
//   if (host.CreateDevice()) host.Call(72, &beginFrame);
class Dx9Host {
 public:
  using InitFunctions = void (*)(HostCallbacks9*, LibraryFunctions9*);

  Dx9Host(InitFunctions, GpuVariant);
  ~Dx9Host();
  Dx9Host(const Dx9Host&) = delete;

  // Shell, device and its functions; false and nothing left when the library refuses.
  bool CreateDevice();
  void DestroyDevice();

  // Tells the library of the displays that are on: the first one, or none.
  void SwitchDisplay(bool isOn);

  // An entry of the device-function table.
  template <typename Arguments>
  HResult Call(u32 index, Arguments* arguments) {
    const auto call = [=, this] {
      return reinterpret_cast<HResult (*)(HostDevice, Arguments*)>(deviceFunctions[index])(
          kDeviceHandle, arguments);
    };
    if (changes == nullptr) return call();
    void* const places[] = {const_cast<void*>(static_cast<const void*>(arguments))};
    return changes->Run(index, places, call);
  }

  // A resource of the application's; 0 when the library refuses it.
  u32 CreateResource(u32 format, u32 width, u32 height, u32 resourceFlags);
  void DestroyResource(u32 resource);
  u8* GetPixels(u32 resource);  // waits for whatever the GPU does with it
  const HostPicture& GetPicture(u32 resource) { return resources_[resource].picture; }
  VideoResource* GetWrapper(u32 resource) { return resources_[resource].wrapper; }

  // Resources, contexts, fences, overlays and engine ids that are alive.
  u32 CountObjects() const;

  struct Submission {
    u32 engine = 0;  // the host's code of it
    std::vector<u32> words;
  };

  // What the display was told of overlays. `resource` is the surface to show.
  struct OverlayCall {
    enum Kind { kCreate, kUpdate, kFlip, kDestroy } kind;
    u32 overlay = 0, resource = 0;
    HostRect target;
    bool operator==(const OverlayCall&) const = default;
  };

  static constexpr HostDevice kDeviceHandle = 0x9000;

  const GpuVariant variant;
  LibraryFunctions9 library = {};
  HostCallbacks9 callbacks = {};
  void* deviceFunctions[128] = {};
  DeviceShell* shell = nullptr;
  VideoDevice* device = nullptr;

  HostAdapterBlocks adapter;
  GpuMemory memory;
  FakeGpu gpu{memory, variant};
  EngineQueues engines{memory, gpu, EngineQueues::Order::ByFencesOnly};
  KernelDriver driver;

  HostCost cost;
  std::vector<Submission> submissions;
  bool keepsSubmissions = true;

  std::vector<OverlayCall> overlayCalls;
  u32 toldMatrices = 0;  // of colours, with copies that are the host's

  u32 signalCount = 0, waitCount = 0;  // of fences
  bool refusesSignals = false;         // as on lost contexts

  ChangedCalls* changes = nullptr;  // of the application's values, where a test wants them

  bool completesFlips = true;  // at once; else driver.flipCounts is the test's

  // 1: the next call that may fail does, 2: the one after it, ... 0: none
  u32 failCall = 0;
  std::atomic<u32> callCount = 0;  // of those that may fail

 private:
  struct Resource {
    HostPicture picture;
    VideoResource* wrapper = nullptr;
    bool isOurs = false;  // made for the application
    u32 lastFrame = 0;    // of HostCost
  };
  struct Context {
    u32 engine = 0;
    u64 space = 0;
    u32 usedWords = 0;
    SpaceUse use;
    std::vector<AddressPatch> patches;  // of these words
    std::vector<MemoryUse> uses;        // by them
    bool hasWork = false;               // that may still need the space
  };

  static Dx9Host& Get(HostDevice);
  void FillCallbacks();
  void CountCallbacks();

  void NoteUse(Context&, u32 allocation, u32 patchType);
  bool Fails();
  u32 AddOverlayCall(const OverlayCall&);
  u32 AddResource(const HostPicture&);
  void Grow(Resource&, const HostAllocationBlock&);
  Context& GetContext(u32 hostContext) { return contexts_[hostContext]; }
  const u32* GetNextWords(const Context&);  // the first that is not committed yet
  u32 GetWordNumber(const Context&, u32 position);
  u32 GetEngineKind(u32 engineCode) const;
  bool LacksDecoder(u32 engineCode) const;

  std::atomic<u32> nextHandle_ = 0x100;
  HandleMap<Resource> resources_;
  HandleMap<Context> contexts_;  // 0: the main one
  std::atomic<u32> fences_ = 0, engineIds_ = 0, overlayCount_ = 0;
  bool isClosing_ = false;    // the device; the main context goes with it
  bool hasNoDevice_ = false;  // any more
  u32 stateFlags_ = 0;
};

}  // namespace roz
