#include "vp/enhance/motion/frc_v1.h"

#include <algorithm>
#include <cstring>

#include "capability/debugtext/debug_text.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/enhance/common/frame_history.h"
#include "vp/enhance/passes/picture_kernels.h"

namespace roz {
namespace {

constexpr u32 kTextWidth = 192, kTextHeight = 16;
constexpr const char* kTexts[] = {"WRONG PHASE(EASY CASE)", "WRONG PHASE(HARD CASE)",
                                  "GLOBAL FALLBACK"};

}  // namespace

// --- Resources

void FrcV1::ReleaseResources(VideoDevice* device) {
  estimator_.Release();
  sceneDetector_.ReleaseResources(device);
  for (SurfaceRing* const ring : {&blurred_, &staticGains_, &forward_, &backward_}) {
    ring->ReleaseSurfaces();
  }
  for (WorkSurface* const surface : {&staticHistory_, &staticMask_, &statistics_, &fallbackOutput_,
                                     &accumulator_, &noSceneChange_, &fallbackResult_}) {
    surface->Release();
  }
  for (WorkSurface& text : texts_) text.Release();
  sceneChange_ = nullptr;
  width_ = height_ = 0;
}

Result FrcV1::Prepare(VideoDevice* device, const VideoResource& picture) {
  const VideoResource* const last = staticHistory_.Get();
  if (picture.width != width_ || picture.height != height_ ||
      (last != nullptr && last->protectedContent != picture.protectedContent)) {
    Reset();
    staticHistory_.Release();
    staticMask_.Release();
    width_ = picture.width;
    height_ = picture.height;
  }
  constexpr ResourceCreateDesc kLocal = {.heapType = kHeapPreferLocal};
  // Of those that show the picture's outlines
  const ResourceCreateDesc map = {.flags = picture.protectedContent ? kCreateProtected
                                                                    : kCreateHeapGiven};
  struct Row {
    WorkSurface* surface;
    u32 width, height;
    ResourceCreateDesc desc;
  } const rows[] = {{&staticHistory_, width_ >> 1, height_ >> 1, map},
                    {&staticMask_, width_ >> 1, height_ >> 1, map},
                    {&statistics_, 1024, 1, kLocal},
                    {&fallbackOutput_, 1024, 1, kLocal},
                    {&accumulator_, 256, 1, kLocal},
                    {&noSceneChange_, 64, 1, kLocal},
                    {&fallbackResult_, 64, 1, kLocal}};
  Result result = kResultOk;
  for (const Row& row : rows) {
    if (result != kResultOk) break;
    result =
        row.surface->EnsureCleared(device, row.width, row.height, ResourceFormat::X8, row.desc);
  }
  return result;
}

// --- State

void FrcV1::ResetAnalysis() {
  forward_.Reset();
  backward_.Reset();
  estimator_.Reset();
  hasFallenBack_ = false;
  expectedPhase_ = 1;
}

void FrcV1::Reset() {
  blurred_.Reset();
  staticGains_.Reset();
  ResetAnalysis();
}

void FrcV1::UpdateStrength(const Frame& frame) {
  const VideoDevice& device = *frame.device;
  const i32 wanted = frame.strength == 0 ? i32(device.GetSettingValue(kSetting_FRCStrengthDefault))
                                         : TruncateTo<i32>(frame.strength * 100);
  const u32 strength =
      u32(std::clamp(Tune(device, ROZ_TWEAK("FrameRateStrength"), wanted), 0, 100));
  if (strength != strength_) {  // at 0 the later picture is shown
    const f32 part = f32(strength) / 100;
    weights_[0] = 1 - part * 0.3333f;
    weights_[1] = 1 - part * 0.5f;
  }
  strength_ = strength;

  constexpr i32 kPresets[] = {0, 50, 100};
  i32 fallback = Tune(device, ROZ_TWEAK("FrameRateFallback"), i32(fallbackStrength_));
  const i32 preset = Tune(device, ROZ_TWEAK("FrameRateFallbackPreset"), -1);
  if (preset >= 0) fallback = kPresets[std::min(preset, 2)];
  fallbackStrength_ = u32(std::clamp(fallback, 0, 100));
}

// A film may begin anew at any time. Between its two new frames that hardly matters. Another
// cadence searches at other phases, so it can only take over with a new frame.
void FrcV1::FollowPhase(const CadencePhase& cadence) {
  constexpr u32 kShownFrames = 60;
  const u32 phase = cadence.phase;
  const bool isOther = cadence.type != cadence_ && !cadence.IsNewFrame();
  cadence_ = cadence.type;
  if (phase != expectedPhase_ || isOther) {
    easyMismatches_ = kShownFrames;
    const bool isEasy = (phase == 1 && expectedPhase_ == 4) || (phase == 4 && expectedPhase_ == 1);
    if (!isEasy) {
      ResetAnalysis();
      hardMismatches_ = kShownFrames;
    }
  }
  expectedPhase_ = cadence.type == 2 ? (phase == 1 ? 2 : 1) : phase % 5 + 1;
}

// --- A frame

Result FrcV1::Interpolate(const Frame& frame) {
  const VideoResource* const newest = frame.history.GetSurface(0);
  if (newest == nullptr) {
    ROZ_LOG(kLogFrameRate);
    return kResultFailed;
  }
  Result result = Prepare(frame.device, *newest);
  if (result != kResultOk) return result;
  UpdateStrength(frame);
  FollowPhase(frame.cadence);

  const bool is22 = frame.cadence.type == 2;  // goes like the end of the other one
  const u32 phase = !is22 ? frame.cadence.phase : frame.cadence.phase == 1 ? 4 : 5;
  result = ShowPhase(frame, phase, is22 ? 0.5f : 0.3333f);
  DrawTexts(frame);
  return result;
}

Result FrcV1::ShowPhase(const Frame& frame, u32 phase, f32 lastWeight) {
  constexpr u32 kEnoughVectors = 3;
  VideoDevice* const device = frame.device;
  const u32 frames = frame.history.GetCount();
  const bool hasMotion = estimator_.GetPictures().GetFrameCount() >= 2;
  Result result = kResultOk;
  switch (phase) {
    case 1:
      result = AddFilmFrame(frame);
      if (result != kResultOk) return result;
      return frames >= 4 && forward_.GetCount() >= kEnoughVectors ? Mix(frame, -3, weights_[0])
                                                                  : CopyLate(frame);
    case 2:
      if (hasMotion) {
        result = estimator_.SearchPyramidLevels(device, sceneChange_, frame.region, true);
      }
      if (result != kResultOk) return result;
      return frames >= 4 ? frame.Copy(frame.history.GetSurface(-2)) : CopyLate(frame);
    case 3:
    case 5:
      if (hasMotion) result = ShiftVectors(frame);
      if (result != kResultOk) return result;
      return frames >= 3 && forward_.GetCount() >= kEnoughVectors
                 ? Mix(frame, -2, phase == 3 ? weights_[1] : lastWeight)
                 : CopyLate(frame);
    case 4: {
      result = AddFilmFrame(frame);
      if (estimator_.GetPictures().GetFrameCount() >= 2) {  // the next phase relies on it
        const Result searched =
            estimator_.SearchPyramidLevels(device, sceneChange_, frame.region, false);
        if (result == kResultOk) result = searched;
      }
      const Result copied =
          frames >= 3 ? frame.Copy(frame.history.GetSurface(-2)) : CopyLate(frame);
      return result == kResultOk ? copied : result;
    }
    default:
      return CopyLate(frame);
  }
}

// Two frames behind the newest one, as far as there are any.
Result FrcV1::CopyLate(const Frame& frame) {
  const i32 count = i32(frame.history.GetCount());
  return frame.Copy(frame.history.GetSurface(std::max(count >= 4 ? -2 : -1, 1 - count)));
}

Result FrcV1::AddFilmFrame(const Frame& frame) {
  VideoDevice* const device = frame.device;
  ReadStatistics(device);
  VideoResource* const newest = frame.history.GetSurface(0);
  Result result = estimator_.AddFrame(device, newest);
  if (result != kResultOk) return result;

  VideoResource* const half = estimator_.GetPictures().GetPicture(1, false);
  result = blurred_.EnsureSurfaces(device, *half);
  if (result == kResultOk) {
    result = RunPictureKernel(device, kFRCZW_BlurSeparate, {half, blurred_.GetAt(0)});
  }
  if (result == kResultOk) result = sceneDetector_.Detect(device, newest, &frame.region, false);
  sceneChange_ = Tune(*device, ROZ_TWEAK("FrameRateSceneChange"), true)
                     ? sceneDetector_.GetValueHistory()
                     : noSceneChange_.Get();
  if (result != kResultOk || blurred_.GetCount() < 2) return result;
  result = staticGains_.EnsureSurfaces(device, *staticMask_.Get());
  return result == kResultOk ? RunPictureKernel(device, kFRCZW_CalcStaticMask,
                                                {blurred_.GetAt(-1), blurred_.GetAt(0),
                                                 staticGains_.GetAt(0), staticHistory_.Get()})
                             : result;
}

Result FrcV1::ShiftVectors(const Frame& frame) {
  constexpr u32 kShift = 7, kFallbackShift = 6, kTimeDivisor = 4;
  VideoDevice* const device = frame.device;
  MotionPictures& pictures = estimator_.GetPictures();
  Result result = estimator_.SearchFinestLevel(device);
  const MotionVectorBuffer *const
      forward =
          pictures.GetVectors(MotionDirection::NewestToPrevious)->GetField(VectorPyramid::kFine),
      *const backward =
          pictures.GetVectors(MotionDirection::PreviousToNewest)->GetField(VectorPyramid::kFine);
  const bool hasEarlier = forward_.GetCount() >= 2;
  if (result == kResultOk) result = forward_.EnsureSurfaces(device, *forward->vectors.Get());
  if (result == kResultOk) result = backward_.EnsureSurfaces(device, *backward->vectors.Get());
  if (result == kResultOk && !hasEarlier) {
    result = RunPictureKernel(
        device, kFRCZW_ShiftVectors,
        {forward->vectors.Get(), backward->vectors.Get(), forward_.GetAt(0), backward_.GetAt(0)},
        {kShift, forward->scale});
  } else if (result == kResultOk) {
    const Thresholds limits = GetThresholds(8 * forward->columns, fallbackStrength_);
    result =
        RunPictureKernel(device, kFRCZW_Fallback,
                         {forward->vectors.Get(), backward->vectors.Get(), forward_.GetAt(0),
                          backward_.GetAt(0), forward_.GetAt(-1), forward->information.Get(),
                          backward->information.Get(), fallbackOutput_.Get(), statistics_.Get(),
                          accumulator_.Get(), sceneChange_, fallbackResult_.Get()},
                         {limits.longVector, limits.occlusion, kFallbackShift, kShift,
                          forward->scale, kTimeDivisor, fallbackStrength_});
  }
  pictures.FlipVectors();
  return result;
}

// A picture between two of the history, of which `first` is the earlier one.
Result FrcV1::Mix(const Frame& frame, i32 first, f32 weight) {
  constexpr u32 kStaticSize = 2, kBlockSize = 8, kYes = 1, kNo = 0;
  VideoDevice* const device = frame.device;
  const i32 second = first + 1;
  const Result result = RunPictureKernel(
      device, kFRCZW_MergeOcclusionMasks,
      {blurred_.GetAt(first), blurred_.GetAt(second), forward_.GetAt(-1), backward_.GetAt(-1),
       staticGains_.GetAt(second), staticMask_.Get(), fallbackResult_.Get()},
      {kStaticSize, weight, kBlockSize}, &frame.region);
  if (result != kResultOk) return result;
  const bool showsMotion = Tune(*device, ROZ_TWEAK("FrameRateDebug"), false);
  return RunPictureKernel(device, kFRCZW_MCInterpolateLinear,
                          {frame.history.GetSurface(first), frame.history.GetSurface(second),
                           forward_.GetAt(-1), backward_.GetAt(-1), forward_.GetAt(-2),
                           backward_.GetAt(0), staticMask_.Get(), frame.to, fallbackResult_.Get()},
                          {kYes, kYes, kNo, kBlockSize, weight, u32(showsMotion)}, &frame.region);
}

// --- For whoever tunes it

void FrcV1::ReadStatistics(VideoDevice* device) {
  constexpr u32 kReadOnly = kLockReadOnly;
  hasFallenBack_ = false;
  VideoResource* const result = fallbackResult_.Get();
  if (!Tune(*device, ROZ_TWEAK("FrameRateStatistics"), false)) return;
  if (result->Lock(device, kReadOnly) != kResultOk) {
    ROZ_LOG(kLogSceneChange);
    return;
  }
  u32 gain;
  std::memcpy(&gain, fallbackResult_.GetPlane()->cpuAddress, sizeof gain);
  result->Unlock(device);
  hasFallenBack_ = gain != 0;
}

void FrcV1::DrawTexts(const Frame& frame) {
  VideoDevice* const device = frame.device;
  const bool isShown = Tune(*device, ROZ_TWEAK("FrameRateOverlay"), false);
  const auto draw = [&](Text text, u32 row) {
    if (!isShown || frame.to->width < kTextWidth || frame.to->height < kTextHeight * (row + 1)) {
      return;
    }
    WorkSurface& surface = texts_[text];
    if (surface.Get() == nullptr) {
      constexpr u32 kBlack = 0x008080;
      if (surface.Ensure(device, kTextWidth, kTextHeight, ResourceFormat::NV12,
                         {.heapType = kHeapPreferSecondAgp}) != kResultOk) {
        return;
      }
      device->surfaceBlitter->ColorFill(device, surface.Get(), kBlack);
      DrawDebugTextYuv(device, surface.GetPlane(), kTexts[text], 0, 0, 0, 0xFF);
    }
    const f32 right = f32(frame.to->width), top = f32(kTextHeight * row);
    const FloatRect to = {right - kTextWidth, top, right, top + kTextHeight};
    const FloatRect from = FloatRect::FromSize(kTextWidth, kTextHeight);
    device->surfaceBlitter->BltWithFormats(device, frame.to, surface.Get(), &to, &from);
  };
  if (hardMismatches_ != 0) {
    draw(kHardText, 0);
  } else if (easyMismatches_ != 0) {
    draw(kEasyText, 0);
  }
  if (hasFallenBack_) draw(kFallbackText, 1);
  if (hardMismatches_ != 0) --hardMismatches_;
  if (easyMismatches_ != 0) --easyMismatches_;
}

}  // namespace roz
