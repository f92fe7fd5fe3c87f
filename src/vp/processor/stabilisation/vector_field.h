#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {

// Refines the vectors of a full picture's blocks by what changed in it since the one before.
class BlockVectorField : public RootObject {
 public:
  BlockVectorField();

  Result Run(VideoDevice*, VideoResource* results, VideoResource* picture, VideoResource* previous,
             const PyramidLevel&, u32 searchParameter);
  void Release();

 private:
  Result SetUp(VideoDevice*, const VideoResource& picture, const SurfaceBase& luma,
               const PyramidLevel&, u32 searchParameter);
  Result RunPasses(VideoDevice*, SurfaceBase* results, SurfaceBase* luma, SurfaceBase* previous);
  void ShowWork(VideoDevice*, VideoResource* picture, VideoResource* previous);

  ShaderPass firstPass_, secondPass_, vectorPass_;
  WorkSurface details_, smooth_;  // the former is two pictures high
};

// Works out on the GPU where the blocks of a picture will be found, from a smaller picture's.
class VectorPredictor : public RootObject {
 public:
  // What the GPU knows of a level: a surface that begins with its record.
  struct Level {
    const PyramidLevel& level;
    VideoResource* record = nullptr;
  };

  // For the smallest picture, from which all others follow.
  Result Start(VideoDevice*, VideoResource* places, const Level&);
  Result Predict(VideoDevice*, VideoResource* places, const Level&, VideoResource* coarseResults,
                 VideoResource* coarseRecord);
  void Release();

 private:
  Result Run(VideoDevice*, const ShaderDispatchRow&, const PyramidLevel&,
             std::initializer_list<VideoResource*>);

  ConstantBlock threads_, sums_;
};

}  // namespace roz
