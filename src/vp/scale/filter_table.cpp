#include "vp/scale/filter_table.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "core/resource/video_resource.h"
#include "core/resource/work_surface.h"
#include "core/resource/write_buffer.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_filter_weights.h"
#include "vp/scale/filter_design.h"

namespace roz {
namespace {

constexpr i16 kFourTaps[17][4] = {  // by 1/1024; the other phases mirror these
    {44, 936, 44, 0},     {24, 935, 66, -1},    {6, 931, 90, -3},     {-10, 923, 116, -5},
    {-24, 912, 144, -8},  {-36, 898, 173, -11}, {-45, 879, 205, -15}, {-53, 858, 238, -19},
    {-60, 835, 272, -23}, {-64, 808, 308, -28}, {-67, 780, 344, -33}, {-69, 750, 381, -38},
    {-69, 717, 419, -43}, {-68, 682, 458, -48}, {-67, 647, 496, -52}, {-64, 610, 535, -57},
    {-61, 573, 573, -61}};

// fill(row, weights)
template <typename Fill>
Result FillRows(VideoDevice* device, WorkSurface* texture, Fill fill) {
  Result result = texture->Ensure(device, kCubicPhases, 2, ResourceFormat::X32B32G32R32F,
                                  {.heapType = kHeapPreferLocal, .accessKind = 2});
  if (result == kResultOk) result = texture->Get()->Lock(device, kLockDiscard);
  if (result != kResultOk) return result;
  const SurfaceBase& plane = *texture->GetPlane();
  for (u32 row = 0; row < 2 && plane.cpuAddress != nullptr; ++row) {
    u8* const bytes = plane.cpuAddress + size_t(row) * plane.pitch * plane.bytesPerElement;
    fill(row, reinterpret_cast<f32*>(bytes));
  }
  return texture->Get()->Unlock(device);
}

}  // namespace

Result FillCoefficientTable(VideoDevice* device, VideoResource* table, u32 taps, u32 phases,
                            f32 ratio) {
  f32 weights[kCoefficientCount];
  const f32 zoom = 1 / ratio;
  if (taps == 4) {
    ComputePolyphaseWeights(weights, taps, phases, FilterWindow::Scaled,
                            ComputeFilterBandwidth(zoom, 0), 1);
  } else {
    const f64 q = zoom;
    const f32 lobes = f32(15.9062 * q * q * q - 20.3973 * q * q + f64(zoom * 11.5964f) - 0.7342);
    const f32 half = f32(taps) * 0.5f;
    const bool shrinks = ratio > 1;
    ComputePolyphaseWeights(weights, taps, phases,
                            shrinks ? FilterWindow::OnlyWhenFull : FilterWindow::Wider,
                            shrinks ? 1 / std::min(lobes, half + 1) : 1, std::min(lobes, half));
  }
  return WriteBuffer(device, table, kLockRewrite, weights, taps * phases * u32(sizeof(f32)));
}

Result FillWindowedSincTable32(VideoDevice* device, VideoResource* table, u32 taps, f32 ratio) {
  f32 weights[kCoefficientCount];
  ComputePolyphaseWeights32(weights, taps, ComputeFilterBandwidth(1 / ratio, 0), 1);
  return WriteBuffer(device, table, kLockRewrite, weights, taps * 32 * u32(sizeof(f32)));
}

Result FillFixedFourTapTable(VideoDevice* device, VideoResource* table) {
  f32 weights[32][4];
  for (u32 phase = 0; phase < 32; ++phase) {
    const bool isMirrored = phase > 16;
    const i16* const taps = kFourTaps[isMirrored ? 32 - phase : phase];
    for (u32 tap = 0; tap < 4; ++tap) {
      weights[phase][tap] = f32(taps[isMirrored ? 3 - tap : tap]) / 1024;
    }
  }
  return WriteBuffer(device, table, kLockRewrite, weights, sizeof(weights));
}

Result FillSincFilterTable(VideoDevice* device, WorkSurface* texture, f32 zoomX, f32 zoomY,
                           f32 sharpness) {
  return FillRows(device, texture, [=](u32 row, f32* weights) {
    ComputePolyphaseWeights(weights, 4, kCubicPhases, FilterWindow::Scaled,
                            ComputeFilterBandwidth(row == 0 ? zoomX : zoomY, sharpness), 1);
  });
}

Result FillCubicFilterTable(VideoDevice* device, WorkSurface* texture) {
  return FillRows(device, texture,
                  [](u32, f32* weights) { ComputeCubicFilterWeights(weights, kScalingSharpness); });
}

}  // namespace roz
