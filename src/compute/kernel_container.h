#pragma once

#include <span>
#include <vector>

#include "compute/knv_types.h"
#include "core/forward.h"
#include "shader/engine/runtime_program.h"
#include "shader/engine/shader_records.h"

namespace roz {

struct KnvKernelArg {
  const char* name = nullptr;
  u32 type = 0, access = 0, vectorSize = 0, imageSlot = 0, constantBuffer = 0, constantOffset = 0,
      isPointer = 0, memoryType = 0, bufferSlot = 0, elementBytes = 0;
};

struct KnvKernelSampler {
  const char* name = nullptr;
  u32 slot = 0, isConstant = 0, value = 0;
};

struct KnvKernelDesc {
  const char* name = nullptr;
  u32 localBytes = 0, privateBytes = 0, requiredSize[3] = {}, dataSegmentSlot = 0;
  bool sharesBuffers = false;
  std::vector<KnvKernelArg> args = {};
  std::vector<KnvKernelSampler> samplers = {};
  std::vector<UserElement> userElements = {};
  KernelDescription code = {};
};

struct KnvDataSegment {
  KnvDataSegmentClass kind = KnvDataSegmentClass::None;
  u32 constantBuffer = 0;
  std::span<const u8> bytes = {};
};

i32 KnvBuildProgram(KnvProgram*);

}  // namespace roz
