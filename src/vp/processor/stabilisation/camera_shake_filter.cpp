/*
 * Keeps the latest input pictures in a ring and draws the stabilised output from them with the
 * transforms in the parameters. Run prepares surfaces, pass and weights; Stabilise then advances
 * the ring, forgets pictures that a reset or a new rectangle made useless, stores the new one
 * before or after drawing, and lines the kept ones up with the transforms. RunPasses warps one
 * picture or fuses several, plane by plane. newest_ moves with each call of Stabilise, and the
 * isValid flags decide which places may be used.
 */
#include "vp/processor/stabilisation/camera_shake_filter.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "compute/surface_views.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "core/video/stream_desc.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_filter_weights.h"
#include "vp/passes/warp_fuse_pass.h"
#include "vp/processor/stabilisation/status_overlay.h"

namespace roz {
namespace {

constexpr u32 kStageFilter = 18, kWarpFilter = 17;  // for traces

// Shader operations; those for chroma follow.
enum Operation : u32 { kWarpOne = 76, kFuse = 78, kFuseWeighted = 80 };

// Replaces the newest picture's transform by one from a tuning tool.
void ApplyTestTransform(const VideoDevice& device, f32 (&transform)[4][4]) {
  if (Tune(device, ROZ_TWEAK("ShakeTest"), 0.0f) == 0) return;
  const f32 scale = Tune(device, ROZ_TWEAK("ShakeTestScale"), 1.0f);
  const f32 angle = Tune(device, ROZ_TWEAK("ShakeTestAngle"), 0.0f) / 360 * 3.14f;
  transform[0][0] = transform[1][1] = scale * std::cos(angle);
  transform[1][0] = scale * std::sin(angle);
  transform[0][1] = -transform[1][0];
  transform[0][3] = 1 - Tune(device, ROZ_TWEAK("ShakeTestX"), 1.0f);
  transform[1][3] = 1 - Tune(device, ROZ_TWEAK("ShakeTestY"), 1.0f);
}

// Twice the count is added first because the subtraction is unsigned, so steps may go up to that.
// One step from place 0 leads to the last place.
u32 StepBack(u32 place, u32 steps) {
  constexpr u32 kCount = StabilizationParams::kPictures;
  return (place + 2 * kCount - steps) % kCount;
}

// From the shown picture outwards.
void ListPictures(i32 centre, u32 (&order)[StabilizationParams::kPictures]) {
  constexpr i32 kCount = StabilizationParams::kPictures;
  // If there were five pictures, a centre of 2 would give 2, 1, 3, 0, 4. The clamp makes both runs
  // together fill the array exactly, which the loop's end test needs.
  i32 newer = std::clamp(centre, 0, kCount - 1), older = newer - 1;
  for (u32* next = order; next != std::end(order);) {
    if (newer < kCount) *next++ = u32(newer++);
    if (older >= 0) *next++ = u32(older--);
  }
}

}  // namespace

// Interpolates between the points and rounds an odd result up to even. A height of 540 lies
// between 480 and 720: 12 + 4 / 240 * 60 = 13, which becomes 14. Heights over 1080 count as 1080,
// and i stops at 5 so that there is still a next point.
f32 ComputeStabilizationMargin(const FloatRect& rect) {
  constexpr struct {
    f32 height, margin;
  } kPoints[] = {{0, 0}, {120, 0}, {240, 8}, {360, 8}, {480, 12}, {720, 16}, {1080, 24}};
  const f32 height = std::clamp(rect.bottom - rect.top, 0.0f, kPoints[6].height);
  u32 i = 0;
  while (i < 5 && kPoints[i + 1].height <= height) ++i;
  const auto &from = kPoints[i], &to = kPoints[i + 1];
  const i32 margin = i32(from.margin + (to.margin - from.margin) / (to.height - from.height) *
                                           (height - from.height));
  return f32(margin + margin % 2);
}

// Bundles what one call of Run needs. It refers to the caller's rect, params and request, so it
// mustn't outlive that call.
struct CameraShakeFilter::Frame {
  VideoDevice* const device;
  VideoResource* const to;
  const FloatRect& rect;
  const StabilizationParams& params;
  const StreamDesc& request;
  u32 delay = 0;                                // from the newest picture to the shown one
  const WorkSurface* pictures[kPictures] = {};  // as the transforms
};

CameraShakeFilter::CameraShakeFilter() = default;
CameraShakeFilter::~CameraShakeFilter() = default;

// Only the flags fall; the surfaces stay and can take new pictures.
void CameraShakeFilter::Reset() {
  for (Picture& picture : pictures_) picture.isValid = false;
}

void CameraShakeFilter::ReleaseResources(VideoDevice*) {
  Reset();
  pass_.reset();
  weights_.Release();
  for (Picture& picture : pictures_) picture.surface.Release();
  logo_.Release();
}

Result CameraShakeFilter::SetUp(VideoDevice* device, const VideoResource& to,
                                const VideoResource& from) {
  // One surface speaks for all, as they are made alike. If size, format or protection differ, the
  // kept contents no longer fit, so the flags fall before the surfaces are ensured.
  const VideoResource* const old = pictures_[0].surface.Get();
  if (old == nullptr || old->width != to.width || old->height != to.height ||
      old->format != to.format || old->protectedContent != from.protectedContent) {
    Reset();
  }
  for (Picture& picture : pictures_) {
    const Result result = picture.surface.EnsureFor(device, from, to.width, to.height, to.format);
    if (result != kResultOk) return result;
  }
  if (pass_ == nullptr) pass_ = CreateWarpFusePass(*device->shell->gpu);
  if (pass_ == nullptr) return kResultFailed;
  // A buffer that exists counts as filled. That is why it is released below when writing fails:
  // the next call then tries again.
  if (weights_.Get() != nullptr) return kResultOk;

  constexpr f32 kCutoff = 1, kSharpness = 1;
  f32 weights[4 * kCubicPhases];
  BuildResamplingTable(weights, kCutoff, kSharpness);
  Result result = weights_.Ensure(device, kCubicPhases, 1, ResourceFormat::X32B32G32R32F,
                                  {.heapType = kHeapPreferLocal});
  if (result == kResultOk) {
    result = WriteBuffer(device, weights_.Get(), 0, weights, sizeof(weights));
  }
  if (result != kResultOk) weights_.Release();
  return result;
}

Result CameraShakeFilter::Run(VideoDevice* device, VideoResource* to, VideoResource* from,
                              const FloatRect& rect, StabilizationParams& params,
                              const StreamDesc& request) {
  if (device == nullptr || from == nullptr || GetFramePlane(to, 1) == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kStageFilter);
  Result result = SetUp(device, *to, *from);
  if (result != kResultOk) return result;

  // This has to come before Stabilise and the overlay, since both read the transform.
  ApplyTestTransform(*device, params.transforms[0]);
  Frame frame = {device, to, rect, params, request};
  if (Tune(*device, ROZ_TWEAK("ShakeDelays"), true)) {
    frame.delay = u32(std::clamp(params.delayFrames, 0, i32(kPictures - 1)));
  }
  // The overlay is drawn even if this fails; the logo needs success.
  result = Stabilise(frame, from);
  DrawStatusOverlay(device, GetFramePlane(to, 0), rect, params.transforms[0]);

  const bool hidesLogo = (QueryFeature(*device, FeatureId::ImageStabilization) & 1) != 0;
  if (result == kResultOk && !Tune(*device, ROZ_TWEAK("ShakeHidesLogo"), hidesLogo)) {
    logo_.Draw(device, to, params.logoRequest != 0);
  }
  return result;
}

Result CameraShakeFilter::Stabilise(Frame& frame, VideoResource* from) {
  const FilterProfileScope scope(frame.device, kWarpFilter);
  if (frame.rect != lastRect_) Reset();
  lastRect_ = frame.rect;
  newest_ = (newest_ + 1) % kPictures;
  // This must follow the step of newest_, because places are counted from it, and come before
  // isKeptLater, which asks for the previous picture's flag.
  ForgetUnusable(frame);

  // With a delay the newest picture isn't needed yet, and its place still holds the oldest one.
  const bool isKeptLater = frame.delay != 0 && pictures_[StepBack(newest_, 1)].isValid;
  // With no delay, or no valid picture before it, the new picture is the first one CollectPictures
  // takes, so it has to be kept before drawing.
  if (!isKeptLater) {
    const Result result = Keep(frame.device, from);
    if (result != kResultOk) return result;
  }
  CollectPictures(&frame);
  const Result result = RunPasses(frame);
  // A failure here doesn't change the result, but Keep marks the picture invalid, so later calls
  // don't use it.
  if (isKeptLater) Keep(frame.device, from);
  return result;
}

// Transform i belongs to the picture delay + i steps back. A 0 in its last cell, as CameraPath
// writes on a reset, forgets that picture.
void CameraShakeFilter::ForgetUnusable(const Frame& frame) {
  for (u32 i = 0; i < kPictures; ++i) {
    if (frame.params.transforms[i][3][3] == 0) {
      pictures_[StepBack(newest_, frame.delay + i)].isValid = false;
    }
  }
}

Result CameraShakeFilter::Keep(VideoDevice* device, VideoResource* from) {
  Picture& picture = pictures_[newest_];
  const Result result = device->surfaceBlitter->BltWithFormats(device, picture.surface.Get(), from);
  picture.isValid = result == kResultOk;
  return result;
}

// Where there are no older pictures, the oldest one stands for them.
void CameraShakeFilter::CollectPictures(Frame* frame) const {
  u32 place = newest_;
  const auto stepBack = [&] {
    const u32 older = StepBack(place, 1);
    if (pictures_[older].isValid) place = older;
  };
  for (u32 i = 0; i < frame->delay; ++i) stepBack();
  for (u32 i = 0; i < kPictures; ++i) {
    frame->pictures[i] = &pictures_[place].surface;
    // If there were five pictures and a delay of 2, they would lie 2, 3, 4, 5 and 5 steps back.
    // The fifth step comes round to newest_, whose place still holds the oldest picture; one more
    // would reach newer pictures again. An invalid picture blocks the way to those behind it.
    if (i + frame->delay < kPictures) stepBack();
  }
}

Result CameraShakeFilter::RunPasses(const Frame& frame) {
  VideoDevice* const device = frame.device;
  const StabilizationParams& params = frame.params;
  const u32 demo = QueryFeature(*device, FeatureId::DemoMode);
  const u32 granted = QueryFeature(*device, FeatureId::ImageStabilization);
  const FeatureState* const user = device->shell->featureState.get();
  const bool isSplit = (demo & 2) != 0,
             showsBoth = user != nullptr && user->GetChoices().shakeSideBySide;
  const bool isWeighted = isSplit && showsBoth && (granted & 6) != 0;
  const f32 weight = Tune(*device, ROZ_TWEAK("ShakeWeight"), f32(isWeighted));

  constexpr i32 kStandardMode = 3;
  const i32 wantedMode = Tune(*device, ROZ_TWEAK("ShakeMode"), kStandardMode);
  // Modes outside 1 to 5 become 0. Only 3 and 4 fuse, and only with measured motion; otherwise the
  // centre picture is warped alone.
  const u32 mode = wantedMode >= 1 && wantedMode <= 5 ? u32(wantedMode) : 0;
  const bool fuses = (mode == 3 || mode == 4) && params.isMeasured != 0;

  u32 order[kPictures];
  ListPictures(params.centreIndex, order);
  WarpTransform transforms[kPictures];
  static_assert(sizeof(transforms) == sizeof(params.transforms));
  std::memcpy(transforms, params.transforms, sizeof(transforms));

  const f32 margin = ComputeStabilizationMargin(frame.rect);
  const FloatPoint crop = {params.leftBorder, params.topBorder};
  FloatPoint offset = {margin, margin};
  if (params.hasBorders != 0) offset = {margin + crop.x, margin + crop.y};
  const auto getColor = [&](u32 index) {
    return f32(frame.request.backgroundColor[index]) / 65535;
  };

  Result result = kResultOk;
  for (u32 plane = 0; plane < 2 && result == kResultOk; ++plane) {
    SurfaceBase* const to = GetFramePlane(frame.to, plane);
    SurfaceBase* from[kPictures];
    for (u32 i = 0; i < kPictures; ++i) from[i] = frame.pictures[i]->GetPlane(plane);
    FloatRect rect = frame.rect;
    // The second plane has half the width and height, so its rectangle is halved; margin and crop
    // are passed on unchanged.
    if (plane != 0) rect = {rect.left / 2, rect.top / 2, rect.right / 2, rect.bottom / 2};

    if (!fuses) {
      result = pass_->WarpQuad(device,
                               {.operation = kWarpOne + plane,
                                .to = to,
                                .from = from[order[0]],
                                .transform = &transforms[order[0]],
                                .rect = rect,
                                .borderMode = mode,
                                .offset = offset,
                                .borderColor = {getColor(1), getColor(3), getColor(2), getColor(0)},
                                .parameters = {weight, params.zoom}});
      continue;
    }
    // Operation and method both depend on whether weight is 0 and have to match.
    const WarpFusion fusion = {
        .operation = (weight == 0 ? kFuse : kFuseWeighted) + plane,
        .to = to,
        .frames = from,
        .transforms = transforms,
        .order = order,
        .rect = rect,
        .borderMode = mode,
        .overlay = weights_.GetPlane(),
        .offset = offset,
        .isCropped = params.hasBorders != 0,
        .crop = crop,
        .staysLeft = isSplit && ((granted & 2) == 0 || !showsBoth),
        .usesKernel = device->GetSettingValue(kSetting_EnableComputeShaders) == 1,
        .weight = weight,
        .weightFactor = params.zoom};
    result = weight == 0 ? pass_->Fuse(device, fusion) : pass_->FuseWeighted(device, fusion);
  }
  return result;
}

}  // namespace roz
