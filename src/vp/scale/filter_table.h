#pragma once

#include "core/resource/work_surface.h"

namespace roz {

// What coefficient tables have room for: 128 phases of four taps, or 32 of eight.
inline constexpr u32 kCoefficientCount = 1024;

// Weights for a change of the size; ratio: source size by target size. All give the lock's result.
Result FillCoefficientTable(VideoDevice*, VideoResource* table, u32 taps, u32 phases, f32 ratio);
Result FillWindowedSincTable32(VideoDevice*, VideoResource* table, u32 taps, f32 ratio);
Result FillFixedFourTapTable(VideoDevice*, VideoResource* table);  // 32 phases

// A texture that is made if need be: four weights for every 1/128 texel across, and a row for those
// down.
Result FillSincFilterTable(VideoDevice*, WorkSurface* texture, f32 zoomX, f32 zoomY, f32 sharpness);
Result FillCubicFilterTable(VideoDevice*, WorkSurface* texture);

}  // namespace roz
