#pragma once

#include "core/video/descriptors.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// A video and the processor that the host wants for it, whose mode is the creation word.
struct ProcessorQueryInfo : PlaneResourceDescBase {
  ExtendedFormatRecord extendedFormat;
};

ExtendedFormatRecord DescribeExtendedFormat(u32 hostWord);
ProcessorQueryInfo DescribeProcessor(const DxvaProcessorInput&);

// A signed whole part above 16 bits of fraction.
inline f32 FixedToFloat(i32 value) { return f32(value) / 65536; }

}  // namespace roz
