/*
 * Builds a 256 by 256 table that maps each chroma pair to a changed one and keeps a copy in a GPU
 * surface. Submit has it computed on the worker, or on the calling thread if no worker starts, but
 * only when the settings differ from the last ones. The atomic isDone_ hands table_ over: the
 * computation sets it at its end, and CopyResults uploads only then. Create must come first, as
 * CopyTable uses the surface unchecked. While the worker runs, table_ and settings_ are in its
 * use, so others wait for its exit.
 */
#include "vp/processor/color/coefficient_work_item.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "capability/featurestate/feature_state.h"
#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/fast_math.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr u32 kSize = 256;
constexpr f32 kCrScale = 0.7692308f;  // makes circles of equal saturation of the ellipses

struct Chroma {
  f32 u, v;
};

f32 Square(f32 value) { return value * value; }

// Gains for both sides of both axes; the gain of a colour lies between them, fades in up to the
// inner radius and out up to the outer one.
class Vibrance {
 public:
  // Gains of 0 give factors of 1, which leave colours as they are. The radii are squared because
  // Apply compares them with a squared radius.
  explicit Vibrance(const ChromaTableSettings& s)
      : red_(1 + 1.5f * s.redGain),
        blue_(1 + 2.5f * s.blueGain),
        green_(1 + 0.5f * s.greenGain),
        yellow_(1 + 1.5f * s.yellowGain),
        inner_(Square(s.innerRadius)),
        outer_(Square(0.55f + 0.099999964f * s.outerRadius)) {}

  Chroma Apply(const Chroma& color) const {
    const f32 x = 2 * (color.u / 255 - 0.5f), y = 2 * (color.v / 255 - 0.5f);
    const f32 radius = x * x + y * y;
    f32 raised = (x >= 0 ? blue_ : yellow_) * x * x + (y >= 0 ? red_ : green_) * y * y;
    // The mixed term is negative in this quadrant and takes back the boost towards the diagonal.
    // With both factors 2.5, x = -0.2 and y = 0.2, the sum is 0.1 + 0.1 - 0.12 = 0.08, equal to
    // radius, so the gain there is 1.
    if (x < 0 && y >= 0) raised += (red_ + yellow_ - 2) * x * y;
    // A blend of 0 gives about 1; a blend of 0.5 with raised at 2.5 times radius gives 2.5 / 1.75,
    // about 1.43. The tiny term keeps the divisor above zero at the exact centre.
    const f32 gain = raised / (GetBlend(radius) * (radius - raised) + raised + 1e-10f);
    return {(gain * x * 0.5f + 0.5f) * 255, (gain * y * 0.5f + 0.5f) * 255};
  }

 private:
  f32 GetBlend(f32 radius) const {
    if (radius <= inner_) return radius * (0.5f / inner_);
    if (radius >= outer_) return 0;
    return 0.5f - (radius - inner_) * (0.5f / (outer_ - inner_));
  }

  f32 red_, blue_, green_, yellow_;
  f32 inner_, outer_;  // squared
};

class SkinTone {
 public:
  // Keeps a reference, so the settings must outlive the object.
  explicit SkinTone(const ChromaTableSettings& settings)
      : s_(settings),
        strength_(s_.skinStrength <= 0.5f ? 2 * s_.skinStrength * 1.4f
                                          : 1.4f + 2 * (s_.skinStrength - 0.5f) * 0.39999998f),
        width_(2 * s_.hueWidth / 3.14159f) {
    constexpr f32 kSkinCb = 112, kSkinCr = 154, kUsual = 20;
    const Chroma center = GetVector({s_.skinCb - kUsual + kSkinCb, s_.skinCr - kUsual + kSkinCr});
    // The usual tone of 20 and 20 means Cb 112 and Cr 154, so the vector is (-0.125, 0.156) and
    // the hue about 2.25 radians.
    center_ = f32(std::atan2(f64(center.v), f64(center.u)));
  }

  Chroma Apply(const Chroma& color) const {
    const auto [x, y] = GetVector(color);
    const f32 hue = FastAtan2(y, x);
    if (hue <= center_ - width_ || hue >= center_ + width_) return color;

    const f32 radius = f32(std::sqrt(f64(x * x + y * y)));
    // Falls from 1 at the centre to 0 at 1 / radiusScale from it: with 0.2 and 8.8, only radii
    // from about 0.086 to 0.314 are affected.
    const f32 share = std::max(1 - Square((radius - s_.radiusCenter) * s_.radiusScale), 0.0f);
    const f32 distance = hue - center_, part = distance / width_, strength = strength_ * share;
    // At the edges of the width the distance stays the same whatever the strength, so no seam
    // arises. With strength 1, half the width shrinks to an eighth of it.
    f32 newHue = width_ * strength * part * part * part + (1 - strength) * distance + center_;
    if (s_.marks > 0 && share > 0) newHue = hue >= center_ ? s_.markAbove : s_.markBelow;
    const f32 newX = f32(std::cos(f64(newHue)) * radius),
              newY = f32(std::sin(f64(newHue)) * radius);
    return {newX * 128 + 128, newY * 128 / kCrScale + 128};
  }

 private:
  static Chroma GetVector(const Chroma& color) {
    return {(color.u - 128) / 128, (color.v - 128) / 128 * kCrScale};
  }

  const ChromaTableSettings& s_;
  const f32 strength_, width_;
  f32 center_;
};

ChromaTableSettings ReadSettings(const VideoDevice& device, bool vibrance, bool fleshTone) {
  const FeatureState* const user = device.shell->featureState.get();
  const f32 vividness = user != nullptr ? user->GetColorVibranceStrengthNormalized() : 0;
  ChromaTableSettings s = {.isVivid = vibrance, .changesSkin = fleshTone};
  s.redGain = s.blueGain = s.greenGain = s.yellowGain = s.outerRadius = vividness;
  s.skinStrength = user != nullptr ? user->GetFleshtoneStrengthNormalized() : 0;
  const struct {
    const char* name;
    f32& value;
  } rows[] = {{ROZ_TWEAK("VibranceRed"), s.redGain},
              {ROZ_TWEAK("VibranceBlue"), s.blueGain},
              {ROZ_TWEAK("VibranceGreen"), s.greenGain},
              {ROZ_TWEAK("VibranceYellow"), s.yellowGain},
              {ROZ_TWEAK("VibranceInnerRadius"), s.innerRadius},
              {ROZ_TWEAK("VibranceOuterRadius"), s.outerRadius},
              {ROZ_TWEAK("FleshToneCb"), s.skinCb},
              {ROZ_TWEAK("FleshToneCr"), s.skinCr},
              {ROZ_TWEAK("FleshToneHueWidth"), s.hueWidth},
              {ROZ_TWEAK("FleshToneStrength"), s.skinStrength},
              {ROZ_TWEAK("FleshToneRadius"), s.radiusCenter},
              {ROZ_TWEAK("FleshToneRadiusScale"), s.radiusScale},
              {ROZ_TWEAK("FleshToneMarkAbove"), s.markAbove},
              {ROZ_TWEAK("FleshToneMarkBelow"), s.markBelow},
              {ROZ_TWEAK("FleshToneMarks"), s.marks}};
  // The values set above are the defaults, and the rows hold references, so this writes into s.
  for (const auto& row : rows) row.value = Tune(device, row.name, row.value);
  return s;
}

}  // namespace

bool ComputeChromaTable(const ChromaTableSettings& settings, const OsThread* thread,
                        ChromaTable* table) {
  const Vibrance vibrance(settings);
  const SkinTone skinTone(settings);
  for (u32 cb = 0; cb < kSize; ++cb) {
    // Asked once for each Cb, so at most one row of 256 pairs delays a stop. The table is then
    // only partly new, and false keeps it from being uploaded.
    if (thread != nullptr && thread->IsStopRequested()) return false;
    for (u32 cr = 0; cr < kSize; ++cr) {
      Chroma color = {f32(cb), f32(cr)};
      if (settings.isVivid) color = vibrance.Apply(color);
      if (settings.changesSkin) color = skinTone.Apply(color);
      table->pairs[cb][cr][0] = TruncateTo<u8>(color.u);
      table->pairs[cb][cr][1] = TruncateTo<u8>(color.v);
    }
  }
  return true;
}

void CoefficientWorkItem::ReleaseResources(VideoDevice*) {
  worker_.WaitForExit();
  isDone_ = false;
  // An empty optional equals no settings, so the next Submit computes again in any case.
  settings_.reset();
  surface_.Release();
}

Result CoefficientWorkItem::Create(VideoDevice* device) {
  if (surface_.Get() != nullptr) return kResultOk;
  const Result result =
      surface_.Ensure(device, kSize, kSize, ResourceFormat::XX88, {.heapType = kHeapPreferAgp});
  if (result != kResultOk) return result;
  ComputeChromaTable({}, nullptr, &table_);
  CopyTable(device);
  return kResultOk;
}

Result CoefficientWorkItem::Submit(VideoDevice* device, bool vibrance, bool fleshTone) {
  const ChromaTableSettings settings = ReadSettings(*device, vibrance, fleshTone);
  if (settings_ == settings) return kResultOk;
  worker_.WaitForExit();
  settings_ = settings;
  // Cleared after the wait, because the old worker may still set it until it exits. A finished
  // table that was not copied is dropped too.
  isDone_ = false;
  const bool isStarted = isAsynchronous && worker_.Start([this] {
    isDone_ = ComputeChromaTable(*settings_, &worker_, &table_);
  });
  if (!isStarted) isDone_ = ComputeChromaTable(*settings_, nullptr, &table_);
  return kResultOk;
}

Result CoefficientWorkItem::CopyResults(VideoDevice* device) {
  if (!isDone_) return kResultOk;
  const Result result = CopyTable(device);
  // A failed copy leaves the flag set, so the next call tries again.
  isDone_ = result != kResultOk;
  return result;
}

Result CoefficientWorkItem::CopyTable(VideoDevice* device) {
  const Result result = surface_.Get()->Lock(device, 0);
  if (result != kResultOk) return result;
  const SurfaceBase& plane = *surface_.GetPlane();
  const u32 pitch = plane.GetPitchInFormat(SurfaceFormat::R8);
  for (u32 row = 0; row < kSize; ++row) {
    // Copied row by row, because the pitch may be larger than the 512 bytes of a row.
    std::memcpy(plane.cpuAddress + row * pitch, table_.pairs[row], sizeof(table_.pairs[row]));
  }
  return surface_.Get()->Unlock(device);
}

}  // namespace roz
