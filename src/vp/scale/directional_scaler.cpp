#include "vp/scale/directional_scaler.h"

#include <algorithm>

#include "capability/debugtext/debug_text.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/tweak_memory.h"
#include "core/video/color_conversion.h"
#include "diagnostics/profile_scopes.h"
#include "vp/gamma_settings.h"
#include "vp/steps/scaling_kernels.h"

namespace roz {

Result DirectionalScaler::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                  const FloatRect& toRect, const FloatRect& fromRect,
                                  const ColorConversionMatrix& matrix) {
  constexpr f32 kPadding = 8;  // rows below the picture that its allocation may have
  constexpr i32 kBesideOriginal = 2;
  const FilterProfileScope scope(device, 62);
  f32 rows[12];
  matrix.GetWithScaledOffsets(rows);
  isMatrixWritten_ = isMatrixWritten_ && std::equal(rows, rows + 12, rows_);
  std::copy_n(rows, 12, rows_);

  // The picture lies on its side there.
  const u32 height = f32(from->height) - fromRect.bottom == kPadding
                         ? TruncateTo<u32>(fromRect.bottom)
                         : from->height;
  constexpr ResourceCreateDesc kDesc = {.heapType = kHeapPreferLocal};
  Result result = matrix_.Ensure(device, 60, 1, ResourceFormat::XRGB8888, kDesc);
  if (result == kResultOk) {
    result =
        intermediate_.EnsureFor(device, *from, 2 * height, from->width, ResourceFormat::X8, kDesc);
  }
  if (result == kResultOk && !isMatrixWritten_) {
    result = WriteBuffer(device, matrix_.Get(), kLockRewrite, rows_, sizeof(rows_));
  }
  if (result != kResultOk) return result;
  isMatrixWritten_ = true;

  DirectionalStep step = {
      .toRect = {2 * fromRect.top, 2 * fromRect.left, 2 * fromRect.bottom, 2 * fromRect.right},
      .gamma = GetScalerGamma(device),
      .slope = 33,
      .offset = 2.5f};
  if (const TweakMemory* const tweaks = device->shell->tweaks.get()) {
    step.slope = tweaks->GetFloat(ROZ_TWEAK("DirectionalSlope"), step.slope);
    step.offset = tweaks->GetFloat(ROZ_TWEAK("DirectionalOffset"), step.offset);
    step.besideOriginal = tweaks->GetInt(ROZ_TWEAK("ScalerDemo"), 0) == kBesideOriginal;
  }
  result = LaunchDirVertScale(device, intermediate_.Get(), from, step.slope, step.offset);
  if (result == kResultOk) {
    result = LaunchDirHorzScaleCsc(device, to, intermediate_.Get(), from, matrix_.Get(), step);
  }
  DrawDebugText(device, to, "NV12toRGB Directional", TruncateTo<i32>(toRect.left) + 10, 10,
                0xFFFFFFFF, 0x00FF0000);
  return result;
}

}  // namespace roz
