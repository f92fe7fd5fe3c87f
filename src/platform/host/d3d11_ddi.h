#pragma once

#include "platform/types.h"

// What the host's Direct3D 11 driver and the library hand each other. Every block begins with its
// size; the other side may know an older or a newer one.
namespace roz {

class Dx11Resource;

using HostDevice11 = u32;  // the host's handle of a device

template <u32 bytes>
struct HostWords {
  u32 size = bytes;
  u32 words[bytes / 4 - 1] = {};
};

struct HostEscapeDescriptor11 {
  u32 size = sizeof(HostEscapeDescriptor11);
  void* buffer = nullptr;  // header, input, output
  u32 bufferBytes = 0, atOnce = 0, hostContext = 0, word20 = 0, hasExtra = 0, words28[8] = {};
};
static_assert(sizeof(HostEscapeDescriptor11) == 60);

struct HostEscapeHeader11 {
  u32 size = sizeof(HostEscapeHeader11), version = 0x10000, code = 0, words12[15] = {};
  u32 status = 0;  // written by the kernel driver
  u32 words76[13] = {};
};
static_assert(sizeof(HostEscapeHeader11) == 128);

struct HostContextCreate11 {
  u32 size = sizeof(HostContextCreate11), node = 0, sizes[3] = {}, flags = 0, words24[10] = {};
};
static_assert(sizeof(HostContextCreate11) == 64);

struct HostHandleBlock11 {  // names a context, or answers with a handle
  u32 size = sizeof(HostHandleBlock11), handle = 0, words8[5] = {};
};
static_assert(sizeof(HostHandleBlock11) == 28);

struct HostSpaceQuery11 {
  u32 size = sizeof(HostSpaceQuery11), hostContext = 0, words8[14] = {};
};
struct HostSpaceAnswer11 {
  u32 size = sizeof(HostSpaceAnswer11);
  u8* start = nullptr;  // of the command buffer
  u32 gpuAddressLow = 0, gpuAddressHigh = 0, words16[12] = {};
};
static_assert(sizeof(HostSpaceQuery11) == 64 && sizeof(HostSpaceAnswer11) == 64);

struct HostPatch11 {
  u32 size = sizeof(HostPatch11), hostContext = 0, allocation = 0, flag = 0;
  u32 lowValue = 0, lowType = 0, lowWord = 0, highValue = 0, highType = 0, highWord = 0;
  u32 isPair = 0, words44[19] = {};
};
static_assert(sizeof(HostPatch11) == 120);

struct HostContextState11 {
  u32 size = sizeof(HostContextState11), hostContext = 0, flag = 0, words12[17] = {};
};
struct HostSyncCreate11 {
  u32 size = sizeof(HostSyncCreate11), handle = 0, words8[20] = {};
};
struct HostSyncSignal11 {
  u32 size = sizeof(HostSyncSignal11), hostContext = 0, sync = 0, value = 0, words16[16] = {};
};
struct HostSyncWait11 {
  u32 size = sizeof(HostSyncWait11), sync = 0, value = 0, words12[17] = {};
};
static_assert(sizeof(HostContextState11) == 80 && sizeof(HostSyncCreate11) == 88 &&
              sizeof(HostSyncSignal11) == 80 && sizeof(HostSyncWait11) == 80);

struct HostEngineId11 {
  u32 size = sizeof(HostEngineId11), node = 0, id = 0, flags = 0, words16[12] = {};
};
static_assert(sizeof(HostEngineId11) == 64);

struct HostPendingEntries11 {
  u32 size = sizeof(HostPendingEntries11), hostContext = 0, code = 223;
  const u32* values = nullptr;
  u32 mask = 0, words20[5] = {};
};
static_assert(sizeof(HostPendingEntries11) == 40);

struct HostAccessRecord11 {
  u32 size = sizeof(HostAccessRecord11), hostResource = 0, subResource = 0, slice = 0, isInput = 0;
  u32 words20[3] = {};
};
struct HostAccessBlock11 {
  u32 size = sizeof(HostAccessBlock11), node = 0, count = 0;
  const HostAccessRecord11* records = nullptr;
  u32 words16[4] = {};
};
static_assert(sizeof(HostAccessRecord11) == 32 && sizeof(HostAccessBlock11) == 32);

struct HostBox11 {
  i32 left, top, front, right, bottom, back;
};
struct HostCopy11 {
  u32 size = sizeof(HostCopy11);
  u32 toResource = 0, toSubResource = 0;
  const HostBox11* toBox = nullptr;
  u32 fromResource = 0, fromSubResource = 0;
  const HostBox11* fromBox = nullptr;
  u32 words28[5] = {};
};
struct HostFill11 {
  u32 size = sizeof(HostFill11), hostResource = 0, subResource = 0;
  const HostBox11* box = nullptr;
  f32 color[4] = {};  // red, green, blue, alpha
  u32 words32[6] = {};
};
struct HostFilteredCopy11 {
  u32 size = sizeof(HostFilteredCopy11), word4 = 0, fromResource = 0, word12 = 0, toResource = 0;
  u32 words20[4] = {};
  const u8* tables[3] = {};  // 64 bytes each
  u32 value = 0, words52[13] = {};
};
static_assert(sizeof(HostCopy11) == 48 && sizeof(HostFill11) == 56 &&
              sizeof(HostFilteredCopy11) == 104);

// --- Resources

struct HostPlacement11 {
  u32 size = sizeof(HostPlacement11);
  u32 count = 0, segments[14] = {};  // the host's segments, best first; at most 5
};
static_assert(sizeof(HostPlacement11) == 64);

struct HostAllocationCreate11 {
  u32 size = sizeof(HostAllocationCreate11), flags = 0, units = 0;
  HostPlacement11 placement;
  u32 words76[13] = {};
};
struct HostAllocationAnswer11 {
  u32 size = sizeof(HostAllocationAnswer11), allocation = 0, gpuAddressLow = 0, gpuAddressHigh = 0;
  u32 words16[12] = {};
};
struct HostAllocationDestroy11 {
  u32 word0 = 0, allocation = 0, words8[4] = {};
};
static_assert(sizeof(HostAllocationCreate11) == 128 && sizeof(HostAllocationAnswer11) == 64 &&
              sizeof(HostAllocationDestroy11) == 24);

struct HostAddressRecord11 {
  u32 size = sizeof(HostAddressRecord11), word4 = 0, gpuAddressLow = 0, gpuAddressHigh = 0;
  u32 allocation = 0, words20[3] = {}, bytes = 0, word36 = 0;
};
struct HostAddressMapping11 {
  u32 size = sizeof(HostAddressMapping11), word4 = 0, count = 0;
  const HostAddressRecord11* records = nullptr;
};
static_assert(sizeof(HostAddressRecord11) == 40 && sizeof(HostAddressMapping11) == 16);

enum ResourceDimension11 : u32 { kBuffer11 = 1, kTexture2d11 = 3 };

// The library asks for a resource...
struct HostResourceRequest11 {
  u32 size = sizeof(HostResourceRequest11), dxgiFormat = 0, width = 0, height = 0;
  u32 word16 = 0, word20 = 1, dimension = kTexture2d11;
  u32 lockMode = 0, flags = 0;
  HostPlacement11 placement;
  u32 tiling = 0, value = 0, words108[10] = {};
};
struct HostResourceAnswer11 {
  u32 size = sizeof(HostResourceAnswer11);
  Dx11Resource* resource = nullptr;
  u8 isCpuReadable = 0, bytes9[3] = {};
  u32 bytes = 0, words16[3] = {};
};
static_assert(sizeof(HostResourceRequest11) == 148 && sizeof(HostResourceAnswer11) == 28);

// ... and the host, for this and for the application's own, for the library's object.
enum ResourceUsage11 : u32 { kUsageDecodeOutput11 = 0x200, kUsageEncodeInput11 = 0x400 };
enum ResourceBind11 : u32 {
  kBindUnderlayA11 = 0x2,
  kBindUnderlayB11 = 0x200,
  kBindProtected11 = 0x400
};
struct ResourceDescription11 {
  u32 size = sizeof(ResourceDescription11), hostResource = 0, isShared = 0, width = 0, height = 0;
  u32 word20 = 0, dimension = kTexture2d11;
  u32 decoderBufferType = 0;  // 1 to 9
  u32 word32 = 0, usage = 0, word40 = 0, bind = 0, words48[2] = {}, arraySize = 1;
  u32 dxgiFormat = 0, word64 = 0;
  HostPlacement11 placement;
  u32 tilingConfig = 0, words136[10] = {};
};
struct ResourceCreated11 {
  u32 size = sizeof(ResourceCreated11);
  Dx11Resource* resource = nullptr;
  HostPlacement11 placement;
  u32 flags = 0, words76[16] = {};
};
static_assert(sizeof(ResourceDescription11) == 176 && sizeof(ResourceCreated11) == 140);

struct SubresourceDescription11 {
  u32 size = sizeof(SubresourceDescription11);
  Dx11Resource* resource = nullptr;
  u32 subResource = 0, width = 0, height = 0, words20[4] = {};
  u32 swizzleModes = 0, words40[21] = {};  // a bit for each that the host accepts
};
struct SubresourceOpened11 {
  u32 size = sizeof(SubresourceOpened11), swizzleModes = 0;
  u32 bytes = 0, word12 = 0, alignment = 0, words20[3] = {};  // 0: the host's own
};
static_assert(sizeof(SubresourceDescription11) == 124 && sizeof(SubresourceOpened11) == 32);

// Where the host has put a resource. Pitches count bytes.
struct AllocationDescription11 {
  u32 size = sizeof(AllocationDescription11);
  Dx11Resource* resource = nullptr;
  u32 subResource = 0, allocation = 0, gpuAddressLow = 0, gpuAddressHigh = 0, words24[2] = {};
  u32 pitch = 0, bytes = 0, word40 = 0, rows = 0, count = 0;  // `count` times `bytes` is its size
  u32 tilingCode = 0, swizzleValue = 0, tileIndex = 0, value = 0, tilingConfig[2] = {}, word76 = 0;
  u32 chromaRows = 0, chromaPitch = 0, words88[6] = {};
};
static_assert(sizeof(AllocationDescription11) == 112);

struct HostLock11 {
  u32 size = sizeof(HostLock11), hostResource = 0, subResource = 0, flags = 0, words16[11] = {};
};
struct HostUnlock11 {
  u32 size = sizeof(HostUnlock11), hostResource = 0, subResource = 0, words12[4] = {};
};
struct LockAnswer11 {
  void* data = nullptr;
  u32 pitch = 0;
};
struct LockDescription11 {
  u32 size = sizeof(LockDescription11);
  Dx11Resource* resource = nullptr;
  u32 subResource = 0, flags = 0, words16[3] = {};
};
struct ResourceStateNotice11 {
  u32 size = sizeof(ResourceStateNotice11);
  Dx11Resource* resource = nullptr;
  u32 flags = 0, words12[14] = {};
};
static_assert(sizeof(HostLock11) == 60 && sizeof(HostUnlock11) == 28 &&
              sizeof(LockDescription11) == 28 && sizeof(ResourceStateNotice11) == 68);

// --- Callbacks, at their places in the host's table; 0 is success unless stated

struct HostCallbacks11 {
  u32 (*escape)(HostDevice11, const HostEscapeDescriptor11*);
  const void* unused1;
  u32 (*queryState)(HostDevice11, HostWords<64>*);  // bits 0 and 1 of the first word
  const void *unused3, *unused4;
  u32 (*createAllocation)(HostDevice11, const HostAllocationCreate11*, HostAllocationAnswer11*);
  u32 (*destroyAllocation)(HostDevice11, const HostAllocationDestroy11*);
  const void *unused7, *unused8;
  u32 (*createResource)(HostDevice11, const HostResourceRequest11*, HostResourceAnswer11*);
  u32 (*destroyResource)(HostDevice11, u32 hostResource);
  u32 (*lock)(HostDevice11, const HostLock11*, LockAnswer11*);
  u32 (*unlock)(HostDevice11, const HostUnlock11*);
  u32 (*createContext)(HostDevice11, const HostContextCreate11*, HostHandleBlock11*);
  u32 (*destroyContext)(HostDevice11, const HostHandleBlock11*);
  u32 (*releaseSpace)(HostDevice11, u32 hostContext);
  u32 (*acquireSpace)(HostDevice11, u32 hostContext, u32 words, u32 alignment);  // 1 to 7: new one
  u32* (*mapSpace)(HostDevice11, u32 hostContext, u32 words);                    // or null
  u32 (*commit)(HostDevice11, u32 hostContext, u32 words);
  u32 (*addPatch)(HostDevice11, const HostPatch11*);
  const void* unused20[5];
  u32 (*copy)(HostDevice11, const HostCopy11*);
  u32 (*fill)(HostDevice11, const HostFill11*);
  u32 (*querySpace)(HostDevice11, const HostSpaceQuery11*, HostSpaceAnswer11*);
  const void* unused28[2];
  u32 (*beginAccess)(HostDevice11, const HostAccessBlock11*);
  u32 (*endAccess)(HostDevice11, const HostAccessBlock11*);
  u32 (*filteredCopy)(HostDevice11, u32 hostContext, const HostFilteredCopy11*);
  u32 (*setContextState)(HostDevice11, const HostContextState11*);
  u32 (*createSync)(HostDevice11, HostSyncCreate11*);
  u32 (*signalSync)(HostDevice11, const HostSyncSignal11*);
  u32 (*waitSync)(HostDevice11, const HostSyncWait11*);
  u32 (*destroySync)(HostDevice11, u32 sync);
  u32 (*registerEngineId)(HostDevice11, const HostEngineId11*, HostHandleBlock11*);
  u32 (*releaseEngineId)(HostDevice11, const HostHandleBlock11*);
  u32 (*mapGpuAddresses)(HostDevice11, const HostAddressMapping11*);
  u32 (*setPendingEntries)(HostDevice11, const HostPendingEntries11*);
  const void* unused42[16];
};
static_assert(sizeof(HostCallbacks11) == 58 * sizeof(void*));

// --- Device creation

struct Dx11CreateDeviceArgs {
  u32 size, words4[2];
  HostDevice11 hostDevice;
  u32 hostContext;    // the host's own; the library's main context uses it
  u32 callbackBytes;  // of this word and the callbacks
  HostCallbacks11 callbacks;
  const u8* creationArguments;   // 608 bytes
  const u8* adapterInformation;  // 14,848 bytes
  u32 words264[22];
};
static_assert(sizeof(Dx11CreateDeviceArgs) == 352);

struct Dx11DeviceFunctionsOut {
  u32 size;
  void* device;
  u32 word8;
  void* deviceFunctions[14];
  u32 word68;
  void* pageSlotFunctions[5];
  u32 words92[9];
  void* videoFunctions[83];  // in the order of the published video device interface
  void* laterFunctionsA[10];
  u32 word500;
  void* laterFunctionsB[4];
  u32 words520[23];
};
static_assert(sizeof(Dx11DeviceFunctionsOut) == 612);

}  // namespace roz
