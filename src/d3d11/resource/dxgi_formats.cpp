#include "d3d11/resource/dxgi_formats.h"

#include <iterator>

namespace roz {
namespace {

using enum ResourceFormat;

struct Row {
  u32 dxgi;
  ResourceFormat format;
};

// The first row of a format is the one that leads back.
constexpr Row kRows[] = {
    {kDxgiRgba32F, X32B32G32R32F},
    {kDxgiRgba16F, R16G16B16A16F},
    {kDxgiRg32U, R32G32},
    {kDxgiRg32Typeless, R32G32},
    {kDxgiRg32F, R32G32},
    {kDxgiRg32I, R32G32},
    {kDxgiRgb10A2, RGB2101010},
    {kDxgiRgba8, ABGR8888},
    {kDxgiRgba8Srgb, ABGR8888_SRGB},
    {kDxgiR32U, R32},
    {kDxgiRg8, XX88},
    {kDxgiR8, X8},
    {kDxgiBgra8, ARGB8888},
    {kDxgiBgrx8, XRGB8888},
    {kDxgiRgb10XrA2, RGB2101010_XR_BIAS},
    {kDxgiBgra8Srgb, ARGB8888_SRGB},
    {kDxgiAyuv, AYUV8888},
    {kDxgiNv12, NV12},
    {kDxgi420Opaque, NV12},
    {kDxgiP010, P010},
    {kDxgiYuy2, YUY2},
};

constexpr ResourceFormat kDecoderBuffers[] = {Invalid,
                                              PictureParamsData,
                                              MacroBlockData,
                                              ResidualDifferenceData,
                                              DeblockingData,
                                              InverseQuantizationData,
                                              SliceControlData,
                                              BitStreamData,
                                              MotionVectorBuffer,
                                              FilmGrainBuffer};

}  // namespace

ResourceFormat MapDxgiFormatToSurfaceFormat(u32 dxgiFormat, u32 decoderBufferType, bool isBuffer) {
  for (const Row& row : kRows) {
    if (row.dxgi == dxgiFormat) return row.format;
  }
  if (decoderBufferType != 0 && decoderBufferType < std::size(kDecoderBuffers)) {
    return kDecoderBuffers[decoderBufferType];
  }
  return isBuffer ? X8 : Invalid;
}

u32 MapSurfaceFormatToDxgi(ResourceFormat format) {
  if (format == R32) return kDxgiNone;  // the library never asks for these
  for (const Row& row : kRows) {
    if (row.format == format) return row.dxgi;
  }
  return kDxgiNone;
}

u32 GetDecoderBufferType(ResourceFormat format) {
  for (u32 type = 1; type < std::size(kDecoderBuffers); ++type) {
    if (kDecoderBuffers[type] == format) return type;
  }
  return 0;
}

}  // namespace roz
