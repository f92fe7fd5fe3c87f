#pragma once

#include <memory>
#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Where the samples of a picture come from. The records of the motion analysis are longer.
struct WarpTransform {
  f32 rows[2][4] = {};
  f32 unused[8] = {};
};
static_assert(sizeof(WarpTransform) == 64);

// One plane of a stabilised picture, out of those before and after it.
struct WarpFusion {
  u32 operation = 0;
  SurfaceBase* to = nullptr;
  std::span<SurfaceBase* const> frames = {};       // at least seven
  std::span<const WarpTransform> transforms = {};  // one for each
  std::span<const u32> order = {};                 // of the frames; at least seven
  FloatRect rect = {};
  u32 borderMode = 0;  // 3 or 4 instead of the edge's samples
  SurfaceBase* overlay = nullptr;

  // In pixels of luma
  FloatPoint offset = {};
  bool isCropped = false;
  FloatPoint crop = {};
  bool staysLeft = false;  // nothing is cropped there

  bool usesKernel = false;           // where there is one
  f32 weight = 0, weightFactor = 0;  // for FuseWeighted
};

// One plane of a single picture.
struct WarpDraw {
  u32 operation = 0;
  SurfaceBase *to = nullptr, *from = nullptr;
  const WarpTransform* transform = nullptr;
  FloatRect rect = {};
  u32 borderMode = 0;  // 2 or 0 instead of the edge's samples
  FloatPoint offset = {};
  f32 borderColor[4] = {};
  FloatPoint parameters = {};
};

enum class WarpFuseKind : u8 {
  SevenFrames,  // a shader that reads them all
  OneFrame,     // a shader that reads the first one in the order
  Kernels       // the same, or a kernel if the caller wants it
};

// Turns, moves and zooms pictures, to take out the shaking of a camera. It keeps nothing.
class WarpFusePass : public RootObject {
 public:
  explicit WarpFusePass(WarpFuseKind kind) : kind_(kind) {}

  Result Fuse(VideoDevice*, const WarpFusion&);
  Result FuseWeighted(VideoDevice*, const WarpFusion&);
  Result WarpQuad(VideoDevice*, const WarpDraw&);

 private:
  const WarpFuseKind kind_;
};

// The kernels behind it. They read the first frame and the first transform.
Result LaunchWarpFuseOCL_Y(VideoDevice*, const WarpFusion&);
Result LaunchWarpFuseOCL_UV(VideoDevice*, const WarpFusion&);

std::unique_ptr<WarpFusePass> CreateWarpFusePass(const Gpu&);

}  // namespace roz
