/*
 * Decides for each kind of step whether a device gets the implementation with kernels or the one
 * with shaders, and gives it to the caller as owner. Five of the six functions share one template,
 * which asks UsesComputePasses with a setting. The converter goes by a property of the GPU
 * instead.
 */
#include "vp/steps/pass_interfaces.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "gpu/family/gpu.h"
#include "gpu/family/gpu_variant.h"
#include "vp/convert/yuv_converters.h"
#include "vp/steps/procamp_kernels.h"
#include "vp/steps/procamp_shader_pass.h"
#include "vp/steps/stereo_kernels.h"
#include "vp/steps/stereo_shader_passes.h"
#include "vp/steps/substream_blend_shaders.h"
#include "vp/steps/substream_kernels.h"

namespace roz {
namespace {

// Kernel and Shader must both derive from Pass and be made without arguments. Exchanged at a call
// they would still compile, and turn the choice round.
template <typename Pass, typename Kernel, typename Shader>
std::unique_ptr<Pass> Choose(const VideoDevice& device) {
  if (UsesComputePasses(*device.shell, kSetting_EnableOCLShaders)) return Make<Kernel>();
  return Make<Shader>();
}

}  // namespace

std::unique_ptr<ProcAmpPass> CreateProcAmpPass(const VideoDevice& device) {
  return Choose<ProcAmpPass, ProcAmpOclPass, ProcAmpShaderPass>(device);
}

// The setting has no say here.
std::unique_ptr<YuvConverter> CreateYuvConverter(const VideoDevice& device) {
  // Needs a device with its shell and GPU set, as both are followed unchecked.
  if (device.shell->gpu->hasOnlyKernels) return Make<Nv12ToYuy2Converter>();
  return Make<ShaderYuvConverter>();
}

std::unique_ptr<SubstreamBlendPass> CreateSubstreamBlendPass(const VideoDevice& device) {
  return Choose<SubstreamBlendPass, SubstreamBlendOclPass, SubstreamBlendShaderFilter>(device);
}

std::unique_ptr<SubstreamBlendCscPass> CreateSubstreamBlendCscPass(const VideoDevice& device) {
  return Choose<SubstreamBlendCscPass, SubstreamBlendCscOclPass, SubstreamBlendCscShaderFilter>(
      device);
}

std::unique_ptr<ComposeViewsPass> CreateComposeViewsPass(const VideoDevice& device) {
  return Choose<ComposeViewsPass, ComposeViewsOclPass, ComposeViewsShaderPass>(device);
}

std::unique_ptr<AnaglyphPass> CreateAnaglyphPass(const VideoDevice& device) {
  return Choose<AnaglyphPass, AnaglyphOclPass, AnaglyphShaderPass>(device);
}

}  // namespace roz
