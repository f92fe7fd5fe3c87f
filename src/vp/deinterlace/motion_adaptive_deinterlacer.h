#pragma once

#include <memory>

#include "vp/deinterlace/motion_map_deinterlacer.h"
#include "vp/deinterlace/shader_deinterlace_pass.h"

namespace roz {

enum class MotionMethod : u8 { Ma2, Caf7y };

// Deinterlaces with shaders: out of three fields, by how much each sample has moved in the last
// ones. It takes NV12 and YV12.
class MotionAdaptiveDeinterlacer : public MotionMapDeinterlacer {
 public:
  explicit MotionAdaptiveDeinterlacer(MotionMethod);
  ~MotionAdaptiveDeinterlacer() override;

  void ReleaseResources(VideoDevice*) override;
  bool CheckLayoutFlags(VideoDevice*) override;
  Result Execute(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                 bool secondField) override;
  Result UpdateMotionMaps(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                          bool secondField) override;  // does nothing for other formats

 protected:
  // The GPU family's, by kernels or shaders.
  struct FieldPasses {
    std::unique_ptr<DeinterlacePass> luma, chroma, motionMap;
  };

  static bool TakesPicture(const PassFieldTable&);
  Result Prepare(VideoDevice*, const SurfacePlanes& reference);

  const MotionMethod method_;
  FieldPasses passes_;

 private:
  Result CreatePasses(VideoDevice*, bool isNv12);
  void AddMaps(PassSurfaceSet*, bool secondField) const;
  DeinterlacePass* GetPass(u32 plane);
  Result UpdateMap(VideoDevice*, u32 plane, PassSurfaceSet, const FloatRect&, FloatPoint,
                   bool secondField);
  Result RunPasses(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                   bool secondField, bool onlyMaps);

  bool isReady_ = false;  // passes and maps fit the last reference
  ShaderDeinterlacePass lumaFrame_, chromaFrame_{DeinterlaceShader::Ma2ChromaFrame},
      motionMapFrame_{DeinterlaceShader::MotionMapFrame};
};

// With shaders or kernels, as the device does it.
std::unique_ptr<Deinterlacer> CreateMotionAdaptiveDeinterlacer(const VideoDevice&, MotionMethod);

}  // namespace roz
