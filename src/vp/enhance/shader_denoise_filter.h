#pragma once

#include <memory>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Takes noise out of NV12: mixes each picture with the last one that it gave out, the less the more
// they differ. It works on fields or on frames, and a change between the two starts the history
// anew. Derived filters do the mixing in their own way.
class ShaderDenoiseFilter : public RootObject {
 public:
  ~ShaderDenoiseFilter() override;

  void ReleaseResources(VideoDevice*);

  // Takes the next field, or the last one again. From the third one on, the table names pictures
  // without noise.
  Result DenoiseFields(VideoDevice*, DenoiseEstimatorHolder& estimators, PassFieldTable*);

  // 0 also when there is nothing to do, or no history yet. The result goes to *output or, unless
  // `toOutput`, becomes it.
  Result DenoiseFrame(VideoDevice*, DenoiseEstimatorHolder& estimators, VideoResource** output,
                      VideoResource* from, const FloatRect& toRect, const FloatRect& fromRect,
                      bool toOutput);

  f32 GetStrength() const { return measuredStrength_; }  // that the noise asked for, 0 to 1
  void ResetFieldHistory();
  void ResetFrameHistory() { isFrameValid_ = false; }

 protected:
  // The second one also keeps the result in `reference`. `strength`: from which difference on a
  // sample counts as moved, in steps of 8 bits.
  virtual Result BlendPlane(VideoDevice*, SurfaceBase* output, SurfaceBase* current,
                            SurfaceBase* reference, f32 strength, u32 plane);
  virtual Result BlendPlaneToOutput(VideoDevice*, SurfaceBase* output, SurfaceBase* current,
                                    SurfaceBase* reference, f32 strength, u32 plane);

 private:
  using BlendFunction = decltype(&ShaderDenoiseFilter::BlendPlane);
  struct Choice {
    Result result = kResultOk;  // of the measurement
    bool isOn = false;
    f32 strength = 0;  // 0 to 1
  };
  static constexpr u32 kFields = 3;

  Choice Choose(VideoDevice*, DenoiseEstimatorHolder& estimators);
  Result EnsureHistory(VideoDevice*, VideoResource** pictures, u32 count, const SurfacePlanes&);
  Result PrimeFields(VideoDevice*, SurfacePlanes* field);
  void NameFields(PassFieldTable*) const;
  SurfacePlanes* GetField(i32 offset) const;
  Result Blend(BlendFunction, VideoDevice*, const SurfacePlanes* output,
               const SurfacePlanes* current, const SurfacePlanes* reference, f32 strength);

  f32 measuredStrength_ = 0;

  // The last fields given out, in turns.
  VideoResource* fields_[kFields] = {};
  u32 newestField_ = 0;
  u32 fieldCount_ = 0;  // since the history began
  bool areFieldsValid_ = false;
  const SurfacePlanes* lastCurrent_ = nullptr;  // of the last table; only to compare

  VideoResource* frame_ = nullptr;
  bool isFrameValid_ = false;
};

// With shaders or kernels, as the device does it.
std::unique_ptr<ShaderDenoiseFilter> CreateShaderDenoiseFilter(const VideoDevice&);

}  // namespace roz
