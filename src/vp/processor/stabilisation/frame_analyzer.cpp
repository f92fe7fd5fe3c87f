/*
 * Measures a small picture on the GPU to find where its content begins and ends and how much it
 * differs from the two before it. Passes sum up rows and columns, further passes mark edges in
 * those sums, and the CPU reads the marks and the brightness statistics. Two sets of outputs take
 * turns, so by default the findings are those of the picture before, and a set that is still busy
 * leaves the old ones in place. The tracker runs after this on the same members: it smooths the
 * edges, keeps a score of how steadily bars appear, and overwrites the content and letterbox state
 * with what it holds.
 */
#include "vp/processor/stabilisation/frame_analyzer.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kAnalyzerFilter = 5, kTrackerFilter = 6;  // for traces

// Rounds up to a multiple of 16, the step in which the column passes are dispatched: 200 becomes
// 208 and 256 stays.
u32 AlignColumns(i32 width) { return (u32(width) + 15) & ~15u; }

u32 TuneUnsigned(const VideoDevice& device, const char* name, f32 value) {
  return TruncateTo<u32>(Tune(device, name, value));
}

// What the GPU says of a row or column: 0 black, else the lowest bit is the distance to an edge.
// Content without an edge has the first bit too, unless it begins with the picture.
i32 GetDistance(u8 flags, bool isOuter) {
  // A result of -1 means no usable edge. Of the other bits the lower one wins, so flags of 6 give
  // a distance of 1.
  if ((flags & 1) != 0) return isOuter ? 0 : -1;
  return (flags & 2) != 0 ? 1 : (flags & 4) != 0 ? 2 : -1;
}

}  // namespace

// --- One picture

FrameAnalyzerBase::FrameAnalyzerBase()
    : rowSums_(kSumRows, true),
      columnSums_(kSumColumns, true),
      rowEdges_(kFindFrameEdges, true),
      columnEdges_(kFindFrameEdges, true) {}

// The sizes go back to 0 so that the next picture creates everything again, and without a previous
// look that picture counts as a new scene.
void FrameAnalyzerBase::ReleaseResources(VideoDevice*) {
  for (ShaderPass* const pass : {&rowSums_, &columnSums_, &rowEdges_, &columnEdges_}) {
    pass->Release();
  }
  columnStatistics_.Release();
  for (Output& output : outputs_) {
    output.rowStatistics.Release();
    output.rowMap.Release();
    output.columnMap.Release();
  }
  width_ = height_ = 0;
  isValid_ = hasPrevious_ = false;
  sceneValue_ = kNewScene;
}

FloatRect FrameAnalyzerBase::GetContentRect() const {
  return {f32(content_[kLeft]), f32(content_[kTop]), f32(content_[kRight]), f32(content_[kBottom])};
}

FloatRect FrameAnalyzerBase::GetFrameRect() const {
  return isValid_ ? FloatRect{0, 0, f32(width_ - 1), f32(height_ - 1)} : FloatRect{};
}

// The sizes are stored last, once each surface exists. After a failure they are 0, and the next
// picture tries again from the start.
Result FrameAnalyzerBase::CreateResources(VideoDevice* device, const VideoResource& picture) {
  if (i32(picture.width) == width_ && i32(picture.height) == height_) return kResultOk;
  // This call is virtual: in the tracker it also drops the history, whose edges are in pixels of
  // the old size.
  ReleaseResources(device);
  const u32 columns = AlignColumns(i32(picture.width)), rows = picture.height;
  Result result = columnStatistics_.Ensure(device, columns * 2, 1, ResourceFormat::XRGB8888,
                                           {.heapType = kHeapPreferLocal});
  // These surfaces start cleared because the first read may meet a set that no pass has written
  // yet. Zeros count as black all the way to the middle, which yields no edge and so the whole
  // picture.
  const auto create = [&](WorkSurface* surface, u32 elements) {
    if (result == kResultOk) {
      result = surface->EnsureCleared(device, elements, 1, ResourceFormat::XRGB8888,
                                      {.heapType = kHeapPreferAgp, .accessKind = 2});
    }
  };
  for (Output& output : outputs_) {
    create(&output.rowStatistics, rows * 4);
    // The rows aren't aligned, so the division rounds up: 90 rows need 23 elements of four bytes.
    // The columns are a multiple of 16 already.
    create(&output.rowMap, DivideUp(rows, 4));  // a byte for each row
    create(&output.columnMap, columns / 4);
  }
  if (result != kResultOk) {
    ReleaseResources(device);
    return result;
  }
  width_ = i32(picture.width);
  height_ = i32(picture.height);
  return kResultOk;
}

// Runs for each picture, so a changed tuning value takes effect with the next one. The row passes
// get the true width and height, the column passes the aligned width.
Result FrameAnalyzerBase::SetUpPasses(VideoDevice* device) {
  const u32 width = u32(width_), height = u32(height_), columns = AlignColumns(width_);
  const auto setSize = [&](ShaderPass* pass, u32 seenWidth, u32 length) {
    return pass->SetConstants(device,
                              ConstantWords().AddSize(16, seenWidth, height).Add(48, length));
  };
  const auto setEdges = [&](ShaderPass* pass, u32 length) {
    const Result result = pass->SetGroups(device, length / 16, 1, 4, 1, 1);
    if (result != kResultOk) return result;
    return pass->SetConstants(device,
                              {{32, length},
                               {48, TuneUnsigned(*device, ROZ_TWEAK("FrameEdgeThreshold1"), 35)},
                               {64, TuneUnsigned(*device, ROZ_TWEAK("FrameEdgeThreshold2"), 70)},
                               {80, TuneUnsigned(*device, ROZ_TWEAK("FrameEdgeThreshold3"), 16)},
                               {96, TuneUnsigned(*device, ROZ_TWEAK("FrameEdgeThreshold4"), 70)}});
  };
  Result result = rowSums_.SetGroups(device, 1, height / 8, 8, 8);
  if (result == kResultOk) result = setSize(&rowSums_, width, width);
  if (result == kResultOk) result = columnSums_.SetGroups(device, columns / 16, 1, 32, 1, 1);
  if (result == kResultOk) result = setSize(&columnSums_, columns, height);
  if (result == kResultOk) result = setEdges(&rowEdges_, height);
  if (result == kResultOk) result = setEdges(&columnEdges_, columns);
  return result;
}

// The sums must run before the edge passes, which take them as input. One surface is enough for
// the column sums because the CPU doesn't read them; what it does read exists once for each turn.
Result FrameAnalyzerBase::RunPasses(VideoDevice* device, SurfaceBase* luma) {
  const Output& output = outputs_[turn_];
  SurfaceBase* const rows = output.rowStatistics.GetPlane();
  SurfaceBase* const columns = columnStatistics_.GetPlane();
  Result result = SetUpPasses(device);
  if (result == kResultOk) result = rowSums_.Run(device, {rows, luma});
  if (result == kResultOk) result = columnSums_.Run(device, {columns, luma});
  if (result == kResultOk) result = rowEdges_.Run(device, {output.rowMap.GetPlane(), rows});
  if (result == kResultOk)
    result = columnEdges_.Run(device, {output.columnMap.GetPlane(), columns});
  return result;
}

Result FrameAnalyzerBase::Analyze(VideoDevice* device, VideoResource* picture) {
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  if (device == nullptr || luma == nullptr || !picture->IsNv12Family()) return kResultFailed;
  const FilterProfileScope scope(device, kAnalyzerFilter);
  Result result = CreateResources(device, *picture);
  if (result == kResultOk) result = RunPasses(device, luma);
  if (result != kResultOk) return result;

  const bool readsLast = Tune(*device, ROZ_TWEAK("FrameAnalysisReadsLast"), true);
  // The turn changes after the passes were issued, so the set read now was filled by the picture
  // before, and the next picture will overwrite it. If picture 5 writes set 0, the CPU reads set 1
  // from picture 4, and picture 6 writes set 1.
  if (readsLast) turn_ = 1 - turn_;
  const u32 flags = readsLast ? u32(kLockNoWait) : 0;
  const Output& output = outputs_[turn_];
  result = ReadEdges(device, output.rowMap, flags, kTop, &areRowsClear_);
  if (result == kResultOk) {
    result = ReadEdges(device, output.columnMap, flags, kLeft, &areColumnsClear_);
  }
  hasClearEdges_ = areRowsClear_ || areColumnsClear_;
  isLetterboxed_ = hasClearEdges_ && HasEqualBars(*device);
  isValid_ = true;
  if (result == kResultOk) result = ReadStatistics(device, flags);
  return result == kResultBusy ? Result(kResultOk) : result;  // then the last findings hold
}

// The first edge is the left or the top one, its opposite comes next.
Result FrameAnalyzerBase::ReadEdges(VideoDevice* device, const WorkSurface& map, u32 flags,
                                    Edge first, bool* areClear) {
  // Leaving here keeps the edges and the clear flag of the last successful read.
  const Result result = map.Get()->Lock(device, flags);
  if (result != kResultOk) return result;
  const u8* const bytes = map.GetPlane()->cpuAddress;
  // Both searches stop at the middle, so they can't cross, and a picture that is black throughout
  // finds no edge.
  const i32 length = first == kTop ? height_ : width_, end = length - 1, middle = length / 2;

  i32 begin = 0;
  while (begin < middle && bytes[begin] == 0) ++begin;
  const i32 firstDistance = begin < middle ? GetDistance(bytes[begin], begin == 0) : -1;
  i32 last = end;
  while (last > middle && bytes[last] == 0) --last;
  const i32 lastDistance = last > middle ? GetDistance(bytes[last], last == end) : -1;

  // The distance leads inwards from the first byte that isn't 0. With 128 rows, a first such byte
  // 12 that says 1 gives a top of 13, and a last such byte 115 that says 2 gives a bottom of 113.
  // A side without an edge falls back to the border of the picture. The opposite edge is found at
  // first + 1, so the order of the enumeration matters.
  content_[first] = firstDistance >= 0 ? begin + firstDistance : 0;
  content_[first + 1] = lastDistance >= 0 ? last - lastDistance : end;
  *areClear = firstDistance >= 0 || lastDistance >= 0;
  return map.Get()->Unlock(device);
}

// The last columns may be missing without a bar.
bool FrameAnalyzerBase::HasEqualBars(const VideoDevice& device) const {
  // The names are bound by position and must follow the order of the Edge values.
  const auto& [left, right, top, bottom] = content_;
  const bool isWhole = left == 0 && top == 0 && right >= width_ - 3 && bottom == height_ - 1;
  const f32 percent = Tune(device, ROZ_TWEAK("FrameBarTolerance"), 6.0f);
  const auto areEqual = [=](i32 length, i32 first, i32 last) {
    // The difference is the far bar minus the near one, and both directions must pass. With 100
    // rows, top 12 and bottom 86, it is 100 - 86 - 12 - 1 = 1, below the limit of 6 percent, which
    // is 6. A direction without bars gives 0. The limit is truncated, so a length of 16 has a
    // limit of 0 and can't pass.
    return std::abs(length - last - first - 1) <
           std::abs(TruncateTo<i32>(f32(length) * percent / 100));
  };
  return !isWhole && areEqual(width_, left, right) && areEqual(height_, top, bottom);
}

Result FrameAnalyzerBase::ReadStatistics(VideoDevice* device, u32 flags) {
  const WorkSurface& statistics = outputs_[turn_].rowStatistics;
  const Result result = statistics.Get()->Lock(device, flags);
  if (result != kResultOk) return result;
  const auto* const words = reinterpret_cast<const u32*>(statistics.GetPlane()->cpuAddress);
  f64 squares = 0, sum = 0;
  for (i32 row = 0; row < height_; ++row) {
    // The surface holds runs of one word for each row; the third run has the sums of squares, the
    // fourth the plain sums.
    squares += words[2 * height_ + row];
    sum += words[3 * height_ + row];
  }
  const u32 pixels = u32(width_) * u32(height_);
  const f64 mean = sum / height_ / width_;
  // The mean of the squares less the square of the mean. The half added to it turns the later
  // truncation into rounding, so 100.7 becomes 101, and keeps a flat picture from falling just
  // below 0 before the conversion to unsigned.
  const f64 variance = (f64(pixels / 2) + squares) / pixels - mean * mean;
  // Must be set before UpdateScene, which takes the mean from this member.
  luma_ = TruncateTo<u32>(mean);
  UpdateScene(*device, TruncateTo<u32>(variance));
  return statistics.Get()->Unlock(device);
}

// A cut looks unlike both pictures before it.
void FrameAnalyzerBase::UpdateScene(const VideoDevice& device, u32 variance) {
  const Look look = {i32(luma_), i32(std::sqrt(f32(variance)))};
  // The first picture has nothing to be compared with. It fills both places, so the second one
  // already has two looks to be measured against.
  if (!hasPrevious_) {
    hasPrevious_ = true;
    sceneValue_ = kNewScene;
    previous_[0] = previous_[1] = look;
    return;
  }
  const auto getWeight = [&](const char* name, f32 value) {
    return TruncateTo<i32>(Tune(device, name, value));
  };
  const i32 deviationWeight = getWeight(ROZ_TWEAK("FrameDeviationWeight"), 15);
  const i32 meanWeight = getWeight(ROZ_TWEAK("FrameMeanWeight"), 7);
  const bool takesGreater = Tune(device, ROZ_TWEAK("FrameTakesGreaterChange"), 1.0f) > 0;
  // The first step of a change is free, so noise of one level adds nothing. With the default
  // weights, a mean going from 100 to 120 and a deviation from 30 to 34 give 19 * 7 = 133 and 3 *
  // 15 = 45; the greater one, 133, counts. The clamp removes the negative value of an unchanged
  // picture.
  const auto getChange = [&](const Look& before) {
    const i32 a = (std::abs(look.deviation - before.deviation) - 1) * deviationWeight;
    const i32 b = (std::abs(look.mean - before.mean) - 1) * meanWeight;
    return u32(std::clamp(takesGreater ? std::max(a, b) : a + b, 0, i32(kNewScene)));
  };
  // The smaller change counts, so when a single flash is over, the picture matches the one before
  // the flash and isn't taken for a cut.
  sceneValue_ = std::min(getChange(previous_[0]), getChange(previous_[1]));
  const bool isDark = luma_ < TuneUnsigned(device, ROZ_TWEAK("FrameDarkMean"), 32) &&
                      variance < TuneUnsigned(device, ROZ_TWEAK("FrameDarkVariance"), 70);
  // A dark picture with little contrast says too little for a comparison and is reported as a new
  // scene whatever came before.
  if (isDark) sceneValue_ = kNewScene;
  previous_[1] = previous_[0];
  previous_[0] = look;
}

// --- Over time

void FrameAnalyzer::ReleaseResources(VideoDevice* device) {
  FrameAnalyzerBase::ReleaseResources(device);
  history_ = {};
}

// The order matters: the base writes the raw edges of a picture, and Track then replaces them. A
// busy GPU counts as success there, so tracking goes on for such pictures too.
Result FrameAnalyzer::Analyze(VideoDevice* device, VideoResource* picture) {
  const Result result = FrameAnalyzerBase::Analyze(device, picture);
  if (result != kResultOk) return result;
  const FilterProfileScope scope(device, kTrackerFilter);
  Track(*device);
  return kResultOk;
}

void FrameAnalyzer::Track(const VideoDevice& device) {
  const auto getWidth = [&] { return f32(content_[kRight] - content_[kLeft] + 1); };
  const auto getHeight = [&] { return f32(content_[kBottom] - content_[kTop] + 1); };
  bool hasBars = isLetterboxed_ && hasClearEdges_;
  // In a dark picture bars can hardly be told from content, so it changes neither the score nor
  // the held edges unless a threshold has moved.
  const bool isBright = i32(luma_) > Tune(device, ROZ_TWEAK("BarsDarkLuma"), 60);
  if (isBright && hasBars) {
    constexpr f32 kSmallest = 0.7f;
    // Changes content_ in place, so the sizes below are those of the smoothed rectangle. Less than
    // 70 percent of the width or height left doesn't count as bars.
    SmoothEdges(device);
    hasBars = getWidth() / f32(width_) >= kSmallest && getHeight() / f32(height_) >= kSmallest;
  }
  if (isBright) {
    constexpr f32 kShapes[] = {4 / 3.0f, 16 / 9.0f, 1.85f, 7 / 3.0f};
    // Height over width times a usual width over height is 1 for a perfect match, and about 7
    // percent either way is allowed. Content of 170 x 96 gives 0.565, and times 16 / 9 that is
    // 1.004.
    const f32 shape = getHeight() / getWidth();
    hasBars = hasBars && std::ranges::any_of(kShapes, [=](f32 usual) {
                return shape * usual >= 0.93f && shape * usual <= 1 / 0.93f;
              });
    // Moves the score by a fiftieth of the way to 1 or 0. From 0 it takes 80 bright pictures with
    // bars in a row to reach the lock at 0.8, and from 0.8 it takes 24 without them to fall below
    // 0.5.
    history_.score +=
        (f32(hasBars) - history_.score) * Tune(device, ROZ_TWEAK("BarsScoreRate"), 0.02f);
  }

  const Edges whole = {0, width_ - 1, 0, height_ - 1};
  // Locking needs a higher score than staying locked. Between the two limits the state stays as it
  // is, which keeps it from flickering.
  if (!history_.isLocked) {
    history_.isLocked = history_.score >= Tune(device, ROZ_TWEAK("BarsLock"), 0.8f);
    history_.held = history_.isLocked ? content_ : whole;
  } else if (history_.score < Tune(device, ROZ_TWEAK("BarsUnlock"), 0.5f)) {
    history_.isLocked = false;
    history_.sampleCount = 0;
    history_.held = whole;
  } else if (isBright && hasBars) {
    // While locked, the edges follow only bright pictures that show bars; others leave the held
    // rectangle alone.
    history_.held = content_;
  }
  // The getters of the base read these members, so from here on they report the tracked state and
  // not that of the single picture.
  isLetterboxed_ = history_.isLocked;
  content_ = history_.held;
}

// The innermost of the last averages, drawn towards the newest one, with bars of equal size.
void FrameAnalyzer::SmoothEdges(const VideoDevice& device) {
  const auto getLength = [&](const char* name, u32 most) {
    // At least 1, because the values serve as divisors of a remainder, and at most the size of the
    // array they index.
    return std::clamp(u32(Tune(device, name, i32(most))), 1u, most);
  };
  const u32 samples = getLength(ROZ_TWEAK("BarsWindow"), std::size(history_.samples[0]));
  const u32 averages = getLength(ROZ_TWEAK("BarsHistory"), std::size(history_.averages[0]));
  const f32 rate = Tune(device, ROZ_TWEAK("BarsEaseRate"), 0.01f);
  const u32 sampleCount = history_.sampleCount++;
  const u32 place = history_.averageCount++ % averages;

  for (u32 edge = 0; edge < kEdges; ++edge) {
    i32(&ring)[10] = history_.samples[edge];
    ring[sampleCount % samples] = content_[edge];
    // Until the ring is full, only the places written so far are averaged, so the zeros it starts
    // with don't pull the edge outwards.
    const u32 count = std::min(sampleCount + 1, samples);
    f32 average = 0;
    for (u32 i = 0; i < count; ++i) average += f32(ring[i]);
    average /= f32(count);

    f32(&past)[30] = history_.averages[edge];
    past[place] = average;
    const bool isFirst = edge == kLeft || edge == kTop;
    const f32 rounding = isFirst ? 0.5f : 0;
    f32* const end = past + std::min(sampleCount + 1, averages);
    // Innermost is the greatest average for the left and top edges and the least for the right and
    // bottom ones.
    const f32 extreme = isFirst ? *std::max_element(past, end) : *std::min_element(past, end);
    // The half rounds left and top to the nearest pixel, while right and bottom are cut down. If a
    // left edge averaged 14 before and 10 now, inner is 14, and the next line gives (10.5 - 14) *
    // 0.01 + 14 = 13.965, stored as 13.
    const i32 inner = i32(extreme + rounding);
    content_[edge] = i32((average + rounding - f32(inner)) * rate + f32(inner));
  }
  // Both sides get the thicker bar. With 128 rows, top 12 and bottom 113, the bars are 12 and 14,
  // so the top moves to 14 and the bottom stays. It needs both edges of a direction and so runs
  // after the loop.
  const auto balance = [&](Edge first, Edge last, i32 length) {
    const i32 bar = std::max(content_[first], length - 1 - content_[last]);
    content_[first] = bar;
    content_[last] = length - 1 - bar;
  };
  balance(kLeft, kRight, width_);
  balance(kTop, kBottom, height_);
}

}  // namespace roz
