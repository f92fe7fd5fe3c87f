/*
 * Counts the brightness of each picture on the GPU and derives from it the strength that later
 * passes read from a small surface. Update alternates between two histograms: the GPU analysis
 * takes the one just counted, the CPU analysis the one from the picture before. The first picture
 * is only counted, which leaves the strength at the zero that Prepare wrote. The CPU lowers the
 * strength only after four analyses in a row have found gaps.
 */
#include "vp/enhance/adaptivity/histogram_strength.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kBins = 256;

}  // namespace

HistogramStrength::HistogramStrength()
    : histogramPass_(kCountPictureLuma), analysisPass_(kAnalyseContours) {}

void HistogramStrength::Release() {
  for (WorkSurface* const surface : {&histograms_[0], &histograms_[1], &strength_, &state_}) {
    surface->Release();
  }
  histogramPass_.Release();
  analysisPass_.Release();
  // The picture count and the gap history are left alone, so a new size does not start the four
  // analyses over.
  width_ = height_ = 0;
}

Result HistogramStrength::Prepare(VideoDevice* device, const SurfaceBase& luma) {
  if (luma.width == width_ && luma.height == height_) return kResultOk;
  Release();
  const struct {
    WorkSurface& surface;
    u32 words;
  } surfaces[] = {{histograms_[0], 1024}, {histograms_[1], 1024}, {strength_, 4}, {state_, 4}};
  // New surfaces start at zero, so an analysis of a histogram not yet counted finds no peaks and
  // keeps the wanted strength. One array serves all rows, as none is longer than 1024 words.
  constexpr u32 kZeros[1024] = {};
  Result result = kResultOk;
  for (const auto& row : surfaces) {
    if (result != kResultOk) break;
    result = row.surface.Ensure(device, row.words, 1, ResourceFormat::XRGB8888,
                                {.heapType = kHeapPreferLocal});
    if (result == kResultOk) {
      result = WriteBuffer(device, row.surface.Get(), kLockWriteOnly, kZeros, row.words * 4);
    }
  }
  // Elements are of four pixels.
  constexpr u32 kGroupsDown = 16;
  // A width of 1920 makes 480 elements and 15 groups across; the number of groups down is fixed,
  // whatever the height.
  const u32 words = DivideUp(luma.width, 4);
  if (result == kResultOk) {
    result = histogramPass_.SetGroups(device, DivideUp(words, 32), kGroupsDown, 32, 8);
  }
  if (result == kResultOk) {
    result = histogramPass_.SetConstants(device, ConstantWords().AddSize(16, words, luma.height));
  }
  if (result == kResultOk) result = analysisPass_.SetGroups(device, 1, 1, 256, 1, 1);
  if (result != kResultOk) {
    Release();
    return result;
  }
  width_ = luma.width;
  height_ = luma.height;
  return kResultOk;
}

Result HistogramStrength::Update(VideoDevice* device, SurfaceBase* luma, i32 strength) {
  Result result = Prepare(device, *luma);
  const bool usesGpu = Tune(*device, ROZ_TWEAK("ContoursOnGpu"), true);
  SurfaceBase* const histogram = histograms_[pictureCount_ % 2].GetPlane();
  // The surface still holds the counts of two pictures ago, and the CPU path clears them before
  // counting again.
  if (result == kResultOk && !usesGpu) {
    result = device->surfaceBlitter->FillPlaneRect(device, histogram, 0);
  }
  if (result == kResultOk) result = histogramPass_.Run(device, {luma, histogram});
  if (result == kResultOk && pictureCount_ != 0) {
    result = usesGpu ? AnalyzeOnGpu(device, strength) : AnalyzeOnCpu(device, strength);
  }
  // The count also advances after a failure, so the histograms keep taking turns. If it wraps to
  // zero the turns stay in step, and one analysis is left out.
  ++pictureCount_;
  if (result != kResultOk) ROZ_LOG(kLogHaNoise);
  return result;
}

Result HistogramStrength::AnalyzeOnGpu(VideoDevice* device, i32 strength) {
  const Result result = analysisPass_.SetConstants(device, {{16, strength}});
  if (result != kResultOk) return result;
  return analysisPass_.Run(
      device, {histograms_[pictureCount_ % 2].GetPlane(), strength_.GetPlane(), state_.GetPlane()});
}

// The picture before is looked at, so that nobody waits for the GPU.
Result HistogramStrength::AnalyzeOnCpu(VideoDevice* device, i32 strength) {
  // Adding one picks the other histogram: at count 5 this is index 0, which was filled at count 4.
  VideoResource* const histogram = histograms_[(pictureCount_ + 1) % 2].Get();
  Result result = histogram->Lock(device, kLockReadOnly);
  if (result != kResultOk) return result;
  const f32 factor =
      MeasureHistogramGaps(reinterpret_cast<const u32*>(GetFramePlane(histogram, 0)->cpuAddress));
  histogram->Unlock(device);

  // A ring of the last four findings, which starts with all false. A single picture without gaps
  // restores the full strength until four more have passed.
  hadGaps_[nextAnalysis_] = factor <= 1;
  nextAnalysis_ = (nextAnalysis_ + 1) % std::size(hadGaps_);
  const bool isCertain = std::ranges::find(hadGaps_, false) == std::end(hadGaps_);
  // With a strength of 50, a factor of 0.5 gives 25 when all four agree, and 50 otherwise. The
  // factor cannot be above 1 in the first case, because the current finding is among the four.
  const i32 value = isCertain ? TruncateTo<i32>(f32(strength) * factor) : strength;
  return WriteBuffer(device, strength_.Get(), kLockWriteOnly, &value, sizeof(value));
}

f32 MeasureHistogramGaps(const u32 histogram[kBins]) {
  constexpr u32 kFirst = 17, kLeastDistance = 8;
  constexpr f32 kSlope = 0.075f, kNone = 2;
  // Empty bins, and the one past the end, count as 1, so that the ratios below also work next to a
  // gap.
  const auto get = [&](u32 bin) { return f32(std::max(bin < kBins ? histogram[bin] : 0u, 1u)); };
  const f32 highest = f32(*std::max_element(histogram + kFirst, histogram + kBins));
  u32 peaks = 0, start = 0, previousStart = 0, width = 0;
  bool isInPeak = false;
  // The loop runs one step past the last bin to close a peak that is still open there.
  for (u32 bin = kFirst; bin <= kBins; ++bin) {
    const f32 current = get(bin), previous = get(bin - 1);
    if (!isInPeak) {
      // A peak starts where a bin exceeds 7.5% of the highest and is over 13 times the one before.
      // With a highest of 1000, a bin of 100 starts one after an empty bin, but not after a bin of
      // 10.
      if (bin == kBins || current <= kSlope * highest || kSlope * current <= previous) continue;
      ++peaks;
      previousStart = start;
      start = bin;
      isInPeak = true;
    } else if (bin == kBins ||
               (start - previousStart >= kLeastDistance && previous > current / kSlope)) {
      // A peak that starts fewer than 8 bins after the last start stays open to the end. Peaks at
      // 100 and 104 thus measure 1 and 152 bins, and that mean counts as no gaps.
      width += bin - start;
      isInPeak = false;
    }
  }
  const f32 mean = peaks > 1 ? f32(width) / f32(peaks) : 0;
  // Widths of 1 and 2 bins have a mean of 1.5 and give 0.5. A mean of 1 takes the strength to
  // zero, a mean of 2 leaves it whole.
  return mean >= 1 && mean <= 2 ? mean - 1 : kNone;
}

}  // namespace roz
