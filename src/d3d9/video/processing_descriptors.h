#pragma once

#include "core/video/descriptors.h"
#include "platform/host/d3d9_ddi.h"

// The host's descriptions of videos and processors in the library's own terms.
namespace roz {

struct VideoDescInfo : ResourceDesc {
  ExtendedFormatRecord extendedFormat;
};

// A processor as the host asks for it. Its mode is the creation word.
struct ProcessorQueryInfo : PlaneResourceDescBase {
  ExtendedFormatRecord extendedFormat;
  u32 subStreamCount = 0;
};

ExtendedFormatRecord DescribeExtendedFormat(u32 hostWord);
VideoDescInfo DescribeVideo(const D3DDDI_VIDEODESC&);
ProcessorQueryInfo DescribeProcessor(const DxvaProcessorInput&);

// A signed whole part above 16 bits of fraction.
inline f32 FixedToFloat(i32 value) { return f32(value) / 65536; }

}  // namespace roz
