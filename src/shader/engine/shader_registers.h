#pragma once

#include "platform/types.h"

namespace roz {

// Registers that the stages of an operation set, by what they hold.
enum ShaderRegister : u32 {
  // Register counts and start-up state of each kind of program, then what its user registers need.
  kRegVertexResources = 0x2C4A,
  kRegVertexControl = 0x2C4B,
  kRegPixelResources = 0x2C0A,
  kRegPixelControl = 0x2C0B,
  kRegComputeResources = 0x2E12,
  kRegComputeControl = 0x2E13,

  kRegThreadsX = 0x2E07,
  kRegThreadsY = 0x2E08,
  kRegThreadsZ = 0x2E09,

  kRegVertexOutputs = 0xA1B1,
  kRegPositionFormat = 0xA1C3,

  kRegPixelInputControl = 0xA1B4,
  kRegPixelInputCount = 0xA1B6,
  kRegColorMask = 0xA08F,  // four channels a target
  kRegDepthControl = 0xA203,
  kRegDepthFormat = 0xA1C4,
  kRegBarycentricControl = 0xA1B8,
  kRegExportFormats = 0xA1C5  // four bits a target
};

}  // namespace roz
