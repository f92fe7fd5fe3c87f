#pragma once

#include "platform/guid.h"
#include "platform/types.h"

// What the host's Direct3D 9 driver and the library hand each other. Sizes and places are fixed.
// Members named word or words and a number, here and in other blocks, only keep their place.
namespace roz {

class DeviceShell;
class Overlay9;
class VideoDevice;
class VideoResource;

// --- Blocks that the library gives to host callbacks

struct HostAllocationBlock {
  u32 size = sizeof(HostAllocationBlock), flags = 0;
  u32 width = 0, height = 0;  // width: elements of a row
  u32 format = 0;             // a Direct3D 9 format
  u32 surfaceCount = 0;
  u32 heapCount = 0, heaps[4] = {};  // where it may lie, best first
  u32 tiling = 0, words48[4] = {};
  u32 hostResource = 0;     // written by the host before it calls CreateResourceWrapper
  u32 allocationBytes = 0;  // counts with flag 0x20
  u32 word72 = 0, baseAlignment = 0, word80 = 0, words84[16] = {};
};
static_assert(sizeof(HostAllocationBlock) == 148);

struct HostFillRequest {
  u32 size = sizeof(HostFillRequest), word4 = 0;
  i32 rect[4] = {};  // left, top, right, bottom
  u32 hostResource = 0, subResource = 0, color = 0;
};
static_assert(sizeof(HostFillRequest) == 36);

struct HostBltRequest {
  u32 size = sizeof(HostBltRequest);
  u32 flags = 0;  // 16: exactRect counts
  f32 exactRect[4] = {};
  i32 fromRect[4] = {}, toRect[4] = {};
  u32 rasterOperation = 0x00CC0020 /*copy*/, words60[2] = {};
  u32 fromResource = 0, fromSubResource = 0, toResource = 0, toSubResource = 0, words84[21] = {};
};
static_assert(sizeof(HostBltRequest) == 168);

struct HostEscapeBlock {
  u32 size = sizeof(HostEscapeBlock), code = 0;
  u32 inBytes = 0;
  const void* in = nullptr;
  u32 outBytes = 0;
  void* out = nullptr;
  u32 flags = 0;  // 1 at once, 2 engine counts, 4 extra counts
  u32 engine = 0, extra = 0, words36[7] = {};
};
static_assert(sizeof(HostEscapeBlock) == 64);

struct HostStateBlock {
  u32 size = sizeof(HostStateBlock), flags = 0, words8[14] = {};
};
static_assert(sizeof(HostStateBlock) == 64);

struct HostResourceControlBlock {
  u32 size = sizeof(HostResourceControlBlock), operation = 0;
  u32 otherResource = 0, otherSubResource = 0, words16[12] = {};
};
static_assert(sizeof(HostResourceControlBlock) == 64);

struct HostAccessNotice {
  u32 hostResource = 0, subResource = 0, accessFlags = 0, words12[13] = {};
};
static_assert(sizeof(HostAccessNotice) == 64);

struct HostPatchBlock {
  u32 hostContext = 0, position = 0, allocation = 0, value = 0, type = 0, extra = 0;
  u32 wordOffset = 0, flags = 0, words32[8] = {};
};
static_assert(sizeof(HostPatchBlock) == 64);

struct HostPatchPairBlock {
  u32 hostContext = 0, position = 0, allocation = 0;
  u32 lowValue = 0, lowType = 0, extra = 0, lowOffset = 0;
  u32 highValue = 0, highType = 0, highOffset = 0, words40[6] = {};
};
static_assert(sizeof(HostPatchPairBlock) == 64);

struct HostContextQuery {
  u32 hostContext = 0, words4[7] = {};
};
struct HostContextInfo {
  u32 bufferStart = 0, word1 = 0;
  u32 gpuAddressLow = 0, gpuAddressHigh = 0;  // of the reserved space
  u32 lostState = 0, words20[5] = {};         // lostState: 0 while the context is intact
};
static_assert(sizeof(HostContextQuery) == 32 && sizeof(HostContextInfo) == 40);

struct HostEngineContextRequest {
  u32 creationFlags = 0, engine = 0, words8[14] = {};
};
struct HostEngineIdRequest {
  u32 flags = 0, engine = 0, id = 0, words12[13] = {};
};
struct HostAnswer {  // of both
  u32 handle = 0, words4[15] = {};
};
static_assert(sizeof(HostEngineContextRequest) == 64 && sizeof(HostEngineIdRequest) == 64 &&
              sizeof(HostAnswer) == 64);

struct HostContextEntries {
  u32 hostContext = 0, code = 223;
  const u32* values = nullptr;
  u32 mask = 0, words16[10] = {};
};
static_assert(sizeof(HostContextEntries) == 56);

struct HostRect {
  i32 left = 0, top = 0, right = 0, bottom = 0;
  bool operator==(const HostRect&) const = default;
};

struct HostComposeRequest {
  u32 size = sizeof(HostComposeRequest), word4 = 0;
  u32 handles[2] = {}, words16[2] = {}, thirdHandle = 0;
  HostRect rects[3];
  u32 word76 = 0;
};
static_assert(sizeof(HostComposeRequest) == 80);

// How an overlay surface is to be shown; goes to the host and to the kernel driver.
struct OverlayPrivateBlock {
  u32 size = sizeof(OverlayPrivateBlock);
  u32 sourceKey[3] = {}, targetKey[3] = {};  // enabled, high, low
  u32 formatCode = 0, width = 0, height = 0, pitch = 0, requestFlags = 0, surfaceFlags = 0;
  u32 words52[3] = {};
};
static_assert(sizeof(OverlayPrivateBlock) == 64);

struct HostOverlayCreate {
  u32 presentSource = 0, allocation = 0;
  HostRect target, source;
  const OverlayPrivateBlock* state = nullptr;
  u32 stateBytes = sizeof(OverlayPrivateBlock);
  u32 overlay = 0;  // out
};
struct HostOverlayUpdate {
  u32 overlay = 0, allocation = 0;
  HostRect target, source;
  const OverlayPrivateBlock* state = nullptr;
  u32 stateBytes = sizeof(OverlayPrivateBlock);
};
struct HostOverlayFlip {
  u32 overlay = 0, allocation = 0;
  const OverlayPrivateBlock* state = nullptr;
  u32 stateBytes = sizeof(OverlayPrivateBlock);
};
struct HostOverlayDestroy {
  u32 overlay = 0;
};

// --- Callbacks of the host. A missing one is null; 120 as an answer means "not implemented".

using HostDevice = u32;  // the host's handle of a device

inline constexpr u32 kHostNotImplemented = 120;

enum HostResourceQuery : u32 {
  kHostQueryWrapper = 1,  // what CreateResourceWrapper returned
  kHostQueryRestriction = 2,
  kHostQueryGpuAddress = 3,
  kHostQueryArrayMode = 4,
  kHostQueryRowPitch = 5,  // bytes
  kHostQueryAllocation = 6,
  kHostQuerySwizzleValue = 7,
  kHostQueryGpuAddressEx = 8,  // asked instead of 3 by hosts with addPatchLocationEx
  kHostQueryTilingA = 10,
  kHostQueryRows = 11,  // of the whole allocation
  kHostQueryFlagged = 13,
  kHostQueryValue14 = 14,
  kHostQueryValue15 = 15,
  kHostQueryTilingB = 16,
  kHostQuerySwizzleMode = 17
};

enum HostStateQuery : u32 { kHostStateOne = 1, kHostStateBlock = 2, kHostStateThree = 3 };

struct HostCallbacks9 {
  using OverlayCall = u32 (*)(HostDevice, void* block);

  u32 size;
  const void* unused04;
  VideoDevice* (*getDevice)(HostDevice);
  const void *unused0C, *unused10, *stored14[4];
  u32 (*createResource)(HostDevice, HostAllocationBlock*);  // a handle, 0: failed
  void (*destroyResource)(HostDevice, u32 hostResource);
  u8* (*lockResource)(HostDevice, u32 hostResource, u32 subResource, u32 flags, u32 zero);
  void (*unlockResource)(HostDevice, u32 hostResource, u32 subResource);
  u32 (*colorFill)(HostDevice, const HostFillRequest*);  // non-zero: done; so the next
  u32 (*blt)(HostDevice, const HostBltRequest*);
  const void* unused3C;
  void (*queryResource)(HostDevice, u32 hostResource, u32 subResource, u32 query, void* out);
  void (*updateResourceInfo)(HostDevice, u32 hostResource, u32 subResource, const void* orNull);
  u32* (*reserveCommandSpace)(HostDevice, u32 hostContext, u32 words, u32 alignment);
  void (*releaseCommandSpace)(HostDevice, u32 hostContext);
  u32 (*addPatchLocation)(HostDevice, u32 hostContext, u32 position, u32 allocation, u32 value,
                          u32 type, u32 extra, u32 wordOffset);           // 0: failed
  OverlayCall createOverlay, destroyOverlay, updateOverlay, flipOverlay;  // 0: done
  void (*commitCommandWords)(HostDevice, u32 hostContext, u32 words);
  u32 (*createEngineContext)(HostDevice, u32 engine, u32 zero);  // a context, 0: failed
  u32 (*destroyEngineContext)(HostDevice, u32 hostContext);
  const void* unused70;
  u32 (*createFence)(HostDevice, u32 limit /*0x0FFFFFFF*/, u32 zero);  // a fence, 0: failed
  u32 (*destroyFence)(HostDevice, u32 fence);
  u32 (*waitFence)(HostDevice, u32 hostContext, u32 count, const u32* fences);
  u32 (*signalFence)(HostDevice, u32 hostContext, u32 count, const u32* fences);
  u32 (*setState)(HostDevice, const HostStateBlock*);  // 0: done
  const void* unused88;
  u32 (*escape)(HostDevice, HostEscapeBlock*);  // 0: done
  void (*resourceControl)(HostDevice, u32 hostResource, u32 subResource,
                          const HostResourceControlBlock*);
  const void *unused94, *unused98, *stored9C[2];
  u32 (*addPatchLocationEx)(HostDevice, const HostPatchBlock*);  // 0: failed
  u32 (*getCommandSpaceSize)(HostDevice, u32 hostContext);       // words
  u32 (*queryState)(HostDevice, u32 query, void* out);
  void (*notifyResourceAccess)(HostDevice, const HostAccessNotice*, HostAnswer*);
  u32 (*queryContextInfo)(HostDevice, u32 one, const HostContextQuery*, u32 inBytes,
                          HostContextInfo*, u32 outBytes);             // non-zero: done
  u32 (*addPatchLocationPair)(HostDevice, const HostPatchPairBlock*);  // 0: failed
  u32 (*createEngineContextEx)(HostDevice, const HostEngineContextRequest*,
                               HostAnswer*);                                     // 0: done
  u32 (*composeRects)(HostDevice, const HostComposeRequest*);                    // non-zero: done
  u32 (*registerEngineId)(HostDevice, const HostEngineIdRequest*, HostAnswer*);  // 0: done
  void (*releaseEngineId)(HostDevice, u32 reference);
  void (*setContextEntries)(HostDevice, const HostContextEntries*);
};
static_assert(sizeof(HostCallbacks9) == 208);

// --- The library's functions for the host

struct D3DDDIARG_CREATERESOURCE {
  u32 format, pool, words8[2];
  const void* surfaces;
  u32 surfaceCount, words24[5], runtimeResource;  // runtimeResource: not 0 for the application's
  u32 flags, word52;
};
static_assert(sizeof(D3DDDIARG_CREATERESOURCE) == 56);

enum ResourceFlags : u32 {
  kResourceDecodeTarget = 0x200000,
  kResourceCompressedBuffer = 0x400000,
  kResourceProcessorTarget = 0x800000,
  kResourceOverlay = 0x4000000
};

struct D3DDDIARG_LOCK {
  u32 resource, subResource, area[6];
  void* data;  // out
  u32 pitch;   // out
  u32 word40, flags;
};
static_assert(sizeof(D3DDDIARG_LOCK) == 48);

struct HostFillArguments {
  u32 size;
  const i32* rect;  // left, top, right, bottom
  u32 hostResource, subResource, color;
};

struct HostBltArguments {
  u32 size;
  i32 fromRect[4];
  VideoResource* from;
  i32 toRect[4];
  VideoResource* to;
  u32 colorMatrix;  // 1 to 4; others: by the size of the picture
};

struct HostRequestStatus {
  u32 word0;
  HResult status;
};

struct VideoCapsRequest {
  u32 type;  // VideoCapsType
  const void* in;
  void* out;
  u32 outBytes;
};

struct AdapterInformationHolder {  // third argument of createDeviceShell
  u32 words[2];
  const u8* adapterInformation;  // 14,848 bytes
};

struct LibraryFunctions9 {
  u32 size;
  DeviceShell* (*createDeviceShell)(void* ignored, const u8* creationArguments,
                                    const AdapterInformationHolder*);
  void (*destroyDeviceShell)(DeviceShell*);
  HResult (*queryShellVideoCaps)(DeviceShell*, const VideoCapsRequest*);
  void (*fillDeviceFunctions)(VideoDevice*, void** deviceFunctions);
  VideoResource* (*createResource)(VideoDevice*, const D3DDDIARG_CREATERESOURCE*, u32 subResource,
                                   HostAllocationBlock*);
  void (*destroyResource)(VideoDevice*, VideoResource*);
  u32 (*supportsSurfaceFormat)(DeviceShell*, u32 format, u32 usage);
  HResult (*lockResource)(VideoDevice*, VideoResource*, D3DDDIARG_LOCK*);
  HResult (*unlockResource)(VideoDevice*, VideoResource*, const void* arguments);
  VideoDevice* (*createVideoDevice)(HostDevice, DeviceShell*);
  void (*destroyVideoDevice)(VideoDevice*);
  u32 (*noOperation)(void*, void*, void*);
  void (*getSupportedEvents)(VideoDevice*, u32* list);  // count, then kinds
  void (*notifyHostEvent)(VideoDevice*, u32 kind, const void* data);
  u32 (*colorFill)(VideoDevice*, const HostFillArguments*, HostRequestStatus*);  // 1: not done
  u32 (*blt)(VideoDevice*, const HostBltArguments*, HostRequestStatus*);         // 1: not done
  u32 (*accept)(void*, void*, void*);
  void (*queryEscapeAdapterValue)(VideoDevice*, const u32* in, u32* out);
  void (*setResourceAllocationSize)(VideoDevice*, VideoResource*, u32 bytes);
  const void* reserved[8];
};
static_assert(sizeof(LibraryFunctions9) == 112);

// --- What an application may ask about decoders and processors

enum VideoCapsType : u32 {
  kCapsOverlay = 2,
  kCapsDecoderCount = 14,
  kCapsDecoders = 15,
  kCapsDecoderFormatCount = 16,  // this and the next take a GUID
  kCapsDecoderFormats = 17,
  kCapsDecoderBufferCount = 18,  // from here DxvaDecodeInput
  kCapsDecoderBuffers = 19,
  kCapsDecoderConfigCount = 20,
  kCapsDecoderConfigs = 21,
  kCapsProcessorCount = 22,  // this and the next take a D3DDDI_VIDEODESC
  kCapsProcessors = 23,
  kCapsProcessorTargetFormatCount = 24,  // from here DxvaProcessorInput
  kCapsProcessorTargetFormats = 25,
  kCapsProcessorSubStreamFormatCount = 26,
  kCapsProcessorSubStreamFormats = 27,
  kCapsProcessorCaps = 28,
  kCapsProcAmpRange = 29,
  kCapsFilterRange = 30,
  kCapsExtensionCount = 31,
  kCapsExtensions = 32
};

struct D3DDDI_VIDEODESC {
  u32 width, height, sampleFormat, format, inputRate[2], outputRate[2], words32[2];
};
static_assert(sizeof(D3DDDI_VIDEODESC) == 40);

struct DxvaDecodeInput {
  const Guid* guid;
  D3DDDI_VIDEODESC video;
};

struct DxvaDecodeBuffer {
  u32 format, width, height, pool;
};

struct DxvaProcessorInput {
  const Guid* guid;
  D3DDDI_VIDEODESC video;
  u32 targetFormat;
  u32 subStreamCount;  // or the control whose range is asked for
};

struct DxvaProcessorCaps {
  u32 inputPool, futureSamples, pastSamples, outputFormat;
  u32 deinterlaceTechnology, procAmpControls, operations, noiseTechnology, detailTechnology;
};

struct DxvaValueRange {
  i32 minimum, maximum, defaultValue, step;  // in 1/65,536
};

struct HostOverlayCaps {
  u32 word0, words4[5], maxBandwidth, word28;
};
static_assert(sizeof(DxvaDecodeInput) == 44 && sizeof(DxvaProcessorInput) == 52 &&
              sizeof(DxvaProcessorCaps) == 36 && sizeof(HostOverlayCaps) == 32);

// --- Entries that the library writes into the host's device-function table

struct DxvaDecodeConfig {
  Guid guids[3];
  u32 words[12];
  u16 tail[2];
};
static_assert(sizeof(DxvaDecodeConfig) == 100);

struct D3DDDIARG_CREATEDECODEDEVICE {
  const Guid* guid;
  D3DDDI_VIDEODESC video;
  const DxvaDecodeConfig* config;
  void* decoder;  // out
};
static_assert(sizeof(D3DDDIARG_CREATEDECODEDEVICE) == 52);

struct D3DDDIARG_SETDECODERENDERTARGET {
  void* decoder;
  u32 hostResource, subResource;
};

struct D3DDDIARG_DECODEFRAME {  // begin and end
  void* decoder;
};

struct D3DDDI_DECODEBUFFERDESC {
  u32 hostResource, bufferType, subResource, dataOffset, dataSize;
  u32 firstMacroblock, macroblockCount, words28[5];
};
static_assert(sizeof(D3DDDI_DECODEBUFFERDESC) == 48);

struct D3DDDIARG_DECODEEXECUTE {
  void* decoder;
  u32 bufferCount;
  const D3DDDI_DECODEBUFFERDESC* buffers;
};

struct DxvaPrivateBuffer {
  void* data;
  u32 bytes;
};

struct D3DDDIARG_DECODEEXTENSIONEXECUTE {
  void* decoder;
  u32 function;
  const DxvaPrivateBuffer* in;
  DxvaPrivateBuffer* out;
};

struct D3DDDIARG_CREATEVIDEOPROCESSDEVICE {
  const Guid* guid;
  D3DDDI_VIDEODESC video;
  u32 targetFormat, subStreamCount;
  void* processor;  // out
};
static_assert(sizeof(D3DDDIARG_CREATEVIDEOPROCESSDEVICE) == 56);

struct D3DDDIARG_VIDEOPROCESSENDFRAME {
  void* processor;
};

struct D3DDDIARG_SETVIDEOPROCESSRENDERTARGET {
  void* processor;
  u32 hostResource, subResource;
};

struct DxvaVideoSample {
  i64 start, end;
  u32 format, flags, hostResource, subResource;
  i32 source[4], destination[4];
  u8 palette[16][4];  // Cr, Cb, Y, alpha
  i32 planarAlpha;    // fixed point
  u32 word132;
};
static_assert(sizeof(DxvaVideoSample) == 136);

struct D3DDDIARG_VIDEOPROCESSBLT {
  i64 targetFrame;
  void* processor;
  i32 target[4], constriction[2];
  u32 streamingFlags;
  u16 background[4];  // Cr, Cb, Y, alpha
  u32 format, flags;
  i32 procAmp[4], alpha;  // fixed point
  i32 filters[12];
  const DxvaVideoSample* samples;
  u32 sampleCount;
};
static_assert(sizeof(D3DDDIARG_VIDEOPROCESSBLT) == 132);

struct D3DDDI_OVERLAYINFO {
  u32 hostResource, subResource;
  HostRect target, source;
  u32 targetKeyLow, targetKeyHigh, sourceKeyLow, sourceKeyHigh;
  u32 flags, word60;  // 1, 2 target key; 4, 8 source key
};

struct D3DDDIARG_CREATEOVERLAY {
  u32 presentSource;
  D3DDDI_OVERLAYINFO info;
  Overlay9* overlay;  // out
};
static_assert(sizeof(D3DDDIARG_CREATEOVERLAY) == 72);

struct D3DDDIARG_UPDATEOVERLAY {
  Overlay9* overlay;
  D3DDDI_OVERLAYINFO info;
};

struct D3DDDIARG_FLIPOVERLAY {
  Overlay9* overlay;
  u32 hostResource, subResource;
  u32 flags;  // 1 even field, 2 odd field
};

struct D3DDDIARG_DESTROYOVERLAY {
  Overlay9* overlay;
};

struct D3DDDIARG_OVERLAYCOLORCONTROLS {  // get and set
  Overlay9* overlay;
  u32 hostResource;
  i32 brightness, contrast, hue, saturation, sharpness, gamma, colorEnable;
  u32 flags;  // 1 brightness, 2 contrast, 4 hue, 8 saturation, 0x20 gamma
};
static_assert(sizeof(D3DDDIARG_OVERLAYCOLORCONTROLS) == 40);

}  // namespace roz
