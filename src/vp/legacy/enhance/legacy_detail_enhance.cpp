/*
 * Takes the luma plane of one picture, removes artefacts from it where wanted, and sharpens it
 * into the luma plane of another. When an artefact is chosen, RemoveArtefacts maps it into work
 * surfaces and writes a corrected plane to clean_, which then replaces the source luma for the
 * rest of the run. EnhanceLuma sharpens that plane, or copies it when sharpening is off. A failing
 * step ends the run with its result. Chroma is not carried over by any step here.
 */
#include "vp/legacy/enhance/legacy_detail_enhance.h"

#include <algorithm>

#include "capability/debugtext/debug_text.h"
#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_core.h"
#include "capability/manager/cap_manager.h"
#include "compute/surface_views.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/picture_draws.h"
#include "shader/passes/pass_tuning.h"
#include "vp/enhance/common/enhance_support.h"
#include "vp/enhance/common/enhance_tweaks.h"

namespace roz {
namespace {

constexpr u32 kFilter = 8, kSharpening = 25;  // for traces

// From no strength over half of it to all of it.
struct Knots {
  f32 none, half, full;

  // Linear from none to half and from half to full, so the slope may change at 0.5. Knots{0.27,
  // 0.21, 0.1} give 0.27 - 0.06 * 0.5 = 0.24 at 0.25 and 0.21 - 0.11 * 0.5 = 0.155 at 0.75. The
  // strength is not clamped: beyond 0 to 1 the outer segments simply go on.
  f32 At(f32 strength) const {
    return strength <= 0.5f ? none + (half - none) * 2 * strength
                            : half + (full - half) * 2 * (strength - 0.5f);
  }
};

// Looks at the lowest bit only, so other mode bits of the feature don't count. Without a manager
// nothing is granted.
bool IsGranted(const VideoDevice& device, FeatureId feature) {
  const CapManager* const manager = device.GetCapManager();
  return manager != nullptr && (manager->QueryCurrentFeature(feature) & 1) != 0;
}

}  // namespace

void LegacyDetailEnhance::ReleaseResources(VideoDevice*) {
  for (WorkSurface* const surface : {&clean_, &noise_, &blocks_, &blockMap_}) surface->Release();
}

Result LegacyDetailEnhance::Run(VideoDevice* device, VideoResource* to, VideoResource* from,
                                const FloatRect& rect, FloatPoint point) {
  SurfaceBase* luma = KnvFindSurfacePlane(from, 0);
  // The order matters: the pictures are asked for their format only after both have given a luma
  // plane.
  if (device == nullptr || luma == nullptr || KnvFindSurfacePlane(to, 0) == nullptr ||
      !from->IsNv12Family() || !to->IsNv12Family()) {
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  const Artefacts artefacts = ChooseArtefacts(*device);
  if (artefacts.hasNoise || artefacts.hasBlocks) {
    // Up to here only the filter's own surfaces are written, so a failure leaves the output
    // untouched.
    const Result result = RemoveArtefacts(device, *from, luma, artefacts);
    if (result != kResultOk) {
      ROZ_LOG(kLogVideoProcess);
      return result;
    }
    // This plane has the width and height of the input, so the same rectangle applies to it.
    luma = clean_.GetPlane();
  }
  return EnhanceLuma(device, to, luma, rect, point);
}

// --- Artefacts

// Newer families have other filters for them.
LegacyDetailEnhance::Artefacts LegacyDetailEnhance::ChooseArtefacts(
    const VideoDevice& device) const {
  // With both flags false, Run goes straight to EnhanceLuma and the work surfaces are not needed.
  if (!HasEnhancePrograms(device, EnhanceStage::ArtefactRemoval)) return {};
  const CapManager* const manager = device.GetCapManager();
  const CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  const bool isModern = core != nullptr && core->IsModernPlatform();
  // On a modern platform the grant is not enough: the tweak, off by default, has to ask for the
  // filter too. Elsewhere, or without a core to ask, the grant alone decides.
  const auto choose = [&](FeatureId feature, const char* name) {
    return IsGranted(device, feature) && (!isModern || Tune(device, name, false));
  };
  return {.hasNoise = choose(FeatureId::MosquitoNR, kTweakPlainMosquito),
          .hasBlocks = choose(FeatureId::DeBlocking, kTweakPlainBlocks)};
}

Result LegacyDetailEnhance::RemoveArtefacts(VideoDevice* device, const VideoResource& from,
                                            SurfaceBase* luma, const Artefacts& artefacts) {
  const struct {
    WorkSurface& surface;
    u32 divisor;
    ResourceFormat format;
  } surfaces[] = {{noise_, 2, ResourceFormat::NV12},
                  {clean_, 1, ResourceFormat::NV12},
                  {blocks_, 8, ResourceFormat::XRGB8888},
                  {blockMap_, 8, ResourceFormat::NV12}};
  // All four are made even if one kind of artefact is chosen, because RunShaderOp33 gets planes of
  // both maps in any case. The lower bound of 1 keeps tiny pictures from asking for an empty
  // surface: a width of 6 gives 6 / 8 = 0, hence 1.
  for (const auto& [surface, divisor, format] : surfaces) {
    const Result result = surface.Ensure(device, std::max(from.width / divisor, 1u),
                                         std::max(from.height / divisor, 1u), format);
    if (result != kResultOk) return result;
  }

  const auto tune = [&](const char* name, f32 value) { return Tune(*device, name, value); };
  const FeatureState* const user = device->shell->featureState.get();
  const f32 strength = tune(ROZ_TWEAK("MosquitoStrength"),
                            user != nullptr ? user->GetMosquitoNoiseStrengthNormalized() : 0);
  const f32 blockStrength = user != nullptr ? user->GetDeblockingStrengthNormalized() : 0;
  SurfaceBase *const noise = noise_.GetPlane(), *const blockMap = blockMap_.GetPlane();

  Result result = kResultOk;
  if (artefacts.hasNoise) {
    result = RunShaderOp34(device, noise, luma,
                           tune(ROZ_TWEAK("MosquitoA"), Knots{0.27f, 0.21f, 0.1f}.At(strength)),
                           tune(ROZ_TWEAK("MosquitoB"), Knots{0.01f, 0.03f, 0.05f}.At(strength)));
    if (result == kResultOk) {
      // Works in place on the noise map. MosquitoC falls from 3 to 0 at half strength and stays
      // there; at 0.25 it is 3 - 3 * 0.5 = 1.5.
      result = RunShaderOp35(device, noise, noise,
                             tune(ROZ_TWEAK("MosquitoC"), Knots{3, 0, 0}.At(strength)),
                             tune(ROZ_TWEAK("MosquitoD"), 0.67f));
    }
  }
  if (artefacts.hasBlocks) {
    // The result may still hold a failure of the noise passes; then the block passes are skipped
    // and it is returned below.
    if (result == kResultOk) result = RunShaderOp66(device, blocks_.GetPlane(), luma);
    if (result == kResultOk) {
      result = RunShaderOp67(device, blockMap, blocks_.GetPlane(),
                             tune(ROZ_TWEAK("BlockingStrength"), blockStrength * 0.2f));
    }
  }
  if (result != kResultOk) return result;
  // A map whose passes were not run holds old contents or none, so its weight goes in as 0.
  return RunShaderOp33(
      device, clean_.GetPlane(), luma, noise, blockMap,
      {.threshold = 0.005f,
       .decay = tune(ROZ_TWEAK("MosquitoDecay"), Knots{0.005f, 0.04f, 0.09f}.At(strength)),
       .mosquito = artefacts.hasNoise ? tune(ROZ_TWEAK("MosquitoWeight"), 1) : 0,
       .mosquitoLimit = tune(ROZ_TWEAK("MosquitoLimit"), 0),
       .blocking = artefacts.hasBlocks ? tune(ROZ_TWEAK("BlockingWeight"), 1) : 0,
       .blockingLimit = tune(ROZ_TWEAK("BlockingLimit"), 0)});
}

// --- Details

Result LegacyDetailEnhance::EnhanceLuma(VideoDevice* device, VideoResource* to, SurfaceBase* luma,
                                        const FloatRect& pictureRect, FloatPoint picturePoint) {
  constexpr f32 kMostStrength = 4;
  const FilterProfileScope scope(device, kSharpening);
  SurfaceBase* const toLuma = KnvFindSurfacePlane(to, 0);
  const FloatRect rect = toLuma->ScaleRectToSurface(pictureRect);
  const FloatPoint point = toLuma->ScaleSizeToSurface(picturePoint);
  // The target has the size of the source rectangle, so nothing is scaled: 20 to 84 put at 100
  // ends at 100 + 84 - 20 = 164.
  const f32 right = point.x + rect.right - rect.left, bottom = point.y + rect.bottom - rect.top;
  // Copies from a given left edge to the right border over the full height. It serves both for the
  // whole rectangle and for the strip that sharpening leaves over.
  const auto copy = [&](f32 left, f32 fromLeft) {
    const FloatRect toRect = {left, point.y, right, bottom};
    const FloatRect fromRect = {fromLeft, rect.top, rect.right, rect.bottom};
    return device->surfaceBlitter->ConvertSurfaceRect(device, toLuma, luma, &toRect, &fromRect);
  };
  // The plane copied here may be the corrected one, so artefacts can be removed without
  // sharpening.
  if (!Tune(*device, ROZ_TWEAK("LegacyDetail"), IsGranted(*device, FeatureId::DetailEnhancement))) {
    return copy(point.x, rect.left);
  }

  const FeatureState* const user = device->shell->featureState.get();
  const f32 level = Tune(*device, ROZ_TWEAK("LegacyDetailStrength"),
                         user != nullptr ? user->GetDetailStrengthNormalized() : 0.0f);
  const Result result =
      DetailEnhancePass().Render(device, toLuma, luma, rect, point, kMostStrength * level);
  DrawDebugText(device, to, "Legacy Detail Enhancement", 10, 10, 0xFA8072, 0xFFFFFFFF);

  // It writes whole elements of four pixels. What is left at the right is copied.
  constexpr i32 kPixels = 4;
  const auto getElement = [](f32 x) { return TruncateTo<i32>(x) / kPixels; };
  if (result != kResultOk || TruncateTo<i32>(rect.right - rect.left) % kPixels == 0) return result;
  const i32 last = getElement(rect.right);
  // For 0 to 70 put at 100, the last element is 70 / 4 = 17, so the source strip starts at 17 * 4
  // = 68. The target strip starts at (25 + 17 - 0) * 4 = 168 and ends at 170: two pixels are
  // copied.
  return copy(f32((getElement(point.x) + last - getElement(rect.left)) * kPixels),
              f32(last * kPixels));
}

}  // namespace roz
