/*
 * Packs the rectangles, filter, settings and colour matrix of one scaling into a plain value. A
 * scaler keeps the last such value and passes the new one to Update, whose answer tells it whether
 * to build its constants and tables again. Whatever influences those must be a field here, or a
 * change of it goes unnoticed.
 */
#include "vp/scale/scaler_request.h"

#include <cstring>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/tweak_memory.h"
#include "core/video/color_conversion.h"
#include "vp/gamma_settings.h"

namespace roz {

ScalerRequest ScalerRequest::Create(VideoDevice* device, const FloatRect& toRect,
                                    const FloatRect& fromRect, i32 filter,
                                    const ColorConversionMatrix* orNull) {
  ScalerRequest request;
  request.toRect = toRect;
  request.fromRect = fromRect;
  request.filter = filter;
  request.variant = 2;
  request.gamma = GetScalerGamma(device);
  if (const TweakMemory* const tweaks = device->shell->tweaks.get()) {
    const auto isHalf = [](f32 to, f32 from) {
      // Whole pixels count: 960.7 from 1920.5 passes as 960 from 1920, while 960 from 1921
      // doesn't.
      return 2 * TruncateTo<u32>(to) == TruncateTo<u32>(from);
    };
    request.variant = tweaks->GetUInt(ROZ_TWEAK("ScalerVariant"), request.variant);
    request.isHalfSize = filter == kFilter4x4 &&
                         tweaks->GetBool(ROZ_TWEAK("ScalerHalfSize"), false) &&
                         isHalf(toRect.right - toRect.left, fromRect.right - fromRect.left) &&
                         isHalf(toRect.bottom - toRect.top, fromRect.bottom - fromRect.top);
  }
  if (orNull != nullptr) {
    request.isRgb = 1;
    orNull->GetWithScaledOffsets(request.matrix);
  }
  return request;
}

// Bit by bit, so that a value that is no number doesn't count as new for ever.
bool ScalerRequest::Update(const ScalerRequest& next) {
  // Eight floats of rectangles, five single words and twelve floats of the matrix make 25. Padding
  // would hold undefined bits and make equal requests differ.
  static_assert(sizeof(ScalerRequest) == 25 * sizeof(u32), "no gaps");
  const bool isNew = std::memcmp(this, &next, sizeof(next)) != 0;
  *this = next;
  return isNew;
}

// Above 1 the picture shrinks: 1920 to 960 gives 2. The target must have a width, as this divides
// by it.
f32 ScalerRequest::GetRatioX() const {
  return (fromRect.right - fromRect.left) / (toRect.right - toRect.left);
}

f32 ScalerRequest::GetRatioY() const {
  return (fromRect.bottom - fromRect.top) / (toRect.bottom - toRect.top);
}

}  // namespace roz
