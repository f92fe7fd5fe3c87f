#include "vp/enhance/common/enhance_support.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/family/gpu.h"

namespace roz {

bool HasEnhancePrograms(const VideoDevice& device, EnhanceStage stage) {
  const Gpu& gpu = *device.shell->gpu;
  switch (stage) {
    case EnhanceStage::Denoise:
      return true;
    case EnhanceStage::TemporalDenoise:
    case EnhanceStage::FleshTone:
      return gpu.hasTemporalDenoise;
    case EnhanceStage::ArtefactRemoval:
    case EnhanceStage::HistogramContrast:
      return !gpu.hasKernels;
    case EnhanceStage::ChromaCorrector:
    case EnhanceStage::FrameRateV2:
      return !gpu.hasOnlyKernels && gpu.hasChromaCorrector;
    default:
      return !gpu.hasOnlyKernels;
  }
}

}  // namespace roz
