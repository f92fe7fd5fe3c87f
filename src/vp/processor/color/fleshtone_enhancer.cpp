/*
 * Runs up to four GPU passes for each picture: they gather colours, count them into histograms,
 * update a skin tone model and write the chroma table from model and histograms. The model's peaks
 * and luma factor stay in GPU surfaces from one picture to the next; when a tweak moves the update
 * to the CPU, they are read back, updated and written again. Process drives the steps in this
 * order and makes no table after a failure. A change of picture size drops the surfaces and all
 * that was learned.
 */
#include "vp/processor/color/fleshtone_enhancer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kMeasures = 768;

// Two histograms, as the GPU writes them. The first one's first bins are a float in truth.
struct Histograms {
  u16 bins[2][kSkinToneBins];
};

// The copy happens between Lock and Unlock, and bytes must not exceed the size of the buffer. A
// failed Unlock is reported although data is already filled.
Result ReadBack(VideoDevice* device, const WorkSurface& buffer, void* data, u32 bytes) {
  const Result result = buffer.Get()->Lock(device, kLockReadOnly);
  if (result != kResultOk) return result;
  std::memcpy(data, buffer.GetPlane()->cpuAddress, bytes);
  return buffer.Get()->Unlock(device);
}

// Bins are 16 bits wide, so they count in units of this.
u32 GetScale(const ColorArea& area) {
  // Expects one count for four pixels: 1920 by 1080 gives 518,400, which divided by 65,535 rounds
  // up to 8. Even if all fell into one bin, it would hold 64,800, which fits.
  return TruncateTo<u32>(std::ceil(f32(area.columns * area.rows / 4) / 65535.0f));
}

}  // namespace

FleshtoneEnhancer::FleshtoneEnhancer()
    : measurePass_(kGatherColors, true),
      histogramPass_(kCountColors, true),
      modelPass_(kModelColors, true),
      tablePass_(kMakeColorTable, true) {}

void FleshtoneEnhancer::Release() {
  for (ShaderPass* const pass : {&measurePass_, &histogramPass_, &modelPass_, &tablePass_}) {
    pass->Release();
  }
  for (WorkSurface* const surface :
       {&measures_, &histograms_[0], &histograms_[1], &curves_[0], &curves_[1], &curves_[2],
        &peaks_[0], &peaks_[1], &lumaFactor_}) {
    surface->Release();
  }
  // A size of 0 makes the next Prepare create everything again. next_ may keep its value, since
  // both histograms are cleared then.
  width_ = height_ = 0;
  model_ = {};
}

Result FleshtoneEnhancer::Process(VideoDevice* device, SurfaceBase* table, SurfaceBase* chroma,
                                  SurfaceBase* luma, const ColorArea& area, f32 strength) {
  const bool usesGpu = Tune(*device, ROZ_TWEAK("FleshToneModelOnGpu"), true);
  const u32 scale = GetScale(area);
  Result result = Prepare(device, area);
  if (result == kResultOk) {
    // The CPU reads what came a picture ago, so that it waits for nothing.
    const WorkSurface &used = histograms_[next_],
                      &measured = usesGpu ? used : histograms_[1 - next_];
    // On the CPU route with next_ at 0, this writes histograms_[1] while the update reads
    // histograms_[0]; the flip below lets the next picture read what is written now. On the GPU
    // route both names mean the same buffer, so the model sees this picture at once.
    result = Measure(device, chroma, luma, area, measured.GetPlane(), scale);
    if (result == kResultOk) {
      result = usesGpu ? UpdateModelOnGpu(device, used.GetPlane(), scale)
                       : UpdateModelOnCpu(device, used, scale);
    }
    if (result == kResultOk) result = MakeTable(device, table, used.GetPlane(), scale, strength);
  }
  if (result == kResultOk) {
    next_ = 1 - next_;
  } else {
    ROZ_LOG(kLogColorEnhance);
  }
  return result;
}

// A new size is a new video.
Result FleshtoneEnhancer::Prepare(VideoDevice* device, const ColorArea& area) {
  if (width_ == area.width && height_ == area.height) return kResultOk;
  Release();
  const Result result = CreateSurfaces(device);
  if (result != kResultOk) {
    Release();
    return result;
  }
  // Set only once all surfaces exist. The rectangle is not compared, so moving it within a picture
  // of the same size keeps the model.
  width_ = area.width;
  height_ = area.height;
  return kResultOk;
}

Result FleshtoneEnhancer::CreateSurfaces(VideoDevice* device) {
  constexpr ResourceFormat kWords = ResourceFormat::XRGB8888, kHalfWords = ResourceFormat::XX88;
  const struct {
    WorkSurface& surface;
    u32 width;
    ResourceFormat format;
  } rows[] = {{histograms_[0], 2 * kSkinToneBins, kHalfWords},
              {histograms_[1], 2 * kSkinToneBins, kHalfWords},
              {curves_[0], kSkinToneBins, kWords},
              {curves_[1], kSkinToneBins, kWords},
              {curves_[2], kSkinToneBins, kWords},
              {peaks_[0], 4, kWords},
              {peaks_[1], 4, kWords},
              {lumaFactor_, 1, kWords}};
  // Just fits the longest rows: 2 * kSkinToneBins half words and kSkinToneBins words both take 4 *
  // kSkinToneBins bytes. A longer row needs more zeros here.
  constexpr u8 kZeros[4 * kSkinToneBins] = {};
  Result result = measures_.Ensure(device, kMeasures, 1, kWords);
  for (const auto& row : rows) {
    if (result != kResultOk) return result;
    result = row.surface.Ensure(device, row.width, 1, row.format, {.heapType = kHeapPreferLocal});
    const u32 bytes = row.width * (row.format == kWords ? 4 : 2);
    if (result == kResultOk) {
      result = WriteBuffer(device, row.surface.Get(), kLockWriteOnly, kZeros, bytes);
    }
  }
  if (result != kResultOk) return result;
  const f32 one = 1;
  // Replaces the zero that the loop wrote, as the factor starts at 1.
  return WriteBuffer(device, lumaFactor_.Get(), kLockWriteOnly, &one, sizeof(one));
}

// --- Its steps

Result FleshtoneEnhancer::Measure(VideoDevice* device, SurfaceBase* chroma, SurfaceBase* luma,
                                  const ColorArea& area, SurfaceBase* histograms, u32 scale) {
  // The threads cover the whole picture, 480 by 540 for 1920 by 1080, while the constants give the
  // program the first and last block of the area.
  Result result = measurePass_.SetThreads(device, area.CountBlocksAcross(), area.CountBlocksDown());
  if (result == kResultOk) {
    ConstantWords constants;
    result = measurePass_.SetConstants(device, area.AddTo(constants, 16, 80));
  }
  if (result == kResultOk) result = measurePass_.Run(device, {luma, chroma, measures_.GetPlane()});

  if (result == kResultOk) result = histogramPass_.SetThreads(device, kMeasures, 1);
  if (result == kResultOk) result = histogramPass_.SetConstants(device, {{32, scale}});
  return result == kResultOk ? histogramPass_.Run(device, {measures_.GetPlane(), histograms})
                             : result;
}

Result FleshtoneEnhancer::UpdateModelOnGpu(VideoDevice* device, SurfaceBase* histograms,
                                           u32 scale) {
  Result result = modelPass_.SetThreads(device, 8, 32);
  if (result == kResultOk) result = modelPass_.SetConstants(device, {{64, scale}});
  if (result != kResultOk) return result;
  return modelPass_.Run(
      device, {histograms, curves_[0].GetPlane(), curves_[1].GetPlane(), curves_[2].GetPlane(),
               peaks_[0].GetPlane(), peaks_[1].GetPlane(), lumaFactor_.GetPlane()});
}

// The GPU's parameters are the starting point. Without them the CPU goes on from its own, and the
// table keeps those that are there.
Result FleshtoneEnhancer::UpdateModelOnCpu(VideoDevice* device, const WorkSurface& histograms,
                                           u32 scale) {
  Histograms counts;
  Result result = ReadBack(device, histograms, &counts, sizeof(counts));
  if (result != kResultOk) return result;
  f32 luma;
  // The float lies in the first two bins, so it must be taken out before the fill below clears
  // them.
  std::memcpy(&luma, counts.bins[0], sizeof(luma));
  // Only these bins can be skin.
  std::fill_n(counts.bins[0], 89, 0);
  // What remains is bins 89 to 165 of the first histogram and 0 to 88 of the second.
  std::fill(counts.bins[0] + 166, std::end(counts.bins[0]), 0);
  std::fill(counts.bins[1] + 89, std::end(counts.bins[1]), 0);

  const struct {
    const WorkSurface& surface;
    void* value;
    u32 bytes;
  } parameters[] = {{peaks_[0], &model_.peaks[0], sizeof(SkinTonePeak)},
                    {peaks_[1], &model_.peaks[1], sizeof(SkinTonePeak)},
                    {lumaFactor_, &model_.lumaFactor, sizeof(f32)}};
  for (const auto& [surface, value, bytes] : parameters) {
    if (result == kResultOk) result = ReadBack(device, surface, value, bytes);
  }
  model_.Update(counts.bins[0], counts.bins[1], scale, luma);
  // Written back so that MakeTable and the next update, on either route, go on from the new
  // values.
  for (const auto& [surface, value, bytes] : parameters) {
    if (result == kResultOk) {
      result = WriteBuffer(device, surface.Get(), kLockWriteOnly, value, bytes);
    }
  }
  return result;
}

Result FleshtoneEnhancer::MakeTable(VideoDevice* device, SurfaceBase* table,
                                    SurfaceBase* histograms, u32 scale, f32 strength) {
  // A row of 256 two-byte pairs is 128 words of 32 bits, hence 128 threads across and the pitch in
  // that format.
  const u32 pitch = table->GetPitchInFormat(SurfaceFormat::R32I);
  Result result = tablePass_.SetThreads(device, 128, 256);
  if (result == kResultOk) {
    result = tablePass_.SetConstants(device, {{32, scale}, {48, pitch}, {64, strength}});
  }
  if (result != kResultOk) return result;
  return tablePass_.Run(device, {table, histograms, peaks_[0].GetPlane(), peaks_[1].GetPlane(),
                                 lumaFactor_.GetPlane()});
}

}  // namespace roz
