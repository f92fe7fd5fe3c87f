#include "vp/enhance/compute_denoise_filter.h"

#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

enum Kernel : u32 { kFieldDenoise = 152, kDenoise = 153 };

// How much of the current sample counts: from the least part, where it differs from the reference
// by less than noise does, to all of it at the given difference. By samples from 0 to 1.
struct MixCurve {
  static constexpr f32 kNoise = 1.5f, kLeast = 0.1f;

  explicit MixCurve(f32 difference) {
    const f32 perStep = (1 - kLeast) / (difference - kNoise);
    slope = 255 * perStep;
    start = kLeast - kNoise * perStep;
  }
  f32 slope, start, least = kLeast;
};

Result Launch(VideoDevice* device, Kernel kernel, SurfaceBase* output, SurfaceBase* current,
              SurfaceBase* reference, f32 difference, u32 plane) {
  if (output == nullptr || current == nullptr || reference == nullptr ||
      !(difference > MixCurve::kNoise)) {
    return kResultFailed;
  }
  const u32 width = current->GetWidthInFormat(SurfaceFormat::R8), height = current->height;
  const MixCurve curve(difference);

  KernelLauncher launch(device, kernel);
  launch.Image(reference->GetResource(), plane, kFourChannels);
  launch.Image(current->GetResource(), plane, kFourChannels);
  if (kernel == kDenoise) launch.Image(reference->GetResource(), plane, kFourChannels);
  launch.Image(output->GetResource(), plane, kFourChannels);
  AddValues(launch, TruncatedRect(FloatRect::FromSize(width, height)), curve.slope, curve.start,
            curve.least);
  if (kernel == kFieldDenoise) {
    const u32 firstLine = current->fieldKind == kBottomField ? 1 : 0;
    const u32 nextLine = current->fieldKind == kFrame ? 1 : 2;
    AddValues(launch, firstLine, nextLine);
  }
  const u32 global[] = {RoundUp(DivideUp(width, 4), 8), RoundUp(height, 8), 1};
  const u32 local[] = {8, 8, 1};
  return launch.RunOver(3, global, local) ? kResultOk : kResultFailed;
}

}  // namespace

Result ComputeDenoiseFilter::BlendPlane(VideoDevice* device, SurfaceBase* output,
                                        SurfaceBase* current, SurfaceBase* reference, f32 strength,
                                        u32 plane) {
  return Launch(device, kFieldDenoise, output, current, reference, strength, plane);
}

Result ComputeDenoiseFilter::BlendPlaneToOutput(VideoDevice* device, SurfaceBase* output,
                                                SurfaceBase* current, SurfaceBase* reference,
                                                f32 strength, u32 plane) {
  return Launch(device, kDenoise, output, current, reference, strength, plane);
}

}  // namespace roz
