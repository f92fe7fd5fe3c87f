/*
 * Sharpens a luma plane in place through a chain of compute passes. Run reads the settings first,
 * because the level count and the comparison mode decide which buffers Prepare makes. RunLevels
 * then runs one pass for each level; all of them share output_, and each later one is also given
 * the buffers of the level before. Only Finish brings output_ into a luma plane: that of the
 * picture itself, or, for some comparisons, that of the side picture compared_, from which Compare
 * puts the halves together.
 */
#include "vp/legacy/enhance/multi_scale_detail_filter.h"

#include <algorithm>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "compute/surface_views.h"
#include "core/float_rect.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/passes/pass_tuning.h"
#include "vp/legacy/passes/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 19;  // for traces
constexpr u32 kThreads = 256;
constexpr i32 kMostLevel = 10;

// By the user's level; then for small pictures that are enlarged a lot.
constexpr f32 kStrengths[][3] = {{0, 0, 0},       {1, 1, 0},       {1.5f, 1, 0},    {2, 1, 0},
                                 {2.2f, 1.2f, 0}, {2.5f, 1.5f, 0}, {2.7f, 1.7f, 0}, {3, 2, 0},
                                 {3.3f, 2.3f, 0}, {3.6f, 2.6f, 0}, {4, 3, 0},       {2, 2, 2},
                                 {2, 3, 3},       {2, 4, 4},       {2, 5, 5},       {2, 6, 6},
                                 {2, 7, 7},       {2, 8, 8},       {4, 9, 9},       {6, 10, 10},
                                 {8, 12, 12}};
// Rows 0 to 10 serve the ordinary case and 10 to 20 the small one, which adds 10 to the level.
// They share row 10, hence 21 rows and not 22.
static_assert(std::size(kStrengths) == 2 * kMostLevel + 1);

// One row for each level, with strength, factor and limit in the order in which ReadSettings picks
// them.
constexpr const char* kTweaks[][3] = {
    {ROZ_TWEAK("ScaleStrength1"), ROZ_TWEAK("ScaleFactor1"), ROZ_TWEAK("ScaleLimit1")},
    {ROZ_TWEAK("ScaleStrength2"), ROZ_TWEAK("ScaleFactor2"), ROZ_TWEAK("ScaleLimit2")},
    {ROZ_TWEAK("ScaleStrength3"), ROZ_TWEAK("ScaleFactor3"), ROZ_TWEAK("ScaleLimit3")}};

// The parameters that all programs take, at a place of their own.
Result SetParameters(VideoDevice* device, ShaderPass* pass, u32 offset, const SurfaceBase& luma,
                     f32 a, f32 b, f32 c) {
  // Takes 28 bytes from the offset on. Width and pitch also go in as elements of four samples, the
  // width rounded up: 1918 gives (1918 + 3) / 4 = 480.
  return pass->SetConstants(device, {{offset, luma.width},
                                     {offset + 4, luma.height},
                                     {offset + 8, (luma.width + 3) / 4},
                                     {offset + 12, luma.pitch / 4},
                                     {offset + 16, a},
                                     {offset + 20, b},
                                     {offset + 24, c}});
}

// Room for a value of each sample. One that is larger stays.
Result EnsureRoom(VideoDevice* device, WorkSurface* buffer, u32 count, ResourceFormat format) {
  const VideoResource* const old = buffer->Get();
  // Comparing the width is enough, since these buffers are one row high. Keeping a larger one
  // avoids making it anew when the picture size goes down and up again.
  if (old != nullptr && old->width >= count) return kResultOk;
  return buffer->Ensure(device, count, 1, format);
}

// Returns the whole value, not just a bit, as one caller compares it with a certain level. Without
// a manager it is 0, the same as a feature that is off.
u32 QueryFeature(const VideoDevice& device, FeatureId feature) {
  const CapManager* const manager = device.GetCapManager();
  return manager != nullptr ? manager->QueryCurrentFeature(feature) : 0;
}

}  // namespace

MultiScaleDetailFilter::MultiScaleDetailFilter()
    : passes_{ShaderPass(kShaderOp124), ShaderPass(kShaderOp125), ShaderPass(kShaderOp126)},
      lastPass_(kShaderOp123) {}

void MultiScaleDetailFilter::ReleaseResources(VideoDevice*) {
  for (ShaderPass& pass : passes_) pass.Release();
  lastPass_.Release();
  for (Buffers& buffers : buffers_) {
    buffers.words.Release();
    buffers.bytesA.Release();
    buffers.bytesB.Release();
  }
  output_.Release();
  compared_.Release();
}

Result MultiScaleDetailFilter::Run(VideoDevice* device, VideoResource* picture, f32 scale,
                                   u32 range) {
  SurfaceBase* const luma = KnvFindSurfacePlane(picture, 0);
  if (device == nullptr || luma == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, kFilter);
  ReadSettings(*device, *picture, scale);
  Result result = Prepare(device, *picture, *luma);
  if (result == kResultOk) result = RunLevels(device, luma);
  // With no levels nothing has been written to output_ in this run, so the picture must stay as it
  // is.
  if (result == kResultOk && levelCount_ > 0) {
    // Any range other than 1 and 3 is treated as 16 to 235.
    const Range limits = range == 1 ? Range{0, 255} : range == 3 ? Range{48, 208} : Range{16, 235};
    result = comparison_ == 0 ? Finish(device, luma, limits) : Compare(device, picture, limits);
  }
  if (result != kResultOk) ROZ_LOG(kLogVideoProcess);
  return result;
}

void MultiScaleDetailFilter::ReadSettings(const VideoDevice& device, const VideoResource& picture,
                                          f32 scale) {
  constexpr u32 kHighestDetail = 8, kSmallWidth = 720;
  if (QueryFeature(device, FeatureId::DetailEnhancement) == kHighestDetail) levelCount_ = kLevels;
  // The tweak may lower the count, but never raise it beyond the entries of passes_ and levels_.
  levelCount_ = std::min(Tune(device, ROZ_TWEAK("ScaleCount"), levelCount_), kLevels);

  const FeatureState* const user = device.shell->featureState.get();
  const f32 strength = user != nullptr ? user->GetSuperResolutionDetailStrength() : 0;
  // Both conditions are needed: a width of 720 at a scale of exactly 2 still uses the ordinary
  // rows.
  const bool isSmall = picture.width <= kSmallWidth && scale > 2;
  // The fraction is dropped and the level clamped, so the row stays inside the table. A strength
  // of 4.7 picks row 4, {2.2, 1.2, 0}, or row 14, {2, 5, 5}, for a small picture.
  const i32 row = std::clamp(TruncateTo<i32>(strength), 0, kMostLevel) + (isSmall ? kMostLevel : 0);
  for (u32 i = 0; i < std::size(levels_); ++i) {
    // Row 0 turns everything to 0 unless a tweak says otherwise. The other rows share the factor
    // 0.25, and the limit goes from 12 to 64 above row 10.
    levels_[i] = {.strength = Tune(device, kTweaks[i][0], kStrengths[row][i]),
                  .factor = Tune(device, kTweaks[i][1], row == 0 ? 0 : 0.25f),
                  .limit = Tune(device, kTweaks[i][2],
                                row == 0            ? 0.0f
                                : row <= kMostLevel ? 12.0f
                                                    : 64.0f)};
  }
  // Comparisons are possible only while DemoMode reads 0; otherwise Run goes to Finish directly.
  comparison_ = QueryFeature(device, FeatureId::DemoMode) == 0
                    ? Tune(device, ROZ_TWEAK("ScaleComparison"), 0)
                    : 0;
}

Result MultiScaleDetailFilter::Prepare(VideoDevice* device, const VideoResource& picture,
                                       const SurfaceBase& luma) {
  // Rows are rounded up to whole elements of four samples: 1918 by 1080 needs 1920 * 1080 =
  // 2073600 values.
  const u32 count = luma.height * ((luma.width + 3) & ~3u);
  Result result = EnsureRoom(device, &output_, count, ResourceFormat::XRGB8888);
  // One level needs one set of buffers, two or three need two: the last level only takes the set
  // of the second. Once a step fails, the checks skip the rest and the first failure is returned.
  for (i32 i = 0; i < std::clamp(levelCount_, 1, kLevels - 1); ++i) {
    Buffers& buffers = buffers_[i];
    if (result == kResultOk) {
      result = EnsureRoom(device, &buffers.words, count, ResourceFormat::XRGB8888);
    }
    for (WorkSurface* const bytes : {&buffers.bytesA, &buffers.bytesB}) {
      if (result == kResultOk) result = EnsureRoom(device, bytes, count, ResourceFormat::X8);
    }
  }
  if (result != kResultOk || comparison_ == 0) return result;
  return compared_.Ensure(device, picture.width, picture.height, picture.format);
}

// Groups overlap, by more from level to level.
Result MultiScaleDetailFilter::RunLevels(VideoDevice* device, SurfaceBase* luma) {
  constexpr u32 kOffsets[kLevels] = {80, 128, 80};
  const u32 elements = (luma->width + 3) / 4;
  for (i32 i = 0; i < levelCount_; ++i) {
    const Level& level = levels_[i];
    // The ordinary rows have 0 here, so without a tweak they end after two levels, and output_
    // stays as the second left it.
    if (i == kLevels - 1 && !(level.strength > 0)) break;
    ShaderPass& pass = passes_[i];
    const u32 overlap = 2 * u32(i + 1), step = kThreads - overlap;
    // Each group advances by less than its 256 threads, so the overlap is taken off once before
    // rounding up. For a width of 1920 at the first level, 480 elements give (480 + 253 - 2) / 254
    // = 2 groups, which reach 2 * 254 + 2 = 510. Very narrow pictures would come out as 0, hence
    // the lower bound.
    const u32 across = std::max((elements + step - 1 - overlap) / step, 1u);
    // The first level gets one row of groups for two rows of samples, rounded up for an odd
    // height: 1079 gives 540.
    const u32 down = i == 0 ? (luma->height + 1) / 2 : luma->height;
    Result result = pass.SetGroups(device, across, down, kThreads, 1);
    if (result == kResultOk) {
      result = SetParameters(device, &pass, kOffsets[i], *luma, level.strength, level.factor,
                             level.limit);
    }
    if (result != kResultOk) return result;

    SurfaceBase* const output = output_.GetPlane();
    // Valid for 0 and 1 only, as buffers_ has one entry fewer than there are levels.
    const auto get = [&](i32 index) {
      const Buffers& buffers = buffers_[index];
      return std::array{buffers.words.GetPlane(), buffers.bytesA.GetPlane(),
                        buffers.bytesB.GetPlane()};
    };
    if (i == 0) {
      const auto [words, bytesA, bytesB] = get(0);
      result = pass.Run(device, {output, words, bytesA, bytesB, luma});
    } else if (i == 1) {
      const auto [words, bytesA, bytesB] = get(1);
      const auto [lastWords, lastBytesA, lastBytesB] = get(0);
      result = pass.Run(device,
                        {output, words, bytesA, bytesB, luma, lastWords, lastBytesA, lastBytesB});
    } else {
      // There is no next level to hand anything to, so this pass gets no buffers of its own.
      const auto [lastWords, lastBytesA, lastBytesB] = get(1);
      result = pass.Run(device, {output, luma, lastWords, lastBytesA, lastBytesB});
    }
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

Result MultiScaleDetailFilter::Finish(VideoDevice* device, SurfaceBase* luma, const Range& range) {
  // One thread for each element of four samples, in a single row: 1920 by 1080 makes 480 * 1080 =
  // 518400.
  const u32 elements = (luma->width + 3) / 4 * luma->height;
  Result result = lastPass_.SetThreads(device, elements, 1);
  if (result == kResultOk) {
    // The limits take the places where the levels put strength and factor; the third place is
    // filled with 0.
    result = SetParameters(device, &lastPass_, 32, *luma, range.low, range.high, 0);
  }
  return result == kResultOk ? lastPass_.Run(device, {luma, output_.GetPlane()}) : result;
}

// The picture as it was on the left, as it becomes on the right: its halves, or twice the left, the
// right or the middle half of what it shows.
Result MultiScaleDetailFilter::Compare(VideoDevice* device, VideoResource* picture,
                                       const Range& range) {
  enum Comparison : i32 { kHalves = 1, kLeftTwice, kRightTwice, kMiddleTwice };
  enum Plane : u32 { kLuma, kChroma };
  // For a width of 1920 the halves meet at 960 and the middle runs from 480 to 1440, so it
  // overlaps both halves.
  const f32 quarter = f32(picture->width / 4), half = f32(picture->width / 2);
  const f32 width = f32(picture->width), height = f32(picture->height);
  const FloatRect left = {0, 0, half, height}, right = {half, 0, width, height};
  const FloatRect middle = {quarter, 0, quarter + half, height};
  VideoResource* const other = compared_.Get();

  // Rectangles are given in picture coordinates and scaled by each plane, so the same ones serve
  // luma and chroma. A plane that is missing is passed over.
  const auto copy = [&](Plane plane, VideoResource* to, const FloatRect& toRect,
                        VideoResource* from, const FloatRect& fromRect) {
    SurfaceBase* const toPlane = KnvFindSurfacePlane(to, plane);
    SurfaceBase* const fromPlane = KnvFindSurfacePlane(from, plane);
    if (toPlane == nullptr || fromPlane == nullptr) return;
    const FloatRect toPart = toPlane->ScaleRectToSurface(toRect);
    const FloatRect fromPart = fromPlane->ScaleRectToSurface(fromRect);
    device->surfaceBlitter->ConvertSurfaceRect(device, toPlane, fromPlane, &toPart, &fromPart);
  };
  const auto finish = [&](VideoResource* to) {
    return Finish(device, KnvFindSurfacePlane(to, kLuma), range);
  };

  Result result = kResultOk;
  switch (comparison_) {
    case kHalves:
      // The sharpened luma goes to the side picture, so the left half of the real one keeps its
      // old samples.
      result = finish(other);
      copy(kLuma, picture, right, other, right);
      break;
    case kLeftTwice:
      result = finish(other);
      copy(kLuma, picture, right, other, left);
      // Chroma is not filtered, but it has to move along with the luma that is now shown on the
      // right.
      copy(kChroma, picture, right, picture, left);
      break;
    case kRightTwice:
      // The old right half must be saved first, since finishing into the picture overwrites it. It
      // then comes back on the left, beside its sharpened self.
      copy(kLuma, other, left, picture, right);
      result = finish(picture);
      copy(kLuma, picture, left, other, left);
      copy(kChroma, picture, left, picture, right);
      break;
    case kMiddleTwice:
      // The middle overlaps the left half it is copied to, so it takes the way over the side
      // picture. That also keeps its chroma for the right half, after the picture's own middle is
      // partly overwritten.
      for (const Plane plane : {kLuma, kChroma}) {
        copy(plane, other, left, picture, middle);
        copy(plane, picture, left, other, left);
      }
      copy(kChroma, picture, right, other, left);
      // Replaces the luma saved in the side picture, so it has to follow the copies above. The
      // levels ran before any of them, so output_ still comes from the picture as it was.
      result = finish(other);
      copy(kLuma, picture, right, other, middle);
      break;
    default:
      break;
  }
  return result;
}

}  // namespace roz
