/*
 * Scores how visible the eight-by-eight coding blocks are in the luma of a rectangle, turns the
 * score into a level, and smooths the block edges on the GPU once the picture is copied to its
 * target. Analyse has to come before Render: it sets level_ and fills the maps that the smoothing
 * passes take. Both go through Prepare, which rebuilds surfaces and thread counts when the
 * rectangle changes size, and drops the level in doing so. The level comes from the user's
 * strength or, in automatic mode, from GPU totals read one picture late. At level -1 Render copies
 * without smoothing.
 */
#include "vp/enhance/adaptivity/ha_blockiness_analyser.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "capability/debugtext/debug_text.h"
#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kFilter = 37;  // for traces
// Constants are placed at multiples of kRegister, so each value below starts a register of its
// own.
constexpr u32 kBlock = 8, kRegister = 16;

// Counted in 32-bit elements, four luma pixels each, because the programs address the planes in
// such words.
u32 GetPitch(const SurfaceBase& plane) { return plane.GetPitchInFormat(SurfaceFormat::R32I); }

// Whether the picture decides, not the user.
bool IsAutomatic(const VideoDevice& device) {
  constexpr u32 kBlockinessByPicture = 4;
  const CapManager* const manager = device.GetCapManager();
  const CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  // A core can only come from a manager, so testing the core also covers the manager used in the
  // next condition.
  const bool isGranted = core != nullptr &&
                         (manager->QueryCurrentFeature(FeatureId::HolisticAdaptivity) & 1) != 0 &&
                         (core->GetHolisticAdaptOptions() & kBlockinessByPicture) != 0;
  return Tune(device, ROZ_TWEAK("BlockinessAutomatic"), isGranted);
}

// Maps 0.3 to 2 linearly onto levels 1 to 100. A blockiness of 1 gives 0.7 * 99 / 1.7 + 1.5 =
// 42.3, so level 42; 2 or more gives 100. Values from 0.25 up to 0.3 are raised to 0.3 and give
// level 1, so level 0 can come only from the user's setting.
i32 ToLevel(f32 blockiness) {
  constexpr f32 kVisible = 0.25f, kLeast = 0.3f, kMost = 2;
  // Written as a negation so that a NaN also ends up as nothing to smooth.
  if (!(blockiness >= kVisible)) return -1;
  return TruncateTo<i32>((std::clamp(blockiness, kLeast, kMost) - kLeast) * 99 / 1.7f + 1.5f);
}

}  // namespace

// The rectangle in whole pixels of a picture. Its sides are widened to groups of four.
struct HaBlockinessAnalyser::Area {
  // Right and bottom are clamped against left and top, so no side can come out negative; this
  // relies on left and top being declared first. Only the width is widened: left 5 and right 18
  // give 20 - 4 = 16, while right - left stays 13. Code that needs the exact width has to take the
  // difference.
  Area(const VideoResource& picture, const FloatRect& rect)
      : left(TruncateTo<u32>(std::clamp(rect.left, 0.0f, f32(picture.width)))),
        top(TruncateTo<u32>(std::clamp(rect.top, 0.0f, f32(picture.height)))),
        right(TruncateTo<u32>(std::clamp(rect.right, f32(left), f32(picture.width)))),
        bottom(TruncateTo<u32>(std::clamp(rect.bottom, f32(top), f32(picture.height)))),
        width((RoundUp(right, 4)) - (left & ~3u)),
        height(bottom - top) {}

  // Below one whole block in either direction the surfaces per block would have no elements, so
  // neither they nor the analysis are set up.
  bool HasBlocks() const { return width >= kBlock && height >= kBlock; }

  u32 left, top, right, bottom, width, height;
};

HaBlockinessAnalyser::HaBlockinessAnalyser()
    : measurePass_(kMeasureBlockiness),
      differencePass_(kMeasureBlockEdges),
      edgePass_(kMapBlockEdges),
      copyPass_(kCopyLumaAndChroma),
      acrossPass_(kSmoothBlocksAcross),
      downPass_(kSmoothBlocksDown) {}

void HaBlockinessAnalyser::Release(VideoDevice* device) {
  // The totals stay locked between pictures, so they have to be unlocked before they are let go.
  // This also cleans up after a Prepare that failed halfway.
  for (WorkSurface& total : totals_) {
    if (total.Get() != nullptr && total.Get()->locked) total.Get()->Unlock(device);
    total.Release();
  }
  for (u32 i = 0; i < 2; ++i) {
    differences_[i].Release();
    sums_[i].Release();
    edges_[i].Release();
  }
  for (ShaderPass* const pass :
       {&measurePass_, &differencePass_, &edgePass_, &copyPass_, &acrossPass_, &downPass_}) {
    pass->Release();
  }
  // A size of zero makes the next Prepare build everything again, and level -1 keeps Render from
  // using maps that are gone.
  width_ = height_ = pictureCount_ = 0;
  level_ = -1;
}

Result HaBlockinessAnalyser::Prepare(VideoDevice* device, const Area& area) {
  // Only the size counts. A rectangle that merely moves keeps its surfaces, since its position
  // reaches the programs through constants.
  if (area.width == width_ && area.height == height_) return kResultOk;
  Release(device);
  // Whole blocks only; a remainder at the right or bottom gets no element. 1920 by 1080 gives 240
  // by 135, or 32400 elements per surface.
  const u32 across = area.width / kBlock, down = area.height / kBlock;
  // Set even where the area has no whole block, because Render copies such an area too.
  Result result = copyPass_.SetThreads(device, DivideUp(area.width, 4), area.height);
  if (result == kResultOk && area.HasBlocks()) {
    for (u32 i = 0; i < 2 && result == kResultOk; ++i) {
      const struct {
        WorkSurface& surface;
        u32 words, heap;
        bool isCleared;
      } surfaces[] = {{differences_[i], across * down, 5, true},
                      {sums_[i], across * down, 6, false},
                      {edges_[i], across * down, 6, false},
                      {totals_[i], 2 * area.width + 1, 5, true}};
      for (const auto& row : surfaces) {
        if (result != kResultOk) break;
        result = row.surface.Ensure(device, row.words, 1, ResourceFormat::XRGB8888,
                                    {.heapType = row.heap});
        if (result != kResultOk || !row.isCleared) continue;
        result = row.surface.Get()->Lock(device, 0);
        // The test at the top of the loop then ends it, and the Release below undoes what was made
        // so far.
        if (result != kResultOk) continue;
        ClearLockedBuffer(row.surface.Get());
        // The totals are left locked on purpose: Measure reads and clears them through cpuAddress
        // without locking again.
        if (&row.surface != &totals_[i]) result = row.surface.Get()->Unlock(device);
      }
    }
    for (ShaderPass* const pass : {&differencePass_, &edgePass_, &acrossPass_, &downPass_}) {
      if (result == kResultOk) result = pass->SetThreads(device, across, down);
    }
    if (result == kResultOk) result = measurePass_.SetThreads(device, across, area.height);
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogAdaptivity);
    Release(device);
    return result;
  }
  // Recorded only once everything has succeeded. After a failure the size is still zero, so the
  // next call tries again.
  width_ = area.width;
  height_ = area.height;
  blockiness_ = 0;
  return kResultOk;
}

// --- Analysis

Result HaBlockinessAnalyser::Analyse(VideoDevice* device, VideoResource* picture,
                                     const FloatRect& rect) {
  const FilterProfileScope scope(device, kFilter);
  const Area area(*picture, rect);
  SurfaceBase* const luma = GetFramePlane(picture, 0);
  isAutomatic_ = IsAutomatic(*device);
  // Reset before anything can return, so that a failure or a too small area leaves Render with a
  // plain copy.
  level_ = -1;
  Result result = Prepare(device, area);
  if (result != kResultOk || !area.HasBlocks()) return result;
  if (isAutomatic_) {
    result = Measure(device, luma, area);
  } else {
    const FeatureState* const user = device->shell->featureState.get();
    // A later return to automatic mode then starts afresh instead of averaging with a score from
    // before.
    pictureCount_ = 0;
    level_ =
        user != nullptr ? TruncateTo<i32>(user->GetDeblockingStrengthNormalized() * 100 + 0.5f) : 0;
  }
  if (result == kResultOk && level_ != -1) result = BuildMaps(device, luma, area);
  if (result != kResultOk) ROZ_LOG(kLogAdaptivity);
  return result;
}

// The GPU may still be at work on this picture's total: the level follows from the one before.
Result HaBlockinessAnalyser::Measure(VideoDevice* device, SurfaceBase* luma, const Area& area) {
  constexpr f32 kShare = 0.125f;
  // The two totals take turns: the GPU adds to one while the CPU reads the other, which belongs to
  // the previous picture.
  const u32 current = pictureCount_ % 2, words = area.width / 4;
  if (pictureCount_ == 0) {  // the GPU only adds, and nobody took the last total
    for (const WorkSurface& total : totals_) {
      std::memset(total.GetPlane()->cpuAddress, 0, sizeof(i32));
    }
  }
  Result result = measurePass_.SetConstants(device, ConstantWords().AddSize(0, words, area.height));
  if (result == kResultOk) result = measurePass_.Run(device, {luma, totals_[current].GetPlane()});
  if (result != kResultOk) return result;
  // The first picture has no predecessor to read, so its level stays -1 and it is not smoothed.
  if (pictureCount_ != 0) {
    u8* const total = totals_[1 - current].GetPlane()->cpuAddress;
    i32 sum;
    std::memcpy(&sum, total, sizeof(sum));
    // This total is the GPU's target for the next picture, so it has to be back at zero by then.
    std::memset(total, 0, sizeof(sum));
    // The mean per block column and pixel row. At 1920 by 1080 a sum of 259200 gives 259200 / 240
    // / 1080 = 1.
    const f32 blockiness = f32(sum) / f32(area.width / kBlock) / f32(area.height);
    // The first reading is taken whole, since blockiness_ may hold an old value. After that each
    // one weighs an eighth: 1 followed by 2 gives 1.125, which keeps the level from jumping
    // between pictures.
    blockiness_ =
        pictureCount_ == 1 ? blockiness : kShare * blockiness + (1 - kShare) * blockiness_;
    level_ = ToLevel(blockiness_);
  }
  ++pictureCount_;
  return kResultOk;
}

// Runs two passes in a fixed order: the second takes the differences of the first and turns them
// into the edge maps. The level enters here, through the first pass, and not in Render.
Result HaBlockinessAnalyser::BuildMaps(VideoDevice* device, SurfaceBase* luma, const Area& area) {
  Result result = differencePass_.SetConstants(device, {{5 * kRegister, area.right - area.left},
                                                        {6 * kRegister, area.height},
                                                        {7 * kRegister, GetPitch(*luma)},
                                                        {8 * kRegister, area.left},
                                                        {9 * kRegister, area.top},
                                                        {10 * kRegister, level_}});
  if (result == kResultOk) {
    result = edgePass_.SetConstants(
        device, {{4 * kRegister, area.width / kBlock}, {5 * kRegister, area.height / kBlock}});
  }
  SurfaceBase *const across = differences_[0].GetPlane(), *const down = differences_[1].GetPlane();
  if (result == kResultOk) {
    result =
        differencePass_.Run(device, {luma, across, down, sums_[0].GetPlane(), sums_[1].GetPlane()});
  }
  if (result != kResultOk) return result;
  return edgePass_.Run(device, {across, down, edges_[0].GetPlane(), edges_[1].GetPlane()});
}

// --- Rendering

Result HaBlockinessAnalyser::Render(VideoDevice* device, VideoResource* toLuma,
                                    VideoResource* toChroma, VideoResource* fromLuma,
                                    VideoResource* fromChroma, const FloatRect& rect) {
  const FilterProfileScope scope(device, kFilter);
  const Area area(*fromLuma, rect);
  if (area.width == 0 || area.height == 0) return kResultOk;
  const auto getPlane = [](VideoResource* picture, u32 index) {
    return GetFramePlane(picture, index);
  };
  SurfaceBase *const luma = getPlane(toLuma, 0), *const chroma = getPlane(toChroma, 1),
                     *const source = getPlane(fromLuma, 0);
  SurfaceBase* const sourceChroma = getPlane(fromChroma, 1);
  // If this rectangle differs in size from the analysed one, Prepare releases the maps and resets
  // the level, and the picture is copied without smoothing.
  Result result = Prepare(device, area);
  if (result == kResultOk && GetPitch(*sourceChroma) != GetPitch(*source)) {
    // The program has one pitch for both.
    SurfaceBlitter& blitter = *device->surfaceBlitter;
    result = blitter.ConvertSurfaceRect(device, luma, source, &rect, &rect);
    // The rectangle is in luma pixels and has to be scaled to the smaller chroma plane.
    const FloatRect chromaRect = sourceChroma->ScaleRectToSurface(rect);
    if (result == kResultOk) {
      result = blitter.ConvertSurfaceRect(device, chroma, sourceChroma, &chromaRect, &chromaRect);
    }
  } else if (result == kResultOk) {
    // The only target pitch passed is that of the luma, so the target chroma has to share it.
    // HaContainer compares pitches before it picks the chroma target.
    result = copyPass_.SetConstants(device, {{4 * kRegister, area.width},
                                             {5 * kRegister, area.height},
                                             {6 * kRegister, GetPitch(*source)},
                                             {7 * kRegister, GetPitch(*luma)},
                                             {8 * kRegister, area.left},
                                             {9 * kRegister, area.top}});
    if (result == kResultOk) result = copyPass_.Run(device, {source, luma, sourceChroma, chroma});
  }
  if (isAutomatic_) {
    char text[64];
    std::snprintf(text, sizeof(text), "HA blockiness = %d", level_);
    DrawDebugTextYuv(device, luma, text, 6, 32, 255, 0);
  }
  // Both passes work in place on the target, so the copy has to be done first and the second pass
  // sees what the first has smoothed.
  ShaderPass* const passes[] = {&acrossPass_, &downPass_};
  for (u32 i = 0; i < 2 && result == kResultOk && level_ != -1; ++i) {
    result = passes[i]->SetConstants(
        device, {{4 * kRegister, area.right - area.left},
                 {5 * kRegister, area.height},
                 {6 * kRegister, GetPitch(*luma)},
                 {7 * kRegister, area.left},
                 {8 * kRegister, area.top},
                 {9 * kRegister, Tune(*device, ROZ_TWEAK("BlockinessFilter"), 0)}});
    if (result == kResultOk) {
      result = passes[i]->Run(device, {luma, chroma, edges_[i].GetPlane(), sums_[i].GetPlane()});
    }
  }
  if (result != kResultOk) ROZ_LOG(kLogAdaptivity);
  return result;
}

}  // namespace roz
