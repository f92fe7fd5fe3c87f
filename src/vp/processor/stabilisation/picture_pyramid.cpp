#include "vp/processor/stabilisation/picture_pyramid.h"

#include <algorithm>

#include "compute/surface_views.h"
#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "platform/rounding.h"
#include "vp/processor/stabilisation/motion_tweaks.h"

namespace roz {

bool IsSearchable(VideoResource* picture) {
  return picture->IsNv12Family() && GetFramePlane(picture, 0) != nullptr;
}

LevelOptions GetLevelOptions(const VideoDevice& device, const VideoResource& picture) {
  return {.width = picture.width,
          .height = picture.height,
          .coarseBlocks = u32(std::clamp(Tune(device, kTweakCoarseBlocks, 1), 0, 64)),
          .top = Tune(device, kTweakTopLevel, -1),
          .bottom = Tune(device, kTweakBottomLevel, -1)};
}

void PicturePyramid::Release() {
  options_ = {};
  picture_ = nullptr;
  alternative_.Release();
  overlay_.Release();
  for (u32 i = 0; i < kLevels; ++i) {
    for (WorkSurface* const surface : {&smaller_[i], &resultBuffers_[i], &places_[i]}) {
      surface->Release();
    }
    results_[i] = nullptr;
    passes_[i].Release();
  }
}

Result PicturePyramid::SetUp(VideoDevice* device, const LevelOptions& options) {
  if (HasOptions(options)) return kResultOk;
  Release();
  table_ = MakeLevelTable(options);
  Result result = kResultOk;
  for (u32 i = table_.bottom; i <= table_.top && result == kResultOk; ++i) {
    const PyramidLevel& level = table_.levels[i];
    if (options.hasResults) result = MakeResults(device, level, &resultBuffers_[i]);
    results_[i] = resultBuffers_[i].Get();
    if (result == kResultOk) {
      result = places_[i].Ensure(device, level.blockCount * sizeof(SearchEntry) / sizeof(u32), 1,
                                 ResourceFormat::XRGB8888, {.heapType = kHeapPreferLocal});
    }
  }
  if (result == kResultOk && options.hasResults && !options.isDense && options.mode == 0) {
    result = MakeResults(device, table_.levels[table_.bottom], &alternative_);
  }
  if (result != kResultOk) {
    Release();
    return result;
  }
  options_ = options;
  return kResultOk;
}

// Only blocks of the common size leave something for each pixel, and are read by the CPU. It
// doesn't reach protected memory, so they lie in the open whatever the picture is.
Result PicturePyramid::MakeResults(VideoDevice* device, const PyramidLevel& level,
                                   WorkSurface* buffer) {
  const u32 recordWords = level.blockCount * sizeof(BlockMatchRecord) / sizeof(u32);
  if (level.mode != 0) {
    return buffer->Ensure(device, recordWords, 1, ResourceFormat::XRGB8888,
                          {.heapType = kHeapPreferLocal});
  }
  const u32 rows = DivideUp(recordWords, level.width) + level.height;
  return buffer->EnsureCleared(device, level.width, rows, ResourceFormat::XRGB8888,
                               {.heapType = kHeapPreferAgp});
}

bool PicturePyramid::IsSearched(i32 level) const {
  return options_.width != 0 && level >= i32(table_.bottom) && level <= i32(table_.top);
}

bool PicturePyramid::ExchangeResults() {
  if (alternative_.Get() == nullptr) return false;
  VideoResource*& results = results_[table_.bottom];
  VideoResource* const first = resultBuffers_[table_.bottom].Get();
  results = results == first ? alternative_.Get() : first;
  return true;
}

Result PicturePyramid::Scale(VideoDevice* device, VideoResource* picture) {
  picture_ = picture;
  const BlitParams params = {
      .flags = Tune(*device, ROZ_TWEAK("MotionSmoothPyramid"), true) ? u32(kBlitFilter) : 0};
  Result result = kResultOk;
  for (u32 i = 1; i <= table_.top && result == kResultOk; ++i) {
    const PyramidLevel& level = table_.levels[i];
    result = smaller_[i].EnsureFor(device, *picture, level.width, level.height, picture->format,
                                   {.heapType = kHeapPreferLocal});
    if (result == kResultOk) {
      result = device->surfaceBlitter->BltWithFormats(device, smaller_[i].Get(), GetPicture(i - 1),
                                                      nullptr, nullptr, params);
    }
  }
  return result;
}

VideoResource* PicturePyramid::GetPicture(u32 level) const {
  return level == 0 ? picture_ : smaller_[level].Get();
}

VideoResource* PicturePyramid::FindPicture(u32 mostWidth, u32 mostHeight) const {
  for (u32 i = table_.bottom; i <= table_.top; ++i) {
    const PyramidLevel& level = table_.levels[i];
    if (level.width <= mostWidth && level.height <= mostHeight) return GetPicture(i);
  }
  return nullptr;
}

Result PicturePyramid::WritePlaces(VideoDevice* device, u32 level,
                                   std::span<const SearchEntry> places) {
  table_.levels[level].blockCount = u32(places.size());
  return WriteBuffer(device, places_[level].Get(), 0, places);
}

BlockMatchPass::Search PicturePyramid::DescribeSearch(u32 level) const {
  return {
      .level = table_.levels[level], .results = results_[level], .places = places_[level].Get()};
}

Result PicturePyramid::ShowResults(VideoDevice* device) {
  const u32 level = table_.bottom;
  VideoResource* const picture = GetPicture(level);
  const Result result =
      overlay_.Render(device, picture, results_[level], &passes_[level], table_.levels[level]);
  if (result != kResultOk || level == 0) return result;
  device->surfaceBlitter->BltWithFormats(device, picture_, picture);
  return kResultOk;
}

}  // namespace roz
