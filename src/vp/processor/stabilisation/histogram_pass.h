#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

class BlockMatchPass;
struct BlockGeometry;

// Draws what was found about the blocks of a picture over it, for tuning.
class HistogramPass : public RootObject {
 public:
  HistogramPass();

  // `keeper`, if any, gets the picture as it was.
  Result Render(VideoDevice*, VideoResource* picture, VideoResource* blocks, BlockMatchPass* keeper,
                const BlockGeometry&);
  void Release();

 private:
  ShaderPass pass_;
  WorkSurface drawn_;
};

}  // namespace roz
