#include "vp/compose/kernels/kernel_step_renderer.h"

#include "vp/compose/kernels/compose_kernel.h"
#include "vp/compose/kernels/nv12_output_kernels.h"
#include "vp/kernels/conversion_kernels.h"

namespace roz {
namespace {

enum Nv12Pass : u32 { kVideo = 255, kFill = 260, kRgb = 262 };

Result DrawRgbOnNv12(VideoDevice* device, const ComposeStep& step, const StepInput& layer,
                     const ComposeFrameValues& frame) {
  constexpr f32 kHalfFloatScale = 125;
  const StepInput output = {.surface = frame.output};
  return LaunchRgbToNv12Conversion(device, output.GetPlane(0), output.GetPlane(1),
                                   layer.GetPlane(0), step.to, step.inputs[0].source,
                                   {.alpha = layer.alpha,
                                    .rotation = step.inputs[0].rotation,
                                    .conversion = frame.toYuv,
                                    .channelType = GetChannelType(frame.format.element),
                                    .input = layer.conversion,
                                    .twist = layer.gamut,
                                    .normFactor = kHalfFloatScale});
}

}  // namespace

bool KernelStepRenderer::CanDraw(u32 passId) const {
  return HasComposeKernel(passId) || passId == kVideo || passId == kFill || passId == kRgb;
}

Result KernelStepRenderer::Draw(VideoDevice* device, u32 index, const StepContent& content,
                                const ComposeFrameValues& frame) {
  const ComposeStep& step = steps_[index];
  switch (step.passId) {
    case kVideo:
      return RunVideoToNv12Kernel(device, step, content, frame);
    case kFill:
      return FillNv12Background(device, step.to, content.fillColor, frame);
    case kRgb:
      return DrawRgbOnNv12(device, step, content.inputs[0], frame);
    default:
      return RunComposeKernel(device, step, content, frame);
  }
}

}  // namespace roz
