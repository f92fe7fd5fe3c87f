#include "d3d9/resource/d3d_format.h"

namespace roz {

namespace {

using enum ResourceFormat;

struct Row {
  u32 d3d;
  ResourceFormat format;
};

// The first row of a format is the one that leads back.
constexpr Row kRows[] = {
    {kD3dX8R8G8B8, XRGB8888},
    {kD3dR8G8B8, XRGB8888},
    {kD3dA8R8G8B8, ARGB8888},
    {kD3dR5G6B5, RGB565},
    {kD3dA1R5G5B5, ARGB1555},
    {kD3dX1R5G5B5, ARGB1555},
    {35, RGB2101010},
    {31, RGB2101010},
    {kD3dA8B8G8R8, ABGR8888},
    {113, R16G16B16A16F},
    {115, R32G32},
    {116, X32B32G32R32F},
    {150, PictureParamsData},
    {151, MacroBlockData},
    {152, ResidualDifferenceData},
    {153, DeblockingData},
    {154, InverseQuantizationData},
    {155, SliceControlData},
    {156, BitStreamData},
    {157, MotionVectorBuffer},
    {158, FilmGrainBuffer},
    {MakeFourCc("NV12"), NV12},
    {MakeFourCc("YV12"), YV12},
    {MakeFourCc("YUY2"), YUY2},
    {MakeFourCc("UYVY"), UYVY},
    {MakeFourCc("AYUV"), AYUV8888},
    {MakeFourCc("P010"), P010},
};

}  // namespace

ResourceFormat SurfaceFormatFromD3d(u32 format) {
  for (const Row& row : kRows) {
    if (row.d3d == format) return row.format;
  }
  return Invalid;
}

u32 D3dFormatFromSurfaceFormat(ResourceFormat format) {
  if (format == X32B32G32R32F) return 0;  // the host never sees these
  for (const Row& row : kRows) {
    if (row.format == format) return row.d3d;
  }
  return 0;
}

u32 GetAllocationFormat(ResourceFormat format) {
  switch (format) {
    case X8:
    case XX88:
      return kD3dX8R8G8B8;
    case ARGB1555:
      return kD3dX1R5G5B5;
    case X32B32G32R32F:
      return 116;
    case NV12Tiled:
    case NV12Stacked:
      return MakeFourCc("NV12");
    default: {
      const bool isBuffer = format >= MacroBlockData && format <= FilmGrainBuffer;
      return isBuffer ? 0 : D3dFormatFromSurfaceFormat(format);
    }
  }
}

}  // namespace roz
