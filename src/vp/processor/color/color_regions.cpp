/*
 * Holds the starting values of the colour regions and keeps GPU tables of what regions do to
 * chroma pairs. The region records are worked out at compile time from windows in degrees. Prepare
 * must come before Build: the first creates the surfaces, the second uploads the records and runs
 * the pass that fills both tables. Build remembers the last regions, so a call for each picture
 * costs a pass only when they change.
 */
#include "vp/processor/color/color_regions.h"

#include <algorithm>
#include <iterator>

#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/write_buffer.h"
#include "core/video/surface_blitter.h"
#include "shader/operations/dispatch_rows.h"

namespace roz {
namespace {

constexpr u32 kSide = 256;

struct Windows {
  f32 luma[4];
  f64 hue[4];  // degrees
  f32 saturation[4];
};

// clang-format off
constexpr Windows kVibrance[] = {
    {{0, 0.5f, 0.85f, 0.94f}, {-60, -30, 10, 20}, {0, 0.1f, 0.4f, 0.7f}},
    {{0, 0.5f, 0.85f, 0.94f}, {-20, -10, 30, 60}, {0, 0.1f, 0.4f, 0.7f}},
    {{0, 0.5f, 0.85f, 0.94f}, {-60, -30, 30, 60}, {0, 0.1f, 0.4f, 0.7f}},
    {{0, 0.5f, 0.85f, 0.94f}, {-60, -30, 30, 60}, {0, 0.1f, 0.4f, 0.7f}},
    {{0, 0.5f, 0.85f, 0.94f}, {-60, -30, 30, 60}, {0, 0.1f, 0.4f, 0.7f}},
    {{0, 0.5f, 0.85f, 0.94f}, {-60, -30, 30, 60}, {0, 0.1f, 0.4f, 0.7f}}};

constexpr Windows kStretch[] = {
    {{0, 0.05f, 0.7f, 1}, {-45, -15, 30, 60}, {0.025f, 0.15f, 0.75f, 1.2f}},
    {{0, 0.5f, 0.95f, 1}, {-30, -15, 15, 30}, {0.025f, 0.1f, 0.65f, 1.2f}},
    {{0, 0, 0.85f, 1}, {-60, -30, 45, 60}, {0.025f, 0.1f, 0.65f, 1.2f}},
    {{0, 0.2f, 0.95f, 1}, {-30, -5, 5, 30}, {0.025f, 0.15f, 0.65f, 1.1f}},
    {{0, 0, 0.75f, 1}, {-72, -45, 30, 60}, {0.025f, 0.1f, 0.7f, 1.1f}},
    {{0, 0.1f, 0.95f, 1}, {-45, -180.0 / 7, 30, 60}, {0.025f, 0.15f, 0.75f, 1.3f}}};
// clang-format on

constexpr ColorRegions MakeRegions(const Windows (&windows)[kColorRegions]) {
  constexpr f64 kPi = 3.14159265358979;
  ColorRegions regions;
  for (u32 i = 0; i < kColorRegions; ++i) {
    ColorRegionRecord& region = regions[i];
    std::copy_n(windows[i].luma, 4, region.luma);
    std::copy_n(windows[i].saturation, 4, region.saturation);
    for (u32 k = 0; k < 4; ++k) region.hue[k] = f32(windows[i].hue[k] * kPi / 180);
    // Centres lie 60 degrees apart and are not wrapped: region 0 is at about 1.81 radians, region
    // 5 at 403.45 degrees, about 7.04 radians.
    region.centre = (f32(60 * i) + 103.45f) * 3.1415927f / 180;
    region.gain = 1.1f;
  }
  return regions;
}

}  // namespace

// The windows of regions 0 and 1 leave a gap: the first ends 20 degrees above 103.45, the second
// begins 20 below 163.45, and no other region reaches between 123.45 and 143.45.
constinit const ColorRegions kVibranceRegions = MakeRegions(kVibrance);
constinit const ColorRegions kStretchRegions = MakeRegions(kStretch);

constinit const ColorRegionRecord kWhiteRegion = {
    .luma = {0.5f, 0.94f, 1, 1},
    .hue = {-3.1415927f, -3.1415927f, 3.1415927f, 3.1415927f},
    .saturation = {0, 0, 0.02f, 0.08f},
    .isRegion = 0,
    .whiteSlope = 10,
    .whiteStart = -5};

ColorRegionLut::ColorRegionLut() : pass_(kMakeRegionTables, true) {}

Result ColorRegionLut::Prepare(VideoDevice* device) {
  // The records are created last and a failure releases everything, so their presence means that
  // the tables exist too.
  if (records_.Get() != nullptr) return kResultOk;
  constexpr ResourceFormat kFormats[] = {ResourceFormat::XX88, ResourceFormat::XRGB8888};
  Result result = kResultOk;
  for (u32 i = 0; i < std::size(tables_) && result == kResultOk; ++i) {
    result = tables_[i].Ensure(device, kSide, kSide, kFormats[i]);
    if (result == kResultOk) device->surfaceBlitter->ColorFill(device, tables_[i].Get(), 0);
  }
  if (result == kResultOk) {
    result = records_.Ensure(device, sizeof(ColorRegions), 1, ResourceFormat::X8,
                             {.heapType = kHeapPreferLocal});
  }
  if (result != kResultOk) Release();
  return result;
}

Result ColorRegionLut::Build(VideoDevice* device, const ColorRegions& regions) {
  if (isBuilt_ && regions == built_) return kResultOk;
  // Cleared before the upload, so that a failure on the way makes the next call build again, even
  // for the same regions.
  isBuilt_ = false;
  Result result = WriteBuffer(device, records_.Get(), 0, regions.data(), sizeof regions);
  if (result == kResultOk) result = pass_.SetThreads(device, kSide, kSide);
  if (result == kResultOk) result = pass_.SetConstants(device, {});
  if (result == kResultOk) result = pass_.Run(device, {GetTable16(), GetTable32(), GetRecords()});
  built_ = regions;
  isBuilt_ = result == kResultOk;
  return result;
}

void ColorRegionLut::Release() {
  pass_.Release();
  for (WorkSurface* const surface : {&tables_[0], &tables_[1], &records_}) surface->Release();
  // New tables start out empty, so the next Build must not skip its work.
  isBuilt_ = false;
}

}  // namespace roz
