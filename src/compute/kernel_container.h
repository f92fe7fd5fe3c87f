#pragma once

#include <span>
#include <vector>

#include "compute/knv_types.h"
#include "core/forward.h"
#include "shader/engine/runtime_program.h"
#include "shader/engine/shader_records.h"

namespace roz {

class KnvProgram;

// Types of kernel arguments. Other ones are taken as plain bytes.
enum KnvArgType : u32 {
  kArgBool = 1,
  kArgChar = 2,
  kArgShort = 3,
  kArgInt = 4,
  kArgLong = 5,
  kArgUchar = 6,
  kArgUshort = 7,
  kArgUint = 8,
  kArgUlong = 9,
  kArgFloat = 10,
  kArgDouble = 11,
  kArgStruct = 12,
  kArgUnion = 13,
  kArgImageBuffer = 18,
  kArgImage2D = 19,
  kArgSampler = 22
};

// Where a pointer points to. All that is not here is bound as a writable buffer.
enum KnvMemoryType : u32 {
  kMemoryShared = 4,  // two arguments may be the same buffer
  kMemoryBuffer = 5,
  kMemoryLocal = 7,
  kMemoryConstant = 9
};

// Names and code lie in the program's container.
struct KnvKernelArg {
  const char* name = nullptr;
  u32 type = 0;        // KnvArgType
  u32 access = 0;      // of an image: 2 read, 3 write
  u32 vectorSize = 0;  // components; bytes of a structure
  u32 imageSlot = 0;
  u32 constantBuffer = 0, constantOffset = 0;  // where the value goes
  u32 isPointer = 0;
  u32 memoryType = 0;  // KnvMemoryType
  u32 bufferSlot = 0, elementBytes = 0;
};

struct KnvKernelSampler {
  const char* name = nullptr;
  u32 slot = 0;
  u32 isConstant = 0;  // else the argument of the same name brings it
  u32 value = 0;       // of a constant one
};

struct KnvKernelDesc {
  const char* name = nullptr;
  u32 localBytes = 0, privateBytes = 0;
  u32 requiredSize[3] = {};  // of work groups; 0: any
  u32 dataSegmentSlot = 0;
  bool sharesBuffers = false;
  std::vector<KnvKernelArg> args = {};
  std::vector<KnvKernelSampler> samplers = {};
  std::vector<UserElement> userElements = {};
  KernelDescription code = {};  // empty: it can't run
};

// Constants that all kernels of a program read.
struct KnvDataSegment {
  KnvDataSegmentClass kind = KnvDataSegmentClass::None;
  u32 constantBuffer = 0;
  std::span<const u8> bytes = {};
};

inline constexpr u32 kMaxKernelsInProgram = 128;
inline constexpr u32 kMaxKernelArgs = 64;
inline constexpr u32 kMaxKernelSamplers = 16;

// Reads the kernels out of the program's container. Once: later calls repeat the answer, because
// kernel objects point to what was read. After a failure the program has none.
i32 KnvBuildProgram(KnvProgram* program);

}  // namespace roz
