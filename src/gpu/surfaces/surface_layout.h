#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

struct SurfaceDescription {
  u32 width = 0, height = 0;
  ResourceFormat format = {};
  SurfaceFormat planeFormat = {};
  u32 tileMode = 0;
  bool flagA = false, flagB = false;
};

struct LayoutInfo {
  u32 layoutIndex = 0, tileMode = 0, tileModeB = 0, tileInfo = 0, secondTileInfo = 0, pitch = 0,
      height = 0, bitsPerElement = 0, planeSize = 0, secondPitch = 0, secondHeight = 0,
      secondBitsPerElement = 0, secondSize = 0, baseAlignment = 0, secondOffset = 0, secondEnd = 0,
      totalSize = 0;
};

// Sizes and tiling of pictures to be created.
class SurfaceLayout : public RootObject {
 public:
  bool tilingOverrideA = false, tilingOverrideB = false;
  Result CreateAddressing(VideoDevice*);
  void ReleaseAddressing();
  virtual Result ComputeLayout(VideoDevice*, const SurfaceDescription&, LayoutInfo* out);
  virtual bool IsTwoPlaneFormat(ResourceFormat) const;
  u32 GetAllocationWord() const;  // 18, 19
  u32 GetDefaultTileMode(ResourceFormat) const;
  u32 GetDefaultTileModeB(ResourceFormat) const;
};

}  // namespace roz
