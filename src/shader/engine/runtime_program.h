#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "shader/engine/shader_records.h"

namespace roz {

// A compute program that is no operation of the shader tables.
struct KernelDescription {
  u32 scratchWords = 0;    // of each work item
  u32 registers[5] = {};   // resources, control, threads x, y, z
  u32 statistics[5] = {};  // arithmetic, fetch, control flow, vector registers, export
  std::span<const UserElement> userElements = {};
  std::span<const u8> code = {};  // none: it can't run
};

// Such a program in GPU memory, so that the description is needed no longer.
class ShaderProgram {
 public:
  ShaderProgram() = default;
  ShaderProgram(const ShaderProgram&) = delete;  // its stage points into it

  // The description may come from an application: one that would reach past the user registers or
  // the descriptor lists is refused.
  Result Build(VideoDevice* device, const KernelDescription& kernel);
  void Release(VideoDevice* device);

  ComputeStage stage;
  ProgramSlot slot;

 private:
  static constexpr u32 kUserRegisters = 16, kLeastElement = 2;

  RegisterValue registers_[5];
  UserElement userElements_[kUserRegisters / kLeastElement];
};

}  // namespace roz
