#pragma once

#include <memory>

#include "vp/deinterlace/deinterlace_pass.h"

namespace roz {

// Those of the second row write the output as one frame, the others as its two fields.
enum class DeinterlaceShader : u8 {
  Bob,
  Ma1,
  Ma2Luma,
  Ma2Chroma,
  Caf7y,
  MotionMap,
  BobFrame,
  Ma1Frame,
  Ma2LumaFrame,
  Ma2ChromaFrame,
  Caf7yFrame,
  MotionMapFrame
};

// A pass that is one draw of a pre-built operation. It fails where the GPU lacks the operation.
class ShaderDeinterlacePass : public DeinterlacePass {
 public:
  explicit ShaderDeinterlacePass(DeinterlaceShader shader) : shader_(shader) {}

  static bool IsAvailable(const VideoDevice&, DeinterlaceShader);

  Result Render(VideoDevice*, const PassSurfaceSet&, const FloatRect&, FloatPoint,
                bool secondField) override;

 private:
  const DeinterlaceShader shader_;
};

// The same step as a kernel where the device uses them. Only steps that write fields have one.
std::unique_ptr<DeinterlacePass> CreateDeinterlacePass(const VideoDevice&, DeinterlaceShader);

}  // namespace roz
