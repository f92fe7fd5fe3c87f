#include "vp/enhance/common/enhance_support.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/family/gpu.h"

namespace roz {

bool HasEnhancePrograms(const VideoDevice& device, EnhanceStage stage) {
  const GpuVariant variant = device.shell->gpu->variant;
  const bool is125 = variant == GpuVariant::k125a || variant == GpuVariant::k125b;
  const bool isBefore143 = variant < GpuVariant::k143a;
  switch (stage) {
    case EnhanceStage::Denoise:
      return true;
    case EnhanceStage::TemporalDenoise:
    case EnhanceStage::FleshTone:
      return variant < GpuVariant::k141a;
    case EnhanceStage::ArtefactRemoval:
    case EnhanceStage::HistogramContrast:
      return variant < GpuVariant::k130a;
    case EnhanceStage::ChromaCorrector:
    case EnhanceStage::FrameRateV2:
      return isBefore143 && !is125;
    default:
      return isBefore143;
  }
}

}  // namespace roz
