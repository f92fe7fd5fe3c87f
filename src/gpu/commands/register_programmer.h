#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

enum class DescriptorList : u32 {
  Textures,
  Samplers,
  Writable,
  VertexConstants,
  Constants,
  VertexBuffer,
  Scratch
};

// Descriptors for the next pass; the ShaderEngine's, whose Initialize comes first.
class RegisterProgrammer : public RootObject {
 public:
  u32 constants[32] = {};  // export formats
  Result Allocate();
  void Free();
  void Reset();
  void Store(DescriptorList, const AllocationHandles*, const u32* descriptor,
             u32 index = 0);  // refuses 32 and up
  void BindInline(VideoDevice*, DescriptorList, u32 reg, u32 count, u32 index);
  void BindTable(VideoDevice*, DescriptorList, u32 reg, u32 count);
  Result SetSampler(VideoDevice*, u32 index, u32 addressMode, u32 filter, u32 borderMode,
                    u32 borderColor);
  void SetConstant(u32 value, u32 index);
};

}  // namespace roz
