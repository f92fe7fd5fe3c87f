#pragma once

#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "core/root_object.h"

namespace roz {

enum OverlayMode : u32 {
  kOverlayHost = 2,       // shown by the host
  kOverlayPresenter = 4,  // shown by a presenter of ours
  kOverlayNoSurfaces = 5,
  kOverlayPairs = 6,  // with a second set of surfaces
  kOverlayModeNone = 7
};

struct OverlayRequest {
  ResourceFormat format = ResourceFormat::Invalid;
  u32 width = 0, height = 0, bitsPerPixel = 0;
  u32 displayWord = 0, planeFlags = 0;
  u32 minimumSurfaces = 0, mode = kOverlayModeNone;
  bool isDeep = false;
};

// The surfaces of a display overlay: up to four of one format and size, cleared to black.
class OverlayPlane : public RootObject {
 public:
  static constexpr u32 kMaxSurfaces = 4;

  ~OverlayPlane() override;

  // 1 also when the plane already has surfaces of this format and mode.
  Result Create(VideoDevice*, const OverlayRequest&);
  void Destroy(VideoDevice*);

  u32 GetSurfaceCount() const { return surfaceCount_; }
  VideoResource* GetSurface(u32 index, bool second) const;  // null out of range

 private:
  Result CreateSurfaces(VideoDevice*, const OverlayRequest&);
  void ReleaseSurfaces(VideoDevice*);

  ResourceFormat format_ = ResourceFormat::Invalid;
  u32 mode_ = kOverlayModeNone;
  u32 surfaceCount_ = 0;
  VideoResource* surfaces_[2][kMaxSurfaces] = {};
};

}  // namespace roz
