/*
 * Sharpens the luma plane of a picture on the GPU in two stages. Run picks the strengths, the
 * level count and the kind of comparison, makes the buffers for them and dispatches the levels in
 * order; a later level is given the buffers of the one before, and all of them share output_.
 * RenderResult then turns output_ into a plane: the picture itself, or for a comparison the
 * surface that a table of steps names. Chroma is changed by comparisons alone.
 */
#include "vp/enhance/multi_scale_detail_filter.h"

#include <algorithm>
#include <array>
#include <span>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/float_rect.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 19;  // for traces

// By the strength that the user chose. Small pictures that are enlarged a lot take the later rows:
// they need coarser details.
constexpr i32 kMostStrength = 10;
struct StrengthRow {
  f32 strengths[3], factor, limit;
};
// A third strength of 0, as in rows 0 to 10, makes Run skip the last level.
constexpr StrengthRow kStrengthRows[] = {{{0, 0, 0}, 0, 0},
                                         {{1, 1, 0}, 0.25f, 12},
                                         {{1.5f, 1, 0}, 0.25f, 12},
                                         {{2, 1, 0}, 0.25f, 12},
                                         {{2.2f, 1.2f, 0}, 0.25f, 12},
                                         {{2.5f, 1.5f, 0}, 0.25f, 12},
                                         {{2.7f, 1.7f, 0}, 0.25f, 12},
                                         {{3, 2, 0}, 0.25f, 12},
                                         {{3.3f, 2.3f, 0}, 0.25f, 12},
                                         {{3.6f, 2.6f, 0}, 0.25f, 12},
                                         {{4, 3, 0}, 0.25f, 12},
                                         {{2, 2, 2}, 0.25f, 64},
                                         {{2, 3, 3}, 0.25f, 64},
                                         {{2, 4, 4}, 0.25f, 64},
                                         {{2, 5, 5}, 0.25f, 64},
                                         {{2, 6, 6}, 0.25f, 64},
                                         {{2, 7, 7}, 0.25f, 64},
                                         {{2, 8, 8}, 0.25f, 64},
                                         {{4, 9, 9}, 0.25f, 64},
                                         {{6, 10, 10}, 0.25f, 64},
                                         {{8, 12, 12}, 0.25f, 64}};
// The largest index is 10 + 10 = 20, so 21 rows are needed.
static_assert(std::size(kStrengthRows) == 2 * kMostStrength + 1);

// Example: a strength of 3.7 is cut to 3. A 640 wide picture enlarged three times then takes row
// 13, {2, 4, 4}, and a 1920 wide one row 3, {2, 1, 0}. Without a feature state the strength is 0.
const StrengthRow& GetStrengthRow(const VideoDevice& device, const VideoResource& picture,
                                  f32 scale) {
  constexpr u32 kSmallWidth = 720;
  const FeatureState* const user = device.shell->featureState.get();
  const f32 chosen = user != nullptr ? user->GetSuperResolutionDetailStrength() : 0;
  const i32 strength = std::clamp(TruncateTo<i32>(chosen), 0, kMostStrength);
  const bool isEnlargedALot = picture.width <= kSmallWidth && scale > 2;
  return kStrengthRows[strength + (isEnlargedALot ? kMostStrength : 0)];
}

// Of four samples
u32 CountElements(const SurfaceBase& luma) { return DivideUp(luma.width, 4); }

// Writes seven words in a row from `offset`, which differs by shader; the pitch goes in words, not
// bytes.
Result SetConstants(VideoDevice* device, ShaderPass* pass, u32 offset, const SurfaceBase& luma,
                    f32 first, f32 second, f32 third) {
  return pass->SetConstants(device, {{offset, luma.width},
                                     {offset + 4, luma.height},
                                     {offset + 8, CountElements(luma)},
                                     {offset + 12, luma.pitch / 4},
                                     {offset + 16, first},
                                     {offset + 20, second},
                                     {offset + 24, third}});
}

// --- The result beside the picture, for demonstrations

enum Surface : u8 { kPicture, kCopy };

// Some columns of a plane, in quarters of its width.
struct Area {
  Surface surface;
  u8 plane, left, right;

  FloatRect GetRect(const SurfaceBase& surfacePlane) const {
    // Halving as an integer first puts the middle on a whole column. The right edge is the true
    // width: with 1921 columns, four quarters of 480 would lose the last one.
    const f32 quarter = f32(surfacePlane.width / 2) / 2;
    const f32 end = right == 4 ? f32(surfacePlane.width) : quarter * right;
    return {quarter * left, 0, end, f32(surfacePlane.height)};
  }
};

struct ComparisonStep {
  bool isRendered;  // to the whole surface; else an area is copied
  // A rendered step uses just the surface of `to`; its columns and `from` are ignored.
  Area to, from = {};
};

// The left half of the luma stays as it was and the right half shows the result; chroma needs no
// step, as it is the same for both.
constexpr ComparisonStep kHalves[] = {{true, {kCopy}},
                                      {false, {kPicture, 0, 2, 4}, {kCopy, 0, 2, 4}}};
// The left half appears twice, untreated on the left and treated on the right, so its chroma has
// to be repeated too.
constexpr ComparisonStep kLeftTwice[] = {{true, {kCopy}},
                                         {false, {kPicture, 0, 2, 4}, {kCopy, 0, 0, 2}},
                                         {false, {kPicture, 1, 2, 4}, {kPicture, 1, 0, 2}}};
// The untreated right half is saved in the copy first, because the next step renders over the
// picture.
constexpr ComparisonStep kRightTwice[] = {{false, {kCopy, 0, 0, 2}, {kPicture, 0, 2, 4}},
                                          {true, {kPicture}},
                                          {false, {kPicture, 0, 0, 2}, {kCopy, 0, 0, 2}},
                                          {false, {kPicture, 1, 0, 2}, {kPicture, 1, 2, 4}}};
// The copy serves twice: it carries the untreated middle to the left half, then receives the
// result. Rendering earlier would overwrite the saved luma before it is copied back.
constexpr ComparisonStep kCentreTwice[] = {
    {false, {kCopy, 0, 0, 2}, {kPicture, 0, 1, 3}}, {false, {kCopy, 1, 0, 2}, {kPicture, 1, 1, 3}},
    {false, {kPicture, 0, 0, 2}, {kCopy, 0, 0, 2}}, {false, {kPicture, 1, 0, 2}, {kCopy, 1, 0, 2}},
    {false, {kPicture, 1, 2, 4}, {kCopy, 1, 0, 2}}, {true, {kCopy}},
    {false, {kPicture, 0, 2, 4}, {kCopy, 0, 1, 3}}};
constexpr std::span<const ComparisonStep> kComparisons[] = {kHalves, kLeftTwice, kRightTwice,
                                                            kCentreTwice};

}  // namespace

MultiScaleDetailFilter::MultiScaleDetailFilter()
    : levelPasses_{ShaderPass(kFindFirstDetailLevel), ShaderPass(kFindNextDetailLevel),
                   ShaderPass(kFindLastDetailLevel)},
      lastPass_(kApplyDetailLevels) {}

void MultiScaleDetailFilter::ReleaseResources(VideoDevice*) {
  for (ShaderPass& pass : levelPasses_) pass.Release();
  lastPass_.Release();
  for (Buffers& buffers : buffers_) {
    buffers.words.Release();
    for (WorkSurface& bytes : buffers.bytes) bytes.Release();
  }
  output_.Release();
  comparedPicture_.Release();
  // CreateResources just raises the capacity, so without this a small picture would get buffers of
  // the former size.
  capacity_ = 0;
}

Result MultiScaleDetailFilter::Run(VideoDevice* device, VideoResource* picture, f32 scale,
                                   ColorRange range) {
  constexpr u32 kAllLevels = 8;
  const CapManager* const manager = device->GetCapManager();
  // Without a manager each query gives 0, which leaves levelCount_ as it is and doesn't rule out a
  // comparison.
  const auto query = [&](FeatureId feature) {
    return manager != nullptr ? manager->QueryCurrentFeature(feature) : 0;
  };
  if (query(FeatureId::DetailEnhancement) == kAllLevels) levelCount_ = kLevels;
  const FilterProfileScope scope(device, kFilter);
  const SurfacePlanes* const frame = picture->GetPlaneSet(kFrame);
  if (frame == nullptr || frame->GetPlane(0) == nullptr) return kResultFailed;
  SurfaceBase* const luma = frame->GetPlane(0);

  const StrengthRow& row = GetStrengthRow(*device, *picture, scale);
  levelCount_ = Tune(*device, ROZ_TWEAK("ScaledDetailLevels"), levelCount_);
  // Fills one member of the constants in all three levels; `get` supplies the value of the chosen
  // row, which is handed to Tune.
  const auto tune = [&](const char* const(&names)[kLevels], f32 Constants::*member, auto get) {
    for (u32 i = 0; i < kLevels; ++i) constants_[i].*member = Tune(*device, names[i], get(i));
  };
  tune({ROZ_TWEAK("ScaledDetailStrength1"), ROZ_TWEAK("ScaledDetailStrength2"),
        ROZ_TWEAK("ScaledDetailStrength3")},
       &Constants::strength, [&](u32 i) { return row.strengths[i]; });
  tune({ROZ_TWEAK("ScaledDetailFactor1"), ROZ_TWEAK("ScaledDetailFactor2"),
        ROZ_TWEAK("ScaledDetailFactor3")},
       &Constants::factor, [&](u32) { return row.factor; });
  tune({ROZ_TWEAK("ScaledDetailLimit1"), ROZ_TWEAK("ScaledDetailLimit2"),
        ROZ_TWEAK("ScaledDetailLimit3")},
       &Constants::limit, [&](u32) { return row.limit; });
  comparison_ =
      query(FeatureId::DemoMode) != 0 ? 0 : Tune(*device, ROZ_TWEAK("ScaledDetailComparison"), 0);

  // Comes after the tuning, because the level count and the comparison decide which buffers are
  // made.
  Result result = CreateResources(device, *picture);
  for (i32 level = 0; level < std::min<i32>(levelCount_, kLevels) && result == kResultOk; ++level) {
    const bool isLast = level == i32(kLevels) - 1;
    // The first two levels run even at strength 0, as the next one takes their buffers. Nothing
    // follows the last one, so it can be skipped.
    if (!isLast || constants_[level].strength > 0) result = RunLevel(device, luma, u32(level));
  }
  // With no levels output_ holds nothing of this picture, so the picture is left unchanged.
  if (result == kResultOk && levelCount_ > 0) {
    if (comparison_ == 0) {
      result = RenderResult(device, luma, range);
    } else {
      result = Compare(device, picture, range);
    }
  }
  if (result != kResultOk) ROZ_LOG(kLogVideoProcess);
  return result;
}

// Buffers stay while they are large enough.
Result MultiScaleDetailFilter::CreateResources(VideoDevice* device, const VideoResource& picture) {
  // Counted in samples, with rows widened to whole elements: 1918 by 1080 needs 1920 * 1080 =
  // 2073600. A smaller picture keeps the larger capacity.
  capacity_ = std::max(capacity_, picture.height * (RoundUp(picture.width, 4)));
  Result result = output_.EnsureFor(device, picture, capacity_, 1, ResourceFormat::XRGB8888);
  for (i32 level = 0; level < i32(std::size(buffers_)); ++level) {
    // The first set is made in any case, the second just from two levels on, since level 1 is the
    // first to use it.
    if (level > 0 && level >= levelCount_) break;
    Buffers& buffers = buffers_[level];
    if (result == kResultOk) {
      result = buffers.words.EnsureFor(device, picture, capacity_, 1, ResourceFormat::XRGB8888);
    }
    for (WorkSurface& bytes : buffers.bytes) {
      if (result == kResultOk)
        result = bytes.EnsureFor(device, picture, capacity_, 1, ResourceFormat::X8);
    }
  }
  if (result != kResultOk || comparison_ == 0) return result;
  return comparedPicture_.EnsureFor(device, picture);
}

Result MultiScaleDetailFilter::RunLevel(VideoDevice* device, SurfaceBase* luma, u32 level) {
  // The groups of a row overlap by so many elements.
  constexpr u32 kThreads = 256, kOverlaps[kLevels] = {2, 4, 6};
  constexpr u32 kOffsets[kLevels] = {80, 128, 80};  // of the constants
  // At least one element more than the overlap, or the unsigned subtraction below would wrap or
  // leave no group: a width of 8 is 2 elements, raised to 3 at level 0.
  const u32 overlap = kOverlaps[level], elements = std::max(CountElements(*luma), overlap + 1);
  // Each group after the first adds 256 less the overlap. A width of 1920 is 480 elements; at
  // level 0 that is 478 / 254, rounded up to 2 groups.
  const u32 groups = DivideUp(elements - overlap, kThreads - overlap);
  const u32 rows = level == 0 ? DivideUp(luma->height, 2) : luma->height;

  ShaderPass& pass = levelPasses_[level];
  const Constants& constants = constants_[level];
  Result result = pass.SetThreads(device, groups * kThreads, rows);
  if (result == kResultOk) {
    result = SetConstants(device, &pass, kOffsets[level], *luma, constants.strength,
                          constants.factor, constants.limit);
  }
  if (result != kResultOk) return result;

  SurfaceBase* const output = output_.GetPlane();
  const auto get = [&](u32 i) {
    const Buffers& buffers = buffers_[i];
    return std::array{buffers.words.GetPlane(), buffers.bytes[0].GetPlane(),
                      buffers.bytes[1].GetPlane()};
  };
  const auto first = get(0), second = get(1);
  // Level 0 is given luma and its own set; level 1 also takes the first set, and the last level
  // takes the second set and has none of its own.
  switch (level) {
    case 0:
      return pass.Run(device, {output, first[0], first[1], first[2], luma});
    case 1:
      return pass.Run(
          device, {output, second[0], second[1], second[2], luma, first[0], first[1], first[2]});
    default:
      return pass.Run(device, {output, luma, second[0], second[1], second[2]});
  }
}

Result MultiScaleDetailFilter::RenderResult(VideoDevice* device, SurfaceBase* to,
                                            ColorRange range) {
  constexpr u32 kOffset = 32;  // of the constants
  // Limits of 8-bit luma; a range other than full keeps to 16 and 235.
  const f32 black = range == ColorRange::Full ? 0 : 16;
  const f32 white = range == ColorRange::Full ? 255 : 235;
  // A single row of threads, one for each element: 1920 by 1080 makes 480 * 1080 = 518400.
  Result result = lastPass_.SetThreads(device, CountElements(*to) * to->height, 1);
  if (result == kResultOk) {
    result = SetConstants(device, &lastPass_, kOffset, *to, black, white, 0);
  }
  return result == kResultOk ? lastPass_.Run(device, {to, output_.GetPlane()}) : result;
}

Result MultiScaleDetailFilter::Compare(VideoDevice* device, VideoResource* picture,
                                       ColorRange range) {
  // A number outside the table draws nothing, and the picture stays unsharpened.
  if (comparison_ < 1 || comparison_ > i32(std::size(kComparisons))) return kResultOk;
  const auto getPlane = [&](const Area& area) {
    VideoResource* const surface = area.surface == kPicture ? picture : comparedPicture_.Get();
    return GetFramePlane(surface, area.plane);
  };
  Result result = kResultOk;
  for (const ComparisonStep& step : kComparisons[comparison_ - 1]) {
    SurfaceBase* const to = getPlane(step.to);
    if (step.isRendered) {
      result = RenderResult(device, to, range);
      continue;
    }
    SurfaceBase* const from = getPlane(step.from);
    // Worked out from each plane's own size, so the same quarters fit luma and chroma.
    const FloatRect toRect = step.to.GetRect(*to), fromRect = step.from.GetRect(*from);
    device->surfaceBlitter->ConvertSurfaceRect(device, to, from, &toRect, &fromRect);
  }
  return result;
}

}  // namespace roz
