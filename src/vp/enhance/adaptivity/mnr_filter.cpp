/*
 * Removes mosquito noise from the luma in two phases that share state. Analyze derives the
 * parameters and runs four passes that end in a map, result_, with a byte for each pixel; Render
 * then smooths the picture under that map, in one run or two. Both call Prepare, which drops all
 * surfaces when size or protection changes, so Render needs a preceding Analyze of a picture that
 * matches in both. The parameters and the mode also stay from Analyze for Render to use.
 */
#include "vp/enhance/adaptivity/mnr_filter.h"

#include <algorithm>
#include <cstring>

#include "capability/debugtext/debug_text.h"
#include "core/device/video_device.h"
#include "core/format_text.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/enhance/adaptivity/noise_constants.h"
#include "vp/enhance/common/plane_region.h"

namespace roz {
namespace {

constexpr u32 kFilter = 48;  // for traces

// Surfaces are allocated in words of four bytes, so a byte count is rounded up: 10 bytes need 3
// words.
constexpr u32 CountWords(u32 bytes) { return DivideUp(bytes, 4); }

}  // namespace

// The last two passes run the same program but are separate objects, since one Render can need
// them with different constants.
MnrFilter::MnrFilter()
    : findPass_(kFindMosquitoNoise),
      spreadPass_(kSpreadMosquitoMap),
      edgePass_(kFindMosquitoEdges),
      joinPass_(kJoinMosquitoMaps),
      smoothPass_(kSmoothMosquitoNoise),
      secondSmoothPass_(kSmoothMosquitoNoise) {}

void MnrFilter::Release() {
  for (WorkSurface* const surface : {&noise_, &halfNoise_, &spreadHalfNoise_, &edges_, &result_,
                                     &statistics_, &weights_, &smoothed_}) {
    surface->Release();
  }
  for (ShaderPass* const pass :
       {&findPass_, &spreadPass_, &edgePass_, &joinPass_, &smoothPass_, &secondSmoothPass_}) {
    pass->Release();
  }
  width_ = height_ = 0;
  // The weights vanish with their surface, so they must be written again even if the parameters
  // stay the same.
  hasWeights_ = false;
}

// The picture that is rendered may have another pitch than the one that was analysed.
Result MnrFilter::Prepare(VideoDevice* device, const VideoResource& picture) {
  // The smoothed picture stands for all the surfaces, as they are created and released together.
  const VideoResource* const last = smoothed_.Get();
  if (picture.width == width_ && picture.height == height_ && last != nullptr &&
      last->protectedContent == picture.protectedContent) {
    return kResultOk;
  }
  Release();
  const u32 width = picture.width, height = picture.height;
  // A width of 1366 gives a map pitch of 1376, a half width of 684 and a half pitch of 768. The
  // maps have pitches of their own, independent of the picture's.
  mapPitch_ = RoundUp(width, 16);
  halfWidth_ = RoundUp(RoundUp(width, 4) / 2, 4);
  halfPitch_ = RoundUp(RoundUp(width, 4) / 2, 128);
  const u32 halfHeight = RoundUp(height / 2, 2);

  constexpr u32 kShared = 5, kLocal = 6;  // heaps
  // Each surface is a buffer of one row, so the pitch and height are folded into its count of
  // words. The two in the shared heap are those the CPU writes, and it reads the statistics back
  // for the overlay.
  const struct {
    WorkSurface& surface;
    u32 words, heap;
  } surfaces[] = {{noise_, CountWords(mapPitch_ * height), kLocal},
                  {halfNoise_, CountWords(halfPitch_ * halfHeight), kLocal},
                  {spreadHalfNoise_, CountWords(halfPitch_ * halfHeight), kLocal},
                  {edges_, CountWords(mapPitch_ * height), kLocal},
                  {result_, CountWords(mapPitch_ * height), kLocal},
                  {smoothed_, CountWords(mapPitch_ * height), kLocal},
                  {statistics_, 10, kShared},
                  {weights_, 64, kShared}};
  Result result = kResultOk;
  for (const auto& row : surfaces) {
    if (result != kResultOk) break;
    // The maps and the smoothed picture are made to suit the picture, whose protection is compared
    // at the top; the statistics and weights are made without reference to it.
    result = row.heap == kShared
                 ? row.surface.Ensure(device, row.words, 1, ResourceFormat::XRGB8888,
                                      {.heapType = kShared})
                 : row.surface.EnsureFor(device, picture, row.words, 1, ResourceFormat::XRGB8888,
                                         {.heapType = kLocal});
  }
  // The edge and join passes both bind the statistics, so these need defined values before the
  // first analysis. The first of them is the strength that the overlay shows.
  constexpr f32 kFirstStatistics[10] = {0.5f, 0, 0, 0, 0, 0, 0.5f, 0.5f, 0.5f, 0.5f};
  if (result == kResultOk) {
    result = WriteBuffer<f32>(device, statistics_.Get(), kLockWriteOnly, kFirstStatistics);
  }

  // Some groups overlap by a few columns.
  const struct {
    ShaderPass& pass;
    u32 across, down, groupWidth, groupHeight;
  } passes[] = {
      {findPass_, DivideUp(DivideUp(width, 4), 62), DivideUp(height, 4), 64, 4},
      {edgePass_, DivideUp(DivideUp(width, 8), 64), DivideUp(DivideUp(height, 8), 4), 64, 4},
      {spreadPass_, DivideUp(halfWidth_ / 4, 16), DivideUp(DivideUp(height, 2), 16), 16, 16},
      {joinPass_, DivideUp(DivideUp(width, 4), 60), DivideUp(height, 4), 64, 4},
      {smoothPass_, DivideUp(DivideUp(width, 4), 62), DivideUp(height, 4), 64, 4},
      {secondSmoothPass_, DivideUp(DivideUp(width, 4), 62), DivideUp(height, 4), 64, 4}};
  // At 1920x1080 the finding and smoothing passes need 8 by 270 groups: 480 words across, of which
  // each group of 64 advances by 62. Joining advances by 60, which also makes 8. The edge pass
  // works at an eighth of the size and takes 4 by 34, spreading at half size 15 by 34.
  for (const auto& row : passes) {
    if (result != kResultOk) break;
    result = row.pass.SetGroups(device, row.across, row.down, row.groupWidth, row.groupHeight);
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogMosquitoNoise);
    Release();
    return result;
  }
  // Stored last, so that a failed attempt is never taken for a finished one.
  width_ = width;
  height_ = height;
  return kResultOk;
}

// --- Finding the noise

Result MnrFilter::Analyze(VideoDevice* device, VideoResource* picture, f32 strength,
                          bool isAdaptive) {
  constexpr f32 kAdaptiveStrength = 0.618034f;
  const FilterProfileScope scope(device, kFilter);
  Result result = Prepare(device, *picture);
  // An adaptive filter ignores the strength it was given and uses the constant. The parameters are
  // computed for each analysis, and Render takes them from the member.
  ComputeMnrParameters(picture->width, picture->height, isAdaptive ? kAdaptiveStrength : strength,
                       parameters_);
  mode_ = Tune(*device, ROZ_TWEAK("MosquitoMode"), 0);
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  // The constants include the pitch of this picture's luma, which can differ between pictures of
  // the same size, so they are set for each analysis.
  if (result == kResultOk) result = SetAnalysisConstants(device, *luma);

  SurfaceBase *const noise = noise_.GetPlane(), *const edges = edges_.GetPlane(),
                     *const statistics = statistics_.GetPlane();
  // The order follows the data: the search fills the full and half maps from the luma, the edge
  // pass works on the full one, spreading on the half one, and joining needs the results of all
  // three.
  if (result == kResultOk) result = findPass_.Run(device, {noise, halfNoise_.GetPlane(), luma});
  if (result == kResultOk) result = edgePass_.Run(device, {noise, edges, statistics});
  if (result == kResultOk) {
    result = spreadPass_.Run(device, {halfNoise_.GetPlane(), spreadHalfNoise_.GetPlane()});
  }
  if (result == kResultOk) {
    result = joinPass_.Run(
        device, {noise, spreadHalfNoise_.GetPlane(), result_.GetPlane(), edges, statistics});
  }
  if (result != kResultOk) ROZ_LOG(kLogMosquitoNoise);
  return result;
}

Result MnrFilter::SetAnalysisConstants(VideoDevice* device, const SurfaceBase& luma) {
  constexpr u32 kRegister = 16;
  const NoiseMaps maps = {width_, height_, mapPitch_, halfPitch_};
  // Widths and pitches for the edge pass are in words: 1920 bytes become 480. The pitch divides
  // evenly, being a multiple of 16.
  const u32 words = CountWords(width_);
  Result result = findPass_.SetConstants(
      device, DescribeNoiseSearch(parameters_, maps, luma.GetPitchInFormat(SurfaceFormat::R8)));
  if (result != kResultOk) return result;
  result = edgePass_.SetConstants(device, {{2 * kRegister, words},
                                           {3 * kRegister, height_},
                                           {4 * kRegister, words},
                                           {5 * kRegister, mapPitch_ / 4},
                                           {6 * kRegister, 7.0f},
                                           {7 * kRegister, 35.0f},
                                           {8 * kRegister, 8u},
                                           {9 * kRegister, 8u},
                                           {10 * kRegister, 1.0f},
                                           {11 * kRegister, 0.3f},
                                           {12 * kRegister, 8.0f},
                                           {13 * kRegister, 4.0f}});
  if (result == kResultOk) {
    result = spreadPass_.SetConstants(device, DescribeNoiseSpreading(parameters_, maps));
  }
  return result == kResultOk
             ? joinPass_.SetConstants(device, DescribeNoiseJoining(parameters_, maps))
             : result;
}

// --- Smoothing

Result MnrFilter::Render(VideoDevice* device, VideoResource* to, VideoResource* from,
                         const FloatRect& rect) {
  const FilterProfileScope scope(device, kFilter);
  // For a picture like the analysed one this returns at once and keeps the map.
  Result result = Prepare(device, *from);
  if (result != kResultOk) return result;
  SurfaceBase *const target = GetFramePlane(to, 0), *const source =
                                                        from->GetPlaneSet(kFrame)->GetPlane(0);
  const PlaneRegion region(*target, *source, rect, {rect.left, rect.top});
  // The borders are copied even if the region is empty, so the target gets them without any
  // smoothing.
  result = CopyBorderStrips(device, target, source, region);
  if (result == kResultOk) result = UpdateWeights(device);
  if (result == kResultOk && !region.IsEmpty()) {
    // The three planes share the region but not the pitch, so each has its own start: with a pitch
    // of 2048, top 8 and left 16 begin at byte 16400.
    const auto place = [&](SurfaceBase* plane, u32 pitch) {
      return Place{plane, pitch,
                   TruncateTo<u32>(region.inner.top) * pitch + TruncateTo<u32>(region.inner.left)};
    };
    const Place input = place(source, source->GetPitchInFormat(SurfaceFormat::R8)),
                output = place(target, target->GetPitchInFormat(SurfaceFormat::R8)),
                between = place(smoothed_.GetPlane(), mapPitch_);
    constexpr u32 kWindow = 32, kSecondWindow = 48;
    // The parameter is a percentage on top of one: 50 gives 1.5, and a second run then uses 0.75.
    const f32 gain = f32(parameters_.gain) / 100 + 1;
    if (parameters_.hasSecondRun <= 0) {
      result = Smooth(device, smoothPass_, output, input, region, gain, kWindow, mode_);
    } else {
      // The first of two runs writes to the picture in between and always has mode 0, so that the
      // tuned mode acts once, on the run that reaches the target. Both runs read the same noise
      // map.
      result = Smooth(device, smoothPass_, between, input, region, gain, kWindow, 0);
      if (result == kResultOk) {
        result = Smooth(device, secondSmoothPass_, output, between, region, gain / 2, kSecondWindow,
                        mode_);
      }
    }
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogMosquitoNoise);
    return result;
  }
  // Drawn last, because smoothing would overwrite or blur the text.
  DrawStrength(device, target);
  return kResultOk;
}

Result MnrFilter::UpdateWeights(VideoDevice* device) {
  // The weights depend on the parameters alone, so they are uploaded only when these change or the
  // surface is new.
  if (hasWeights_ && parameters_ == weightsFor_) return kResultOk;
  f32 weights[64];
  FillMnrConstants(weights, parameters_, f32(parameters_.range) / 100);
  const Result result = WriteBuffer<f32>(device, weights_.Get(), kLockWriteOnly, weights);
  weightsFor_ = parameters_;
  // After a failed write the flag stays false, so the next call tries again although weightsFor_
  // already matches.
  hasWeights_ = result == kResultOk;
  return result;
}

Result MnrFilter::Smooth(VideoDevice* device, ShaderPass& pass, const Place& to, const Place& from,
                         const PlaneRegion& region, f32 gain, u32 window, i32 mode) {
  // The caller has ruled out an empty region, which these unsigned differences rely on. Edges at
  // 16 and 1904 give a width of 1888, and the size is capped at that of the prepared picture.
  const u32 left = TruncateTo<u32>(region.inner.left), top = TruncateTo<u32>(region.inner.top);
  const u32 width = std::min(TruncateTo<u32>(region.inner.right) - left, width_);
  const u32 height = std::min(TruncateTo<u32>(region.inner.bottom) - top, height_);
  // The map covers the whole picture, so its start is computed from the same corner as the others
  // but with the map's own pitch.
  const Result result =
      pass.SetConstants(device, DescribeNoiseSmoothing({.width = width,
                                                        .height = height,
                                                        .fromPitch = from.pitch,
                                                        .toPitch = to.pitch,
                                                        .mapPitch = mapPitch_,
                                                        .gain = gain,
                                                        .fromStart = from.start,
                                                        .toStart = to.start,
                                                        .mapStart = top * mapPitch_ + left,
                                                        .left = left,
                                                        .top = top,
                                                        .window = window,
                                                        .mode = mode}));
  if (result != kResultOk) return result;
  return pass.Run(device, {from.plane, result_.GetPlane(), weights_.GetPlane(), to.plane});
}

void MnrFilter::DrawStrength(VideoDevice* device, SurfaceBase* to) {
  if (!Tune(*device, ROZ_TWEAK("MosquitoOverlay"), false)) return;
  VideoResource* const statistics = statistics_.Get();
  // The overlay is an extra: if the statistics cannot be locked the text is left out, and Render
  // still succeeds.
  if (statistics->Lock(device, 0) != kResultOk) return;
  f32 strength;
  // The value is copied out before the unlock, since the mapped address is not to be used
  // afterwards.
  std::memcpy(&strength, statistics_.GetPlane()->cpuAddress, sizeof(strength));
  statistics->Unlock(device);
  char text[64];
  FormatText(text, sizeof(text), "mnr strength = %.2f", f64(strength));
  DrawDebugTextYuv(device, to, text, 6, 44, 255, 0);
}

}  // namespace roz
