#include <algorithm>
#include <cmath>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_core.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/color_conversion.h"
#include "decode/factory_object_holder.h"
#include "gpu/family/gpu_family_factory.h"
#include "gpu/family/processing_object_cache.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/passes/pass_tuning.h"
#include "vp/convert/chroma_lut_filter.h"
#include "vp/enhance/adaptivity/ha_container.h"
#include "vp/enhance/common/surface_copy.h"
#include "vp/enhance/detail_enhance_v2.h"
#include "vp/enhance/mnr_filter_v1.h"
#include "vp/enhance/motion/frc_base.h"
#include "vp/kernels/gamma_pass.h"
#include "vp/legacy/color/legacy_color_enhance.h"
#include "vp/legacy/contrast/dynamic_contrast_filter.h"
#include "vp/legacy/contrast/histogram_contrast_filter.h"
#include "vp/legacy/enhance/chroma_corrector_filter.h"
#include "vp/legacy/enhance/legacy_detail_enhance.h"
#include "vp/legacy/enhance/multi_scale_detail_filter.h"
#include "vp/legacy/enhance/temporal_denoise_filter.h"
#include "vp/legacy/k100_frame.h"
#include "vp/legacy/stabilisation/camera_shake_filter.h"
#include "vp/scale/scaling_operation.h"

// The enhancement of a picture in NV12: noise, colours, blocks and mosquito noise, chroma, details,
// contrast with gamma, and in the end either stabilisation or frames between frames. Many filters
// write only luma or only chroma; the other plane is copied beside them. One that fails ends it
// all.
namespace roz {
namespace {

// Filters write whole elements of four samples.
f32 AlignUp(f32 left) {
  const i32 column = TruncateTo<i32>(left);
  return column % 4 != 0 ? f32((column + 3) & ~3) : left;
}

FloatRect MoveTo(const FloatRect& rect, FloatPoint point) {
  return {point.x, point.y, point.x + rect.right - rect.left, point.y + rect.bottom - rect.top};
}

// Makes a filter when it is first needed.
template <typename T>
T* Require(std::unique_ptr<T>* filter, VideoDevice* device,
           std::unique_ptr<T> (GpuFamilyFactory::*create)()) {
  if (*filter == nullptr) *filter = (device->shell->factory.get()->*create)();
  if (*filter == nullptr) ROZ_LOG(kLogVideoProcess);
  return filter->get();
}

}  // namespace

struct K100VideoProcess::Chain {
  Frame& frame;
  VideoResource *output, *source;
  FloatRect from;    // the picture in the source
  FloatPoint point;  // and its corner in what the stages write

  bool isHistoryOn = false, isNewFrame = true;
  VideoResource *newest = nullptr, *older = nullptr;  // frames of the history

  bool hasStages = false;
  VideoResource* stagesTo = nullptr;
  VideoResource *contrastFrom = nullptr, *contrastTo = nullptr;
  VideoResource* shakeFrom = nullptr;

  Picture result;  // so far

  FloatRect GetPlaced() const { return MoveTo(from, point); }
};

// --- All of it

Result K100VideoProcess::RunEnhancement(Frame& frame, VideoResource* to, Picture* picture) {
  if (decision_.HasAny()) {
    if (to == nullptr) {
      const u32 use = decision_.frameRateVersion != 0                      ? kConvertedRate
                      : decision_.stabilises                               ? kStabilised
                      : decision_.raisesContrast || decision_.appliesGamma ? kBeforeContrast
                                                                           : kFirstStage;
      to = EnsureWorkSurface(frame, use, *frame.main->surface);
    }
    if (to == nullptr) return kResultFailed;
    const Result result = RunFilterChain(frame, to, picture);
    if (result != kResultOk) return result;
  }
  return sharpensEnlarged_ ? RunPostFilter(frame, picture) : kResultOk;
}

Result K100VideoProcess::RunFilterChain(Frame& frame, VideoResource* to, Picture* picture) {
  VideoResource* const source = picture->surface;
  const bool areNv12 = to->IsNv12Family() && source->IsNv12Family();
  if (!areNv12 && to->format != source->format) return kResultFailed;

  Chain chain{frame, to, source, picture->rect, {AlignUp(picture->rect.left), picture->rect.top}};
  chain.result = *picture;
  chain.hasStages = decision_.HasStage();
  Result result = PushHistory(chain);
  if (result == kResultOk) result = ChooseSurfaces(chain);
  if (result == kResultOk && chain.hasStages) result = RunStages(chain);
  if (result == kResultOk && chain.contrastTo != nullptr && chain.isNewFrame) {
    result = RunContrast(chain);
  }
  if (result == kResultOk && decision_.stabilises) {
    result = RunCameraShake(chain);
  } else if (result == kResultOk && chain.isHistoryOn) {
    const StreamDesc& request = frame.request;
    result = frameRate_->Render(frame.device, &history_, to, chain.older, chain.result.rect,
                                request.cadenceType, request.cadencePhase, request.frcValue);
    chain.result.surface = to;
  }
  if (result != kResultOk) {
    ROZ_LOG(kLogVideoProcess);
    return result;
  }
  *picture = chain.result;
  return kResultOk;
}

// --- Where the stages read and write

// Frames that come between others are made from those before them.
Result K100VideoProcess::PushHistory(Chain& chain) {
  VideoDevice* const device = chain.frame.device;
  const StreamDesc& request = chain.frame.request;
  const u32 type = request.cadenceType, phase = request.cadencePhase;
  chain.isHistoryOn = decision_.frameRateVersion != 0 && frameRate_ != nullptr;
  const bool hasCadence = chain.isHistoryOn && type != 0 && phase != 0;
  const bool keepsHistory = Tune(*device, ROZ_TWEAK("KeepFrameHistory"), true);
  if (frameRate_ != nullptr && (!hasCadence || (request.discontinuityMark && !keepsHistory))) {
    frameRate_->Reset();
  }
  if (!chain.isHistoryOn) {
    history_.Reset();
    return kResultOk;
  }
  if (!hasCadence) frameRate_->SetEnabled(false);
  chain.isNewFrame =
      !hasCadence || history_.GetCount() == 0 || frameRate_->IsNewFramePhase(type, phase);
  const Result result = history_.Push(device, *chain.source, chain.isNewFrame);
  chain.newest = history_.GetSurface(0);
  chain.older = history_.GetFrameSurface(-i32(frameRate_->GetFrameDelay(type)));
  chain.hasStages = chain.hasStages && chain.isNewFrame;
  return result;
}

Result K100VideoProcess::ChooseSurfaces(Chain& chain) {
  Frame& frame = chain.frame;
  const bool hasContrast = decision_.raisesContrast || decision_.appliesGamma;
  VideoResource* const last = chain.newest != nullptr ? chain.newest : chain.output;
  if (decision_.stabilises) {
    VideoResource* const work =
        chain.hasStages || hasContrast
            ? EnsureWorkSurface(frame, hasContrast ? kBeforeContrast : kFirstStage, *chain.source)
            : chain.source;
    if (work == nullptr) return kResultFailed;
    if (chain.hasStages) chain.stagesTo = work;
    if (hasContrast) {
      chain.contrastFrom = chain.hasStages ? work : chain.source;
      chain.contrastTo = work;
    }
    chain.shakeFrom = work;
    return kResultOk;
  }

  // Straight to its place in the target.
  const FloatRect& to = frame.main->destination;
  const bool isInPlace = chain.output == frame.target && HaveSameSize(chain.from, to);
  const FloatPoint place = isInPlace ? FloatPoint{to.left, to.top} : chain.point;
  if (hasContrast) {
    chain.contrastTo = last;
    chain.contrastFrom = chain.source;
    if (chain.hasStages) {
      chain.stagesTo = isInPlace ? EnsureWorkSurface(frame, kFirstStage, *chain.source) : last;
      if (chain.stagesTo == nullptr) return kResultFailed;
      chain.contrastFrom = chain.stagesTo;
    }
    return kResultOk;
  }
  if (chain.hasStages) {
    chain.stagesTo = last;
    chain.point = place;
    return kResultOk;
  }
  // Nothing changes the picture, but the next frames may need it.
  if (!chain.isHistoryOn || !chain.isNewFrame) return kResultOk;
  return CopySurface(frame.device, chain.source, chain.newest);
}

Result K100VideoProcess::CopyPlane(const Chain& chain, u32 index, const Picture& to,
                                   const Picture& from) {
  const SurfacePlanes* const toFrame = to.surface->GetPlaneSet(kFrame);
  const SurfacePlanes* const fromFrame = from.surface->GetPlaneSet(kFrame);
  if (toFrame == nullptr || fromFrame == nullptr) return kResultFailed;
  SurfaceBase *const toPlane = toFrame->GetPlane(index), *const fromPlane =
                                                             fromFrame->GetPlane(index);
  const FloatRect toRect = toPlane->ScaleRectToSurface(to.rect);
  const FloatRect fromRect = fromPlane->ScaleRectToSurface(from.rect);
  return chain.frame.device->surfaceBlitter->ConvertSurfaceRect(chain.frame.device, toPlane,
                                                                fromPlane, &toRect, &fromRect);
}

// --- Single pictures

Result K100VideoProcess::RunStages(Chain& chain) {
  Frame& frame = chain.frame;
  VideoDevice* const device = frame.device;
  VideoResource *const source = chain.source, *const to = chain.stagesTo;
  const FloatRect& rect = chain.from;
  const Picture original = {source, rect}, placed = {to, chain.GetPlaced()};
  const bool changesColors = decision_.changesColors || decision_.usesColorTable;
  const bool isAdaptive = decision_.isAdaptive, removesNoise = decision_.removesScaledNoise;
  Result result = kResultOk;

  // Each stage writes to `to` unless details come after it.
  VideoResource* luma = source;
  if (decision_.denoises) {
    luma = EnsureWorkSurface(frame, kFirstStage, *source);
    TemporalDenoiseFilter* const filter =
        Require(&denoise_, device, &GpuFamilyFactory::CreateTemporalDenoiseFilter);
    if (luma == nullptr || filter == nullptr) return kResultFailed;
    result = filter->Run(device, *estimators_, luma, source, stabilization_);
    if (result != kResultOk) return result;
  }
  VideoResource *current = luma, *previous = source;
  if (isAdaptive || removesNoise) current = to;
  if (isAdaptive && decision_.sharpens) current = EnsureWorkSurface(frame, kAdaptive, *source);
  if (removesNoise && decision_.sharpens) {
    previous = current;
    current = EnsureWorkSurface(frame, kWithoutMosquitoes, *source);
  }
  // The filters may write to the intermediate picture, but not to the application's own.
  const bool isBorrowed = source == frame.main->surface;
  if (isBorrowed && isAdaptive && removesNoise && !decision_.sharpens) {
    previous = EnsureWorkSurface(frame, kWithoutMosquitoes, *source);
  }
  // Colours change in place; a picture that goes elsewhere does so afterwards.
  const bool movesColors =
      changesColors && !isAdaptive && chain.point != FloatPoint{rect.left, rect.top};
  VideoResource* colored = source;
  if (changesColors) {
    colored = isAdaptive || movesColors ? EnsureWorkSurface(frame, kAdaptive, *source) : to;
  }
  if (current == nullptr || previous == nullptr || colored == nullptr) return kResultFailed;
  VideoResource* const first = !decision_.denoises ? source : changesColors ? colored : luma;

  if (isAdaptive) {
    HaContainer* const filter = Require(&adaptivity_, device, &GpuFamilyFactory::CreateHaContainer);
    if (filter == nullptr) return kResultFailed;
    result = filter->Analyze(device, source, rect, chain.point, decision_.removesBlocks,
                             decision_.removesMosquitoNoise, decision_.removesFalseContours);
  }
  if (result == kResultOk && changesColors) result = RunColors(chain, colored, luma);
  for (u32 plane = 0; plane < 2 && result == kResultOk && movesColors; ++plane) {
    result = CopyPlane(chain, plane, placed, {colored, rect});
  }
  if (result == kResultOk && isAdaptive) {
    if (!removesNoise) previous = current;
    result = adaptivity_->Render(device, previous, to, first, colored, rect, chain.point);
  }
  if (result == kResultOk && removesNoise) {
    MnrFilterV1* const filter =
        Require(&mosquitoNoise_, device, &GpuFamilyFactory::CreateMnrFilterV1);
    if (filter == nullptr) return kResultFailed;
    result = filter->Process(device, current, isAdaptive ? previous : first);
  }

  if (result == kResultOk && decision_.correctsChroma) {
    // Stages before it may have left their chroma elsewhere.
    const bool isInTarget = changesColors || isAdaptive;
    if (current == source && isInTarget && isBorrowed) {
      current = EnsureWorkSurface(frame, kWithoutMosquitoes, *source);
      if (current == nullptr) return kResultFailed;
      result = CopyPlane(chain, 0, {current, rect}, original);
    }
    if (current == to && !isInTarget) {
      result = CopyPlane(chain, 1, placed, original);
    } else if (result == kResultOk && current != to && (current != source || isInTarget)) {
      result = CopyPlane(chain, 1, {current, rect}, isInTarget ? placed : original);
    }
    if (result == kResultOk) result = RunChromaCorrector(chain, current);
    if (result == kResultOk && !changesColors && !isAdaptive && !removesNoise &&
        !decision_.sharpens) {
      result = CopyPlane(chain, 0, placed, original);
    }
  }
  if (result == kResultOk && decision_.sharpens) result = RunDetail(chain, current);
  if (result == kResultOk && !changesColors && !isAdaptive && !decision_.correctsChroma) {
    result = CopyPlane(chain, 1, placed, original);
  }
  chain.result = placed;
  return result;
}

Result K100VideoProcess::RunColors(Chain& chain, VideoResource* to, VideoResource* luma) {
  VideoDevice* const device = chain.frame.device;
  FloatRect rect = chain.from;  // in whole elements
  rect.right = AlignUp(rect.right);
  if (TruncateTo<i32>(rect.left) % 4 != 0) rect.left = AlignUp(rect.left) - 4;
  const FloatPoint point = {rect.left, rect.top};
  if (decision_.usesColorTable) {
    ChromaLutFilter* const filter =
        Require(&colorTable_, device, &GpuFamilyFactory::CreateChromaLutFilter);
    return filter != nullptr ? filter->Execute(device, to, chain.source, luma, rect, point)
                             : kResultFailed;
  }
  LegacyColorEnhance* const filter =
      Require(&colorEnhance_, device, &GpuFamilyFactory::CreateLegacyColorEnhance);
  return filter != nullptr ? filter->Run(device, to, chain.source, luma, rect, point)
                           : kResultFailed;
}

Result K100VideoProcess::RunChromaCorrector(Chain& chain, VideoResource* from) {
  VideoDevice* const device = chain.frame.device;
  ChromaCorrectorFilter* const filter =
      Require(&chromaCorrector_, device, &GpuFamilyFactory::CreateChromaCorrectorFilter);
  return filter != nullptr ? filter->Execute(device, chain.stagesTo, from, chain.from)
                           : kResultFailed;
}

Result K100VideoProcess::RunDetail(Chain& chain, VideoResource* from) {
  VideoDevice* const device = chain.frame.device;
  if (decision_.sharpensByRange) {
    DetailEnhanceV2* const filter =
        Require(&detail_, device, &GpuFamilyFactory::CreateDetailEnhanceV2);
    return filter != nullptr
               ? filter->Process(device, chain.stagesTo, from, chain.GetPlaced(), chain.from)
               : kResultFailed;
  }
  LegacyDetailEnhance* const filter = objects_->GetDetailEnhance(device);
  return filter != nullptr ? filter->Run(device, chain.stagesTo, from, chain.from, chain.point)
                           : kResultFailed;
}

Result K100VideoProcess::RunContrast(Chain& chain) {
  Frame& frame = chain.frame;
  VideoDevice* const device = frame.device;
  const FloatRect& to = frame.main->destination;
  if (chain.output == frame.target && HaveSameSize(chain.from, to)) {
    chain.point = {to.left, to.top};
  }
  const f32 strength = Tune(*device, ROZ_TWEAK("ContrastStrength"), 1.0f);
  const CapManager* const manager = device->GetCapManager();
  const bool isModern =
      Tune(*device, ROZ_TWEAK("ModernContrast"), manager->GetCore()->IsModernPlatform());
  const auto run = [&](auto* filter) {
    return filter != nullptr
               ? filter->Run(device, chain.contrastTo, chain.source, chain.contrastFrom,
                             chain.result.rect, frame.main->source2, chain.point,
                             decision_.raisesContrast, decision_.appliesGamma, strength)
               : kResultFailed;
  };
  const Result result =
      isModern ? run(Require(&contrast_, device, &GpuFamilyFactory::CreateDynamicContrastFilter))
               : run(Require(&histogramContrast_, device,
                             &GpuFamilyFactory::CreateHistogramContrastFilter));
  chain.result = {chain.contrastTo, chain.GetPlaced()};
  if (result != kResultOk || !isModern || !decision_.appliesGamma) return result;

  // On top of it, and not necessary.
  if (GammaPass* const gamma = Require(&gamma_, device, &GpuFamilyFactory::CreateGammaPass)) {
    const FeatureState* const state = device->shell->featureState.get();
    const f32 level = Tune(*device, ROZ_TWEAK("ChainGamma"),
                           state != nullptr ? state->GetStaticGammaNormalized() : 0.0f);
    gamma->Apply(device, chain.contrastTo, 1 / (3 * level + 0.5f), frame.request, chain.contrastTo);
  }
  return kResultOk;
}

// --- Several pictures

// Where the motion is measured late, the transforms of the frame before are used.
Result K100VideoProcess::RunCameraShake(Chain& chain) {
  VideoDevice* const device = chain.frame.device;
  CameraShakeFilter* const filter =
      Require(&cameraShake_, device, &GpuFamilyFactory::CreateCameraShakeFilter);
  if (filter == nullptr) return kResultFailed;
  const bool isLate =
      Tune(*device, ROZ_TWEAK("ShakeOneFrameLate"), device->GetCapManager()->IsAnyFeatureInMode4());
  const bool isValid = stabilization_.AreTransformsUsable();
  StabilizationParams used = stabilization_;
  if (isLate && isValid) {
    if (isLastStabilizationValid_) used = lastStabilization_;
    lastStabilization_ = stabilization_;
  }
  isLastStabilizationValid_ = isValid;
  const Result result = filter->Run(device, chain.output, chain.shakeFrom, chain.result.rect, used,
                                    chain.frame.request);
  chain.result.surface = chain.output;
  return result;
}

// --- Enlarged pictures

// Sharpens a picture at the size at which it will be seen, unless that is enormous.
Result K100VideoProcess::RunPostFilter(Frame& frame, Picture* picture) {
  constexpr u32 kWidest = 5376, kHighest = 3328;
  VideoDevice* const device = frame.device;
  MultiScaleDetailFilter* const filter =
      Require(&postFilter_, device, &GpuFamilyFactory::CreateMultiScaleDetailFilter);
  if (filter == nullptr) return kResultFailed;

  const FloatRect from = picture->rect, &to = frame.main->destination;
  const f32 fromWidth = from.right - from.left, fromHeight = from.bottom - from.top;
  if (IsEmpty(from)) return kResultFailed;
  const u32 width = TruncateTo<u32>(to.right - to.left),
            height = TruncateTo<u32>(to.bottom - to.top);
  const u32 alignedWidth = (width + 3) & ~3u;
  const bool isEnormous = (f32(alignedWidth) > fromWidth && alignedWidth > kWidest) ||
                          (to.bottom - to.top > fromHeight && height > kHighest);
  if (!AreEqual(from, to) && !isEnormous) {
    WorkSurface& surface = surfaces_[kEnlarged];
    Result result = EnsureResource(frame, &surface, alignedWidth, height, *picture->surface);
    if (result != kResultOk) return result;
    VideoResource* const enlarged = surface.Get();
    const FloatRect rect = FloatRect::FromSize(width, height);
    const bool isNv12 = picture->surface->IsNv12Family() && enlarged->IsNv12Family();
    if (isNv12 && !HaveSameSize(from, to)) {
      ScalingOperation* const scaling = GetScalingOperation(device);
      if (scaling == nullptr) return kResultFailed;
      const i32 taps = Tune(*device, ROZ_TWEAK("PostFilterTaps"), -1);
      result = scaling->SelectScaler(device, enlarged, picture->surface, rect, from,
                                     taps == 0 || taps == 1 ? -1 : taps);
    } else if (!TryScaledConversion(frame, enlarged, *picture, rect)) {
      result = frame.Blt(enlarged, picture->surface, rect, from);
    }
    if (result != kResultOk) return result;
    *picture = {enlarged, rect};
  }
  const FloatRect& seen = picture->rect;
  const f32 scale =
      std::max((seen.bottom - seen.top) / fromHeight, (seen.right - seen.left) / fromWidth);
  return filter->Run(device, picture->surface, scale, frame.main->format.color.range);
}

}  // namespace roz
