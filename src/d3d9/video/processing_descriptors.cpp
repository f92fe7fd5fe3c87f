#include "d3d9/video/processing_descriptors.h"

#include "d3d9/resource/d3d_format.h"
#include "d3d9/video/video_guids.h"

namespace roz {
namespace {

u32 KeepKnown(u32 code) { return code <= 2 ? code : 0; }

f32 Divide(const u32 rate[2]) { return rate[1] != 0 ? f32(rate[0]) / f32(rate[1]) : 0; }

}  // namespace

ExtendedFormatRecord DescribeExtendedFormat(u32 hostWord) {
  return {.sampleFormat = hostWord & 0xFF,
          .nominalRange = KeepKnown(hostWord >> 12 & 7),
          .transferMatrix = KeepKnown(hostWord >> 15 & 7)};
}

ProcessorQueryInfo DescribeProcessor(const DxvaProcessorInput& input) {
  const D3DDDI_VIDEODESC& video = input.video;
  ProcessorQueryInfo info;
  info.width = video.width;
  info.height = video.height;
  info.format = SurfaceFormatFromD3d(video.format);
  info.inputRate = Divide(video.inputRate);
  info.outputRate = Divide(video.outputRate);
  info.extendedFormat = DescribeExtendedFormat(video.sampleFormat);
  if (input.guid != nullptr) ProcessorGuidKind(*input.guid, &info.creationWord);
  info.targetFormat = SurfaceFormatFromD3d(input.targetFormat);
  info.subStreamCount = input.subStreamCount;
  return info;
}

}  // namespace roz
