#pragma once

#include "platform/types.h"

namespace roz {

// Registers that the stages of an operation set, by what they hold. An address takes two, in units
// of 256 bytes.
enum ShaderRegister : u32 {
  // Register counts and start-up state of each kind of program, then what its user registers need.
  kRegVertexResources = 0x2C4A,
  kRegVertexControl = 0x2C4B,
  kRegPixelResources = 0x2C0A,
  kRegPixelControl = 0x2C0B,
  kRegComputeResources = 0x2E12,
  kRegComputeControl = 0x2E13,

  // The code, and the first of the user registers.
  kRegVertexProgram = 0x2C48,
  kRegVertexUser = 0x2C4C,
  kRegPixelProgram = 0x2C08,
  kRegPixelUser = 0x2C0C,
  kRegComputeProgram = 0x2E0C,
  kRegComputeUser = 0x2E40,
  kRegPatchedProgram = 0xA381,  // tells the GPU that code has changed

  // Units on which programs may run; from family 143 on.
  kRegVertexUnits = 0x2C46,
  kRegPixelUnits = 0x2C07,
  kRegComputeUnits = 0x2E28,

  kRegThreadsX = 0x2E07,
  kRegThreadsY = 0x2E08,
  kRegThreadsZ = 0x2E09,

  kRegInstanceSteps = 0xA2A8,  // two
  kRegVertexOutputs = 0xA1B1,
  kRegVertexOutputControl = 0xA207,
  kRegPositionFormat = 0xA1C3,

  kRegPixelInputs = 0xA191,  // one for each
  kRegPixelInputsUsed = 0xA1B3,
  kRegPixelInputControl = 0xA1B4,
  kRegPixelInputCount = 0xA1B6,
  kRegColorMask = 0xA08F,  // four channels a target
  kRegDepthControl = 0xA203,
  kRegDepthFormat = 0xA1C4,
  kRegBarycentricControl = 0xA1B8,
  kRegExportFormats = 0xA1C5  // four bits a target
};

}  // namespace roz
