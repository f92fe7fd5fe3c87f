#pragma once

#include <cstddef>

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// The numbers here are those of OpenCL 1.2, whose objects and functions the compute runtime has.
// The ones above 0x20000 are its own.
enum KnvError : i32 {
  kKnvSuccess = 0,
  kKnvOutOfResources = -5,
  kKnvOutOfHostMemory = -6,
  kKnvCopyOverlap = -8,
  kKnvFormatMismatch = -9,
  kKnvFormatNotSupported = -10,
  kKnvBuildFailure = -11,
  kKnvCompileFailure = -15,
  kKnvInvalidValue = -30,
  kKnvInvalidPlatform = -32,
  kKnvInvalidDevice = -33,
  kKnvInvalidContext = -34,
  kKnvInvalidQueue = -36,
  kKnvInvalidMemObject = -38,
  kKnvInvalidImageFormat = -39,
  kKnvInvalidImageDesc = -40,
  kKnvInvalidSampler = -41,
  kKnvInvalidProgram = -44,
  kKnvInvalidKernelName = -46,
  kKnvInvalidKernel = -48,
  kKnvInvalidArgIndex = -49,
  kKnvInvalidArgValue = -50,
  kKnvInvalidArgSize = -51,
  kKnvInvalidKernelArgs = -52,
  kKnvInvalidWorkDimension = -53,
  kKnvInvalidWorkGroupSize = -54,
  kKnvInvalidWaitList = -57,
  kKnvInvalidEvent = -58,
  kKnvInvalidOperation = -59,
  kKnvInvalidGlobalSize = -63,
  kKnvInvalidDx11Resource = -1007
};

// Of work in a queue, and only inside: the application must complete an event first.
inline constexpr i32 kKnvHeldUp = 1;

// For functions that create an object: null, and the error for a caller who asked for it.
inline std::nullptr_t KnvFail(i32* error, i32 code) {
  if (error != nullptr) *error = code;
  return nullptr;
}

// --- Queries

// What a caller wants to know and where it goes. The dispatcher's clients pass it in this form.
struct KnvQuery {
  u32 parameter = 0, capacity = 0;  // bytes
  void* value = nullptr;            // may be null, like the next
  u32* size = nullptr;

  // Fails if the value doesn't fit.
  i32 Answer(const void* data, u32 bytes) const;
  i32 Answer(u32 word) const { return Answer(&word, sizeof(word)); }
};

// --- Images

enum KnvChannelOrder : u32 {
  kKnvOrderR = 0x10B0,
  kKnvOrderA = 0x10B1,
  kKnvOrderRG = 0x10B2,
  kKnvOrderRA = 0x10B3,
  kKnvOrderRGB = 0x10B4,
  kKnvOrderRGBA = 0x10B5,
  kKnvOrderBGRA = 0x10B6,
  kKnvOrderARGB = 0x10B7,
  kKnvOrderIntensity = 0x10B8,
  kKnvOrderLuminance = 0x10B9,
  kKnvOrderRx = 0x10BA,
  kKnvOrderRGx = 0x10BB,
  kKnvOrderRGBx = 0x10BC,
  kKnvOrderNv12 = 0x20001,  // its planes are R and RG
  kKnvOrderYuy2 = 0x20002,  // its plane is RGBA, two pixels to an element
  kKnvOrderP010 = 0x20003   // its planes are R and RG, too
};

enum KnvChannelType : u32 {
  kKnvSnorm8 = 0x10D0,
  kKnvSnorm16 = 0x10D1,
  kKnvUnorm8 = 0x10D2,
  kKnvUnorm16 = 0x10D3,
  kKnvUnorm565 = 0x10D4,
  kKnvUnorm555 = 0x10D5,
  kKnvUnorm101010 = 0x10D6,
  kKnvSint8 = 0x10D7,
  kKnvSint16 = 0x10D8,
  kKnvSint32 = 0x10D9,
  kKnvUint8 = 0x10DA,
  kKnvUint16 = 0x10DB,
  kKnvUint32 = 0x10DC,
  kKnvHalf = 0x10DD,
  kKnvFloat = 0x10DE
};

struct KnvImageFormat {
  u32 order = 0, dataType = 0;

  bool operator==(const KnvImageFormat&) const = default;
};

enum KnvImageType : u32 { kKnvImage2D = 0x10F1, kKnvImage1D = 0x10F4 };

struct KnvImageDesc {
  u32 type = 0, width = 0, height = 0, depth = 0, arraySize = 0, rowPitch = 0, slicePitch = 0,
      mipLevels = 0, samples = 0, buffer = 0;
};

struct KnvPlaneDesc {
  KnvImageDesc desc = {};
  KnvImageFormat format = {};
  u32 index = 0;  // in the resource
};

// --- Memory objects

enum KnvMemFlags : u32 {
  kKnvReadWrite = 0x1,
  kKnvWriteOnly = 0x2,
  kKnvReadOnly = 0x4,
  kKnvUseHostPointer = 0x8,
  kKnvAllocateHostPointer = 0x10,
  kKnvCopyHostPointer = 0x20,
  kKnvHostAccessible = 0x40,  // lies where the CPU reaches it
  kKnvHostWriteOnly = 0x80,
  kKnvHostReadOnly = 0x100,
  kKnvHostNoAccess = 0x200
};

// Between an image and host memory; one of the two pointers is null. Pitches of 0 mean that rows
// and planes follow each other without gaps.
struct KnvTransferRequest {
  void* readTo = nullptr;
  const void* writeFrom = nullptr;
  u32 origin[3] = {}, region[3] = {};
  u32 rowPitch = 0, slicePitch = 0;
};

// --- Devices and programs

enum KnvDeviceKind : u32 { kKnvFirstDeviceKind = 0x21002, kKnvDeviceKindCount = 6 };

enum class KnvDataSegmentClass : u32 { None, ConstantBuffer, Buffer };  // 3, 4, 8: no launch

}  // namespace roz
