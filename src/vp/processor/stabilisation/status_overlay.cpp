#include "vp/processor/stabilisation/status_overlay.h"

#include <algorithm>

#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"

namespace roz {
namespace {

enum Grey : u32 { kBlack = 0, kDark = 0x44, kMiddle = 0x88, kWhite = 0xFF };

constexpr f32 kMarkSize = 4;
constexpr u32 kStep = 5;     // from mark to mark
constexpr f32 kBase = 9;     // of all bars, above the bottom
constexpr f32 kHeight = 79;  // of the whole plot
constexpr u32 kMostGroups = 31;

u32 GetBits(u32 word, u32 shift, u32 mask) { return shift < 32 ? word >> shift & mask : 0; }

// Places count from the right and from the bottom.
class Plot {
 public:
  Plot(VideoDevice* device, SurfaceBase* luma, const FloatRect& rect)
      : device_(device), luma_(luma), right_(rect.right), bottom_(rect.bottom) {}

  bool HasRoom(u32 width) const { return bottom_ > kHeight && right_ > f32(width); }

  void Clear(u32 width) { Fill({f32(width), kHeight, 8, 8}, kBlack); }

  // The fill of a full bar may be a little lower than its outline.
  void AddBar(u32 x, f32 outline, u32 fullHeight, u32 value, u32 mostValue, Grey grey = kWhite) {
    Fill({f32(x), kBase + outline, f32(x) - kMarkSize, kBase}, kMiddle);
    const f32 height = f32(value * fullHeight / mostValue);
    if (height > 0) Fill({f32(x), kBase + height, f32(x) - kMarkSize, kBase}, grey);
  }

  void AddDot(u32 x, f32 y, u32 isSet) {
    if (isSet != 0) Fill({f32(x), y, f32(x) - kMarkSize, y - kMarkSize}, kWhite);
  }

 private:
  void Fill(const FloatRect& rect, Grey grey) {
    const FloatRect place = {right_ - rect.left, bottom_ - rect.top, right_ - rect.right,
                             bottom_ - rect.bottom};
    device_->surfaceBlitter->FillPlaneRect(device_, luma_, grey, &place);
  }

  VideoDevice* const device_;
  SurfaceBase* const luma_;
  const f32 right_, bottom_;
};

// The strength, how much the picture fades, then the motions and their flags.
void PlotMotions(Plot plot, u32 analysis, u32 state, u32 groups) {
  const u32 width = kStep * groups + 24;
  if (!plot.HasRoom(width)) return;
  plot.Clear(width);
  plot.AddBar(13, 64, 64, GetBits(analysis, 0, 15), 15);
  plot.AddBar(18, 64, 64, GetBits(analysis, 4, 15), 15);
  for (u32 i = 0; i < groups; ++i) {
    const u32 x = 28 + kStep * (groups - 1 - i);
    plot.AddBar(x, 34, 32, GetBits(analysis, 8 + 4 * i, 7), 7);
    plot.AddDot(x, 48, GetBits(analysis, 11 + 4 * i, 1));
  }
  plot.AddBar(23, 34, 32, GetBits(analysis, 16, 7), 7, kDark);
  plot.AddDot(23, 48, GetBits(analysis, 19, 1));
  plot.AddDot(13, 78, GetBits(state, 0, 1));
  plot.AddDot(18, 78, GetBits(state, 1, 1));
}

void PlotState(Plot plot, u32 analysis, u32 state, u32 groups) {
  constexpr u32 kWidth = 34, kBars = 4;
  if (!plot.HasRoom(kWidth)) return;
  plot.Clear(kWidth);
  for (u32 i = 0; i < kBars; ++i) {
    plot.AddBar(28 - kStep * i, 64, 64, GetBits(analysis, 4 * i, 15), 15);
  }
  for (u32 i = 0; i < kBars; ++i) plot.AddDot(28 - kStep * i, 78, GetBits(state, i, 1));
  plot.AddDot(33, 78, GetBits(state, 4, 1));
  for (u32 i = 0; i < groups; ++i) {
    plot.AddDot(33, 73 - f32(kStep * i), GetBits(state, 5 + i, 1));
  }
  plot.AddBar(33, 44, 44, GetBits(state, 16, 15), 15, kDark);
}

}  // namespace

void DrawStatusOverlay(VideoDevice* device, SurfaceBase* luma, const FloatRect& rect,
                       const f32 (&transform)[4][4]) {
  if (!Tune(*device, ROZ_TWEAK("ShakeStatus"), false)) return;
  const u32 groups = std::min(u32(Tune(*device, ROZ_TWEAK("ShakeStatusGroups"), 4)), kMostGroups);
  const u32 analysis = u32(TruncateTo<i32>(transform[0][2]));
  const u32 state = u32(TruncateTo<i32>(transform[1][2]));
  const Plot plot(device, luma, rect);
  switch (Tune(*device, ROZ_TWEAK("ShakeStatusLayout"), 2)) {
    case 1:
      return PlotMotions(plot, analysis, state, groups);
    case 2:
      return PlotState(plot, analysis, state, groups);
  }
}

}  // namespace roz
