#include "d3d9/video/processing_descriptors.h"

#include <iterator>

#include "d3d9/resource/d3d_format.h"
#include "frontend/video_guids.h"

namespace roz {
namespace {

ColorSpace DescribeColors(u32 range, u32 matrix) {
  constexpr ColorRange kRanges[] = {ColorRange::Unknown, ColorRange::Full, ColorRange::Studio};
  constexpr YuvMatrix kMatrices[] = {YuvMatrix::Unknown, YuvMatrix::Bt709, YuvMatrix::Bt601};
  ColorSpace color;
  if (range < std::size(kRanges)) color.range = kRanges[range];
  if (matrix < std::size(kMatrices)) color.matrix = kMatrices[matrix];
  return color;
}

}  // namespace

ExtendedFormatRecord DescribeExtendedFormat(u32 hostWord) {
  return {.sampleFormat = hostWord & 0xFF,
          .color = DescribeColors(hostWord >> 12 & 7, hostWord >> 15 & 7)};
}

ProcessorQueryInfo DescribeProcessor(const DxvaProcessorInput& input) {
  const D3DDDI_VIDEODESC& video = input.video;
  ProcessorQueryInfo info;
  info.width = video.width;
  info.height = video.height;
  info.format = SurfaceFormatFromD3d(video.format);
  info.extendedFormat = DescribeExtendedFormat(video.sampleFormat);
  if (input.guid != nullptr) ProcessorGuidKind(*input.guid, &info.creationWord);
  info.targetFormat = SurfaceFormatFromD3d(input.targetFormat);
  return info;
}

}  // namespace roz
