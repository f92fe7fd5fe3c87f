#pragma once

#include <memory>

#include "core/forward.h"
#include "platform/types.h"
#include "shader/tables/shader_table.h"

namespace roz {

// How shader instructions are encoded, named after the first family that has them so.
enum class InstructionSet : u8 { k110, k130, k143 };

// In what the engines of the GPU families differ.
struct ShaderEngineFamily {
  ShaderTableId table = ShaderTableId::k120;
  u32 generationCode = 1;  // for the compute runtime
  InstructionSet instructions = InstructionSet::k110;

  // The CPU doesn't reach the memory of programs: the GPU copies code there, and also the exports
  // that it changes. Otherwise both are written directly.
  bool copiesCode = true;

  // Words of the packets that change the exports of a program: all that come once, and those of
  // each target without the code in them.
  u32 patchWords = 13, targetWords = 7;
  u32 patchCoherency = 0x2000;  // what of the caches is synchronised before
  u32 patchedProgramHigh = 0;   // register of the address's high word, or 0

  u32 localUnit = 512;          // bytes of local memory
  u32 unusedRegister = 0x3348;  // stands in lists of compute programs, but is not written
};

bool HasShaderOperation(const Gpu&, u32 operation);

std::unique_ptr<ShaderEngine> CreateShaderEngine(const Gpu&);

}  // namespace roz
