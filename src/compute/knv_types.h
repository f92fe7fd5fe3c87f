#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct KnvImageFormat {
  u32 order = 0, dataType = 0;
};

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
  kKnvInvalidDevice = -33,
  kKnvInvalidContext = -34,
  kKnvInvalidQueue = -36,
  kKnvInvalidMemObject = -38,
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
  kKnvInvalidGlobalSize = -63
};

enum class KnvDataSegmentClass : u32 { None, ConstantBuffer, Buffer };  // 3, 4, 8: no launch

struct KnvImageDesc {
  u32 type = 0, width = 0, height = 0, depth = 0, arraySize = 0, rowPitch = 0, slicePitch = 0,
      mipLevels = 0, samples = 0, buffer = 0;
};

struct KnvPlaneDesc {
  SurfaceBase* surface = nullptr;
  KnvImageDesc desc = {};
  KnvImageFormat format = {};
  u32 index = 0;
};

}  // namespace roz
