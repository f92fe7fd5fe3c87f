/*
 * Changes the colours of a picture in one GPU pass that takes source luma and chroma and writes
 * both target planes. Before it, Run brings the lookup tables up to date: the flesh tone table
 * from the enhancer, and the region tables from the records for vibrance or stretch. Prepare
 * creates the shared surfaces when they are not there. Switches and user choices are read anew for
 * each picture, while the region tables are rebuilt only when their records differ.
 */
#include "vp/processor/color/legacy_color_enhance.h"

#include <numbers>

#include "capability/featurestate/feature_state.h"
#include "compute/surface_views.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/processor/color/color_switches.h"

namespace roz {
namespace {

constexpr u32 kFilter = 44;  // for traces

}  // namespace

LegacyColorEnhance::LegacyColorEnhance() : pass_(kEnhanceColors, true) {}

void LegacyColorEnhance::ReleaseResources(VideoDevice*) {
  regions_.Release();
  fleshTone_.Release();
  fleshToneTable_.Release();
  white_.Release();
  pass_.Release();
}

Result LegacyColorEnhance::Prepare(VideoDevice* device) {
  // The white record's surface comes last, and a failure, even of its upload, releases everything,
  // so its presence means that all is ready.
  if (white_.Get() != nullptr) return kResultOk;
  Result result = regions_.Prepare(device);
  if (result == kResultOk) result = fleshToneTable_.Ensure(device, 256, 256, ResourceFormat::XX88);
  if (result == kResultOk) {
    result = white_.Ensure(device, sizeof(kWhiteRegion), 1, ResourceFormat::X8,
                           {.heapType = kHeapPreferLocal});
  }
  if (result == kResultOk) {
    result = WriteBuffer(device, white_.Get(), 0, &kWhiteRegion, sizeof(kWhiteRegion));
  }
  if (result != kResultOk) ReleaseResources(device);
  return result;
}

Result LegacyColorEnhance::Run(VideoDevice* device, VideoResource* to, VideoResource* from,
                               VideoResource* luma, const FloatRect& rect, FloatPoint) {
  SurfaceBase* const toLuma = GetFramePlane(to, 0);
  SurfaceBase* const toChroma = GetFramePlane(to, 1);
  // Luma may come from another resource than chroma; the area takes its size from the chroma's.
  SurfaceBase* const fromLuma = GetFramePlane(luma, 0);
  SurfaceBase* const fromChroma = GetFramePlane(from, 1);
  if (device == nullptr || toLuma == nullptr || toChroma == nullptr || fromLuma == nullptr ||
      fromChroma == nullptr) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  const FeatureState* const user = device->shell->featureState.get();
  const ColorSwitches switches(*device);
  const bool changesRegions = switches.vibrance || switches.stretch;
  const ColorArea area(*from, rect);

  Result result = Prepare(device);
  if (result == kResultOk && switches.fleshTone) {
    result = fleshTone_.Process(device, fleshToneTable_.GetPlane(), fromChroma, fromLuma, area,
                                user != nullptr ? user->GetFleshtoneStrengthNormalized() : 0);
  }
  if (result == kResultOk && changesRegions) {
    // Stretch wins when both are on. Build compares contents, so changing from one to the other
    // rebuilds the tables.
    result =
        regions_.Build(device, switches.stretch ? UpdateStretch(*device) : UpdateVibrance(*device));
  }
  if (result == kResultOk) {
    result = pass_.SetThreads(device, area.CountBlocksAcross(), area.CountBlocksDown());
  }
  if (result == kResultOk) {
    ConstantWords constants;
    // The area takes offsets 112 to 175 and 256 to 319, so the five values added here must stay
    // between them. The flags are needed because all surfaces are bound, whichever changes are on.
    area.AddTo(constants, 112, 256)
        .Add(176, u32(switches.fleshTone))
        .Add(192, u32(changesRegions))
        .Add(208, u32(switches.blueStretch))
        .Add(224, toChroma->GetPitchInFormat(SurfaceFormat::R32I))
        .Add(240, toLuma->GetPitchInFormat(SurfaceFormat::R32I));
    result = pass_.SetConstants(device, constants);
  }
  if (result == kResultOk) {
    result = pass_.Run(device, {toChroma, toLuma, fromChroma, fromLuma, fleshToneTable_.GetPlane(),
                                regions_.GetTable16(), regions_.GetTable32(), regions_.GetRecords(),
                                white_.GetPlane()});
  }
  if (result != kResultOk) ROZ_LOG(kLogColorEnhance);
  return result;
}

// --- What the user chose

const ColorRegions& LegacyColorEnhance::UpdateVibrance(const VideoDevice& device) {
  const FeatureState* const user = device.shell->featureState.get();
  const f32 level = Tune(device, ROZ_TWEAK("VibranceLevel"),
                         user != nullptr ? user->GetColorVibranceStrengthNormalized() : 0.0f);
  if (level == vibranceLevel_) return vibrance_;
  vibranceLevel_ = level;
  // A level of 0 gives a gain of 1, and a level of 1 gives 1.25.
  for (ColorRegionRecord& region : vibrance_) region.gain = level * 0.25f + 1;
  return vibrance_;
}

const ColorRegions& LegacyColorEnhance::UpdateStretch(const VideoDevice& device) {
  constexpr f32 kRadians = std::numbers::pi_v<f32> / 180;
  const FeatureState* const user = device.shell->featureState.get();
  // Without the user's choice the records stay as last set, and the gain tweak is not asked.
  if (user == nullptr || !user->GetChoices().colorStretch) return stretch_;
  f32 pairs[6][2] = {};
  user->GetColorStretchPairs(pairs[0]);
  for (u32 i = 0; i < stretch_.size(); ++i) {
    // Each pair is a hue shift in degrees and a gain in percent: 30 and 110 become about 0.524
    // radians and 1.1. The gain tweak has one name for all six regions, so it sets them alike.
    stretch_[i].hueShift = pairs[i][0] * kRadians;
    stretch_[i].gain = Tune(device, ROZ_TWEAK("ColorStretchGain"), pairs[i][1] * 0.01f);
  }
  return stretch_;
}

}  // namespace roz
