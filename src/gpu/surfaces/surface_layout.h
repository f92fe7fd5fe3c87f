#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

struct SurfaceDescription {
  u32 width = 0, height = 0;
  ResourceFormat format = ResourceFormat::Invalid;
  SurfaceFormat planeFormat = SurfaceFormat::None;  // of the first plane
  u32 tileMode = 0;
  bool alignsPitchTo32 = false, wantsSmallestPitch = false;  // 32-element pitch, smallest pitch
};

// Pitches and heights count elements and rows, sizes and offsets bytes.
struct LayoutInfo {
  u32 tileMode = 0, swizzleMode = 0;
  u32 tileInfo = 0, secondTileInfo = 0;  // hardware words
  u32 pitch = 0, height = 0, bitsPerElement = 0, planeSize = 0;
  u32 secondPitch = 0, secondHeight = 0, secondBitsPerElement = 0, secondSize = 0;
  u32 baseAlignment = 0, secondOffset = 0, secondEnd = 0, totalSize = 0;
};

// Memory that a surface wants from the host.
struct SurfaceRoom {
  u32 bytes = 0, alignment = 0;
};

// Sizes and tiling of pictures that are yet to be created: by the addressing library, or by fixed
// rules for the families that it declines.
class SurfaceLayout : public RootObject {
 public:
  explicit SurfaceLayout(const Gpu&);
  ~SurfaceLayout() override;

  Result CreateAddressing(VideoDevice*);  // without it all layouts take the fixed rules
  void ReleaseAddressing();

  virtual Result ComputeLayout(VideoDevice*, const SurfaceDescription&, LayoutInfo* out);
  virtual bool IsTwoPlaneFormat(ResourceFormat) const;  // tiled and stacked NV12

  // What the host's own NV12 surface needs so that it may become a tiled one. kResultNotHandled:
  // such surfaces stay as they are.
  Result FindTiledNv12Room(VideoDevice*, u32 width, u32 height, bool isShared, SurfaceRoom* out);

  u32 GetAllocationWord() const;
  u32 GetDefaultTileMode(ResourceFormat) const;
  u32 GetDefaultSwizzleMode(ResourceFormat) const;

  // Tiled NV12 is used, and for the host's own surfaces too.
  bool tilesNv12 = false, tilesSharedNv12 = false;

 private:
  struct PlaneLayout;

  Result ComputeByRules(const SurfaceDescription&, LayoutInfo* out) const;
  Result ComputeByLibrary(VideoDevice*, const SurfaceDescription&, LayoutInfo* out) const;
  Result QueryPlane(const SurfaceDescription&, SurfaceFormat, u32 width, u32 height,
                    PlaneLayout* out) const;
  u32 GetHardwareTileInfo(const PlaneLayout&, bool* isOk) const;

  const bool hasSwizzleModes_;
  SurfAddressing* addressing_ = nullptr;
};

}  // namespace roz
