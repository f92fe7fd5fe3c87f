/*
 * Decides which scaler handles a picture, with a weighted blit as the other way. SelectScaler ends
 * in the blit when no scaler applies or succeeds, ScaleToRgb does so only if a setting forces it,
 * and ScaleRgb uses nothing else. Scalers are built on first use and kept, because a VideoScaler
 * reuses what it prepared for its last request. The blit's weight table is kept too and filled
 * again only when its inputs change. ReleaseResources drops all of this, and the next call builds
 * what it needs anew.
 */
#include "vp/scale/scaling_operation.h"

#include <algorithm>
#include <cstring>

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_manager.h"
#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "core/video/color_conversion.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/family/gpu.h"
#include "shader/operations/scaling_filter_weights.h"
#include "vp/hdr/hdr_processor.h"
#include "vp/scale/filter_table.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

constexpr u32 kProfileId = 50;

bool IsRgb8888(const VideoResource& picture) {
  return picture.format == ResourceFormat::XRGB8888 || picture.format == ResourceFormat::ARGB8888;
}

struct Ratios {  // source size by target size
  Ratios(const FloatRect& to, const FloatRect& from)
      : x((from.right - from.left) / (to.right - to.left)),
        y((from.bottom - from.top) / (to.bottom - to.top)) {}

  // Nothing reads that many rows for one.
  bool IsTooSmall() const { return x > 10 || y > 10; }

  f32 x, y;
};

// For -1, 0 and 1 the general scaler is passed over, as it has no variant to match them.
bool NamesFilter(i32 filter) { return filter < -1 || filter > 1; }

// Programs for calls scale many small pictures down at once.
bool IsCallProgram(const DeviceShell& shell) {
  constexpr const char* kPrograms[] = {"Teams.exe", "Tovrix.exe", "Skype.exe"};
  // The name may stand anywhere in the path, and upper and lower case are told apart.
  const char* const path = shell.platform->processImagePath;
  return std::ranges::any_of(
      kPrograms, [path](const char* program) { return std::strstr(path, program) != nullptr; });
}

// That scaler doubles NV12 where it is: neither it nor its corner can go elsewhere.
bool PrefersDirectional(const VideoDevice& device, const VideoResource& from,
                        const FloatRect& toRect, const FloatRect& fromRect) {
  constexpr u32 kDirectionalBit = 1 << 6, kWholeFrameBit = 1 << 1, kWidth = 1920;
  const CapManager* const manager = device.shell->capManager.get();
  const TweakMemory* const tweaks = device.shell->tweaks.get();
  // Without a manager the bits read as unset, so only a tweak can then ask for the directional
  // scaler.
  const auto query = [manager](FeatureId feature) {
    return manager != nullptr ? manager->QueryCurrentFeature(feature) : 0;
  };
  u32 isWanted = query(FeatureId::Scaling) & kDirectionalBit;
  if (tweaks != nullptr) isWanted = tweaks->GetUInt(ROZ_TWEAK("ScalerDirectional"), isWanted);
  const Ratios ratios(toRect, fromRect);
  // Comparing with 0.5 exactly works because doubling 1920 to 3840 involves no rounding. The left
  // edge must double as well: a source at 100 needs a target at 200.
  if (isWanted == 0 || ratios.x != 0.5f || ratios.y != 0.5f || from.width != kWidth ||
      !from.IsNv12Family() || fromRect.top != 0 || toRect.top != 0 ||
      toRect.left != 2 * fromRect.left) {
    return false;
  }
  // A part narrower than the frame is let through only by the demo feature's bit or by the tweak
  // at 2.
  return fromRect.right - fromRect.left == f32(kWidth) ||
         (query(FeatureId::DemoMode) & kWholeFrameBit) != 0 ||
         (tweaks != nullptr && tweaks->GetInt(ROZ_TWEAK("ScalerDemo"), 0) == 2);
}

// Builds the object on first use and returns the same one later, so that what it has prepared
// survives to the next call.
template <typename T>
T& Get(std::optional<T>& object) {
  return object ? *object : object.emplace();
}

}  // namespace

// The flag must fall together with the table, or UpdateFilterTable would take the released surface
// for a filled one and skip the filling.
void ScalingOperation::ReleaseResources(VideoDevice*) {
  scaler_.reset();
  lumaScaler_.reset();
  chromaScaler_.reset();
  directionalScaler_.reset();
  filterTable_.Release();
  isTableFilled_ = false;
}

// Enlarging takes the same filter for every size.
Result ScalingOperation::UpdateFilterTable(VideoDevice* device, const FloatRect& toRect,
                                           const FloatRect& fromRect) {
  const CapManager* const manager = device->shell->capManager.get();
  const CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  const Ratios ratios(toRect, fromRect);
  // The zoom is target by source, held at 1. Halving has a ratio of 2 and a zoom of 0.5; doubling
  // has a ratio of 0.5 and a zoom of min(2, 1) = 1.
  FilterInputs next = {core != nullptr && core->IsModernPlatform(), std::min(1 / ratios.x, 1.0f),
                       std::min(1 / ratios.y, 1.0f), 0};
  if (const TweakMemory* const tweaks = device->shell->tweaks.get()) {
    next.isSinc = tweaks->GetBool(ROZ_TWEAK("ScalerFilterTable"), next.isSinc);
    next.sharpness = tweaks->GetFloat(ROZ_TWEAK("ScalerSharpness"), next.sharpness);
  }
  const FilterInputs& last = tableInputs_;
  // The cubic table takes none of these values, so once filled it suits any size and sharpness.
  // The sinc table goes stale when one of the three changes.
  const bool isSame = isTableFilled_ && next.isSinc == last.isSinc &&
                      (!next.isSinc || (next.zoomX == last.zoomX && next.zoomY == last.zoomY &&
                                        next.sharpness == last.sharpness));
  if (isSame) return kResultOk;
  const Result result = next.isSinc ? FillSincFilterTable(device, &filterTable_, next.zoomX,
                                                          next.zoomY, next.sharpness)
                                    : FillCubicFilterTable(device, &filterTable_);
  // tableInputs_ stays as it was after a failure, so the next call with the same sizes tries to
  // fill the table again.
  if (result != kResultOk) return isTableFilled_ ? kResultOk : result;  // the last filter will do
  tableInputs_ = next;
  isTableFilled_ = true;
  return kResultOk;
}

// The filter's table keeps the blitter from asking for a scaler again.
Result ScalingOperation::Blit(VideoDevice* device, VideoResource* to, VideoResource* from,
                              const FloatRect& toRect, const FloatRect& fromRect,
                              const ColorConversionMatrix* matrix, u32 rotation) {
  const FilterProfileScope scope(device, kProfileId);
  const Result result = UpdateFilterTable(device, toRect, fromRect);
  // Reached only while no table has been filled since the last release; later failures come back
  // as success with the old weights.
  if (result != kResultOk) return result;
  return device->surfaceBlitter->BltWithFormats(device, to, from, &toRect, &fromRect,
                                                {.flags = kBlitFilter,
                                                 .rotation = rotation,
                                                 .weightTable = filterTable_.Get(),
                                                 .matrix = matrix});
}

// Whatever a scaler has written before it failed, the blit at the end does the whole target
// rectangle again.
Result ScalingOperation::SelectScaler(VideoDevice* device, VideoResource* to, VideoResource* from,
                                      const FloatRect& toRect, const FloatRect& fromRect,
                                      i32 filter) {
  if (!HasExtent(toRect) || !HasExtent(fromRect) || !to->IsSemiPlanar() || !from->IsSemiPlanar()) {
    return kResultFailed;
  }
  const Ratios ratios(toRect, fromRect);
  const bool isNv12 = to->format == ResourceFormat::NV12 && from->format == ResourceFormat::NV12;
  // Both directions must shrink or keep their size: 1280x720 to 640x360 has ratios of 2 and
  // qualifies, while enlarging either direction doesn't. In such a process the caller's filter has
  // no say here, and a failure leads to the blit, not to scaler_.
  if (ratios.x >= 1 && ratios.y >= 1 && isNv12 && IsCallProgram(*device->shell)) {
    // Luma and chroma have a scaler each, because a VideoScaler remembers one request. With a
    // shared one the two filters would take turns, and the tables would be built twice for every
    // picture.
    if (Get(lumaScaler_).PolyphaseLuma(device, to, from, toRect, fromRect) == kResultOk &&
        Get(chromaScaler_).PolyphaseChroma(device, to, from, toRect, fromRect) == kResultOk) {
      return kResultOk;
    }
  } else if (NamesFilter(filter) && !ratios.IsTooSmall() &&
             Get(scaler_).ScaleNv12(device, to, from, toRect, fromRect, filter) == kResultOk) {
    return kResultOk;
  }
  return Blit(device, to, from, toRect, fromRect, nullptr, 0);
}

// Unlike SelectScaler, this reports failure when the scalers don't do the work and no setting
// forces the blit, so a caller needs another way to convert the picture.
Result ScalingOperation::ScaleToRgb(VideoDevice* device, VideoResource* to, VideoResource* from,
                                    const FloatRect& toRect, const FloatRect& fromRect,
                                    const ColorConversionMatrix* orNull, u32 rotation, i32 filter) {
  if (!HasExtent(toRect) || !HasExtent(fromRect) || !IsRgb8888(*to) || !from->IsSemiPlanar()) {
    return kResultFailed;
  }
  if (NamesFilter(filter) && !Ratios(toRect, fromRect).IsTooSmall()) {
    // Has to live until the scaler returns, as the reference below may be bound to it.
    const ColorConversionMatrix own(device, from, nullptr, {}, {}, true);
    const ColorConversionMatrix& matrix = orNull != nullptr ? *orNull : own;
    // The directional scaler takes the place of the general one. If it fails, scaler_ isn't tried
    // and only the forced blit is left.
    const Result result =
        PrefersDirectional(*device, *from, toRect, fromRect)
            ? Get(directionalScaler_).Execute(device, to, from, toRect, fromRect, matrix)
            : Get(scaler_).ScaleNv12ToRgb(device, to, from, toRect, fromRect, matrix, filter);
    if (result == kResultOk) return result;
  }
  const bool isForced = device->GetSettingValue(kSetting_VForceFilter4) != 0;
  // With equal sizes there is nothing to filter, so even the forced blit is refused.
  if (!isForced || HaveSameSize(toRect, fromRect)) return kResultFailed;
  return Blit(device, to, from, toRect, fromRect, orNull, rotation);
}

Result ScalingOperation::ScaleRgb(VideoDevice* device, VideoResource* to, VideoResource* from,
                                  const FloatRect* toRect, const FloatRect& fromRect) {
  const FloatRect target = toRect != nullptr ? *toRect : FloatRect::FromSize(to->width, to->height);
  // Without a rectangle the blit runs even if the sizes are equal; with one, equal sizes are
  // refused.
  const bool isNeeded = toRect == nullptr || !HaveSameSize(target, fromRect);
  if (!isNeeded || !IsRgb8888(*to) || to->format != from->format || !HasExtent(target) ||
      !HasExtent(fromRect)) {
    return kResultFailed;
  }
  return Blit(device, to, from, target, fromRect, nullptr, 0);
}

// The result differs from kResultFailed, so a caller can tell that nothing was tried here from a
// conversion that went wrong.
Result ScalingOperation::ConvertToRgbHdr(VideoDevice*, VideoResource*, VideoResource*,
                                         const FloatRect&, const FloatRect&,
                                         const ColorConversionMatrix&, const HdrConversion&) {
  return kResultNotHandled;
}

Result ScalingOperation::ConvertToYuvHdr(VideoDevice*, VideoResource*, VideoResource*,
                                         const FloatRect&, const FloatRect&,
                                         const ColorConversionMatrix&, const HdrConversion&) {
  return kResultNotHandled;
}

// Both kinds are handed out as a ScalingOperation, and the virtual methods hide which one it is.
// The choice is made once, from the GPU's capability.
std::unique_ptr<ScalingOperation> CreateScalingOperation(const Gpu& gpu) {
  if (gpu.hasHdrKernels) return Make<HdrProcessor>();
  return Make<ScalingOperation>();
}

}  // namespace roz
