#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/scale/scaler_request.h"
#include "vp/scale/scaler_shaders.h"

namespace roz {

// How the threads of a scaling divide the picture, and what they keep in shared memory.
struct ScalerLayout {
  // For the shader operations, and for the polyphase kernels
  static ScalerLayout ForShader(const ScalerRequest&);
  static ScalerLayout ForKernel(const ScalerRequest&);

  ScalerThreads threads;
  u32 tapsAcross = 8, tapsDown = 8;
  u32 pixelsPerItem = 8, rowsPerItem = 1;
  f32 sourceRows = 0;  // that a group reads
  u32 tileWidth = 0, tileRows = 0;
};

// Scales NV12 with one of the shader operations or with the polyphase kernels. Its constants and
// tables stay until the request changes, so that the next picture only needs the dispatch.
class VideoScaler {
 public:
  Result ScaleNv12(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                   const FloatRect& fromRect, i32 filter);
  Result ScaleNv12ToRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                        const FloatRect& toRect, const FloatRect& fromRect,
                        const ColorConversionMatrix&, i32 filter);

  // One plane each, with eight and with four taps. Use one scaler for each plane.
  Result PolyphaseLuma(VideoDevice*, VideoResource* to, VideoResource* from,
                       const FloatRect& toRect, const FloatRect& fromRect);
  Result PolyphaseChroma(VideoDevice*, VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect);

 private:
  Result Scale(VideoDevice*, VideoResource* to, VideoResource* from, const ScalerRequest&);
  Result EnsureBuffers(VideoDevice*, const ScalerRequest&);
  Result BuildShaderConstants(VideoDevice*);
  Result WriteParameters(VideoDevice*);
  Result RunPolyphase(VideoDevice*, VideoResource* to, VideoResource* from, const ScalerRequest&);

  ScalerRequest request_;
  ScalerLayout layout_;
  bool isReady_ = false;  // the buffers hold what the request needs

  ConstantBlock threads_, parameters_;
  WorkSurface matrix_, horizontalTable_, verticalTable_, fourTapTable_;
};

}  // namespace roz
