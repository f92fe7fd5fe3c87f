#include "vp/scale/multi_stage_shader_pass.h"

#include <cmath>
#include <numbers>
#include <utility>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_draws.h"

namespace roz {
namespace {

constexpr u32 kFilter = 27;  // for traces
constexpr u32 kPhases = 64, kTaps = 6;

// By stage and direction, for the gain, the middle and the highest frequencies.
constexpr const char* kWeightNames[2][2][3] = {
    {{ROZ_TWEAK("DownscaleFirstHorizontalGain"), ROZ_TWEAK("DownscaleFirstHorizontalMiddle"),
      ROZ_TWEAK("DownscaleFirstHorizontalHighest")},
     {ROZ_TWEAK("DownscaleFirstVerticalGain"), ROZ_TWEAK("DownscaleFirstVerticalMiddle"),
      ROZ_TWEAK("DownscaleFirstVerticalHighest")}},
    {{ROZ_TWEAK("DownscaleLastHorizontalGain"), ROZ_TWEAK("DownscaleLastHorizontalMiddle"),
      ROZ_TWEAK("DownscaleLastHorizontalHighest")},
     {ROZ_TWEAK("DownscaleLastVerticalGain"), ROZ_TWEAK("DownscaleLastVerticalMiddle"),
      ROZ_TWEAK("DownscaleLastVerticalHighest")}}};

f32 GetWidth(const FloatRect& rect) { return rect.right - rect.left; }
f32 GetHeight(const FloatRect& rect) { return rect.bottom - rect.top; }

bool TakesFormats(const VideoResource& to, const VideoResource& from) {
  return from.format == ResourceFormat::NV12 &&
         (to.format == ResourceFormat::NV12 || to.format == ResourceFormat::YV12 ||
          to.format == ResourceFormat::YUY2);
}

struct FilterWeights {
  f32 gain, middle, highest;
};

// `phase` counts 64ths of a pixel. The second half mirrors the first.
f32 GetTap(const FilterWeights& weights, u32 phase, u32 tap) {
  if (phase > kPhases / 2) return GetTap(weights, kPhases - phase, kTaps - 1 - tap);
  const f64 x = (f64(tap) - 2 - f64(phase) / kPhases) * std::numbers::pi / 3;
  const auto [gain, middle, highest] = weights;
  return f32((gain + (gain + middle) * std::cos(x) + (middle + highest) * std::cos(2 * x) +
              highest * std::cos(3 * x)) /
             6);
}

// Texels of four taps in one row, those with the other two in the next.
void WriteTaps(const SurfaceBase& table, u32 firstRow, const FilterWeights& weights) {
  const u32 rowBytes = table.pitch * table.bytesPerElement;
  for (u32 phase = 0; phase < kPhases; ++phase) {
    for (u32 tap = 0; tap < kTaps; ++tap) {
      u8* const row = table.cpuAddress + (firstRow + tap / 4) * rowBytes;
      reinterpret_cast<f32*>(row)[4 * phase + tap % 4] = GetTap(weights, phase, tap);
    }
  }
}

}  // namespace

MultiStageShaderPass::~MultiStageShaderPass() {
  for (const Stage& stage : {first_, last_}) {
    if (stage.picture != nullptr || stage.coefficients != nullptr) ROZ_LOG(kLogScaling);
  }
}

void MultiStageShaderPass::ReleaseResources(VideoDevice* device) {
  for (Stage* const stage : {&first_, &last_}) {
    if (stage->picture != nullptr) device->DestroyResource(stage->picture);
    if (stage->coefficients != nullptr) device->DestroyResource(stage->coefficients);
    *stage = {};
  }
}

Result MultiStageShaderPass::Run(VideoDevice* device, VideoResource* to, VideoResource* from,
                                 const FloatRect& toRect, const FloatRect& fromRect, u32 rotation) {
  const FilterProfileScope scope(device, kFilter);
  if (!TakesFormats(*to, *from)) return kResultFailed;
  const bool hasExtents = GetWidth(toRect) >= 1 && GetHeight(toRect) >= 1 &&
                          GetWidth(fromRect) >= 1 && GetHeight(fromRect) >= 1;
  if (!hasExtents) return kResultFailed;
  const Result result = Prepare(device, {fromRect, toRect, rotation}, from->protectedContent);
  if (result != kResultOk) {
    ReleaseResources(device);
    return result;
  }
  return RunStages(device, to, from, toRect, fromRect, rotation);
}

// --- Pictures and filters

// Filters go along the sides of the source. The last stage turns the picture.
Result MultiStageShaderPass::Prepare(VideoDevice* device, const PicturePlace& place,
                                     bool isProtected) {
  const f32 width = GetWidth(place.from), height = GetHeight(place.from);
  const FloatPoint size = place.GetScaledSize();
  const bool haveChanged = ChooseParameters(*device, width / size.x, height / size.y);
  Result result =
      CreatePicture(device, &last_, GetWidth(place.to), GetHeight(place.to), isProtected);
  if (result == kResultOk) result = FillCoefficients(device, &last_, haveChanged);
  if (result != kResultOk) return result;

  if (!horizontal_.needsTwoStages && !vertical_.needsTwoStages) {
    if (first_.picture != nullptr) device->DestroyResource(first_.picture);
    first_.picture = nullptr;
    return kResultOk;
  }
  result = CreatePicture(device, &first_, width / horizontal_.firstFactor,
                         height / vertical_.firstFactor, isProtected);
  return result == kResultOk ? FillCoefficients(device, &first_, haveChanged) : result;
}

bool MultiStageShaderPass::ChooseParameters(const VideoDevice& device, f32 horizontalFactor,
                                            f32 verticalFactor) {
  if (horizontalFactor == horizontalFactor_ && verticalFactor == verticalFactor_) return false;
  horizontalFactor_ = horizontalFactor;
  verticalFactor_ = verticalFactor;
  horizontal_ = GetScalerParameters(horizontalFactor);
  vertical_ = GetScalerParameters(verticalFactor);
  if (Tune(device, ROZ_TWEAK("DownscaleSoftBelowFactor"), 1.843f) > vertical_.factor) {
    vertical_.lastHighest = 0.1f;
    vertical_.sharpening = 0;
  }
  return true;
}

Result MultiStageShaderPass::CreatePicture(VideoDevice* device, Stage* stage, f32 width, f32 height,
                                           bool isProtected) {
  if (stage->picture != nullptr) {
    const bool fits = stage->width == width && stage->height == height &&
                      stage->picture->protectedContent == isProtected;
    if (fits) return kResultOk;
    device->DestroyResource(stage->picture);
    stage->picture = nullptr;
  }
  stage->width = width;
  stage->height = height;
  return device->CreateResource(&stage->picture, TruncateTo<u32>(width), TruncateTo<u32>(height),
                                ResourceFormat::NV12,
                                {.flags = isProtected ? kCreateProtected : kCreateHeapGiven});
}

Result MultiStageShaderPass::FillCoefficients(VideoDevice* device, Stage* stage, bool haveChanged) {
  if (stage->coefficients == nullptr) {
    const Result result =
        device->CreateResource(&stage->coefficients, kPhases, 4, ResourceFormat::X32B32G32R32F,
                               {.heapType = kHeapPreferLocal, .flags = kCreateHeapGiven});
    if (result != kResultOk) return result;
  } else if (!haveChanged) {
    return kResultOk;
  }

  const bool isLast = stage == &last_;
  const Result result = stage->coefficients->Lock(device, 0);
  if (result != kResultOk) return result;
  for (u32 direction = 0; direction < 2; ++direction) {
    const ScalerParameters& parameters = direction == 0 ? horizontal_ : vertical_;
    const char* const(&names)[3] = kWeightNames[isLast][direction];
    const f32 middle = isLast ? parameters.lastMiddle : parameters.firstMiddle;
    const f32 highest = isLast ? parameters.lastHighest : parameters.firstHighest;
    WriteTaps(*GetFramePlane(stage->coefficients, 0), 2 * direction,
              {Tune(*device, names[0], 1.0f), Tune(*device, names[1], middle),
               Tune(*device, names[2], highest)});
  }
  stage->coefficients->Unlock(device);
  return kResultOk;
}

// --- Draws

// A picture on its way through the stages.
struct MultiStageShaderPass::Input {
  SurfaceBase *luma, *chroma;
  FloatRect rect, chromaRect;

  Input(VideoResource* picture, const FloatRect& rect)
      : luma(GetFramePlane(picture, 0)),
        chroma(GetFramePlane(picture, 1)),
        rect(rect),
        chromaRect(chroma->ScaleRectToSurface(rect)) {}
};

Result MultiStageShaderPass::RunStages(VideoDevice* device, VideoResource* to, VideoResource* from,
                                       const FloatRect& toRect, const FloatRect& fromRect,
                                       u32 rotation) {
  Input input(from, fromRect);
  const FloatRect toChromaRect = input.chroma->ScaleRectToSurface(toRect);
  Result result = kResultOk;
  if (first_.picture != nullptr) {
    const Input half(first_.picture, {0, 0, first_.width, first_.height});
    SurfaceBase* const coefficients = GetFramePlane(first_.coefficients, 0);
    result = ReduceLuma(device, half.luma, input.luma, coefficients, half.rect, input.rect, 0);
    if (result != kResultOk) return result;
    result = ReduceChroma(device, half.chroma, input.chroma, coefficients, half.chromaRect,
                          input.chromaRect, 0);
    if (result != kResultOk) return result;
    input = half;
  }

  // The chroma of NV12 is done with this stage, so it goes where it belongs.
  const Input last(last_.picture, {0, 0, last_.width, last_.height});
  SurfaceBase* const coefficients = GetFramePlane(last_.coefficients, 0);
  result = ReduceLuma(device, last.luma, input.luma, coefficients, last.rect, input.rect, rotation);
  if (result != kResultOk) return result;
  const bool isNv12 = to->format == ResourceFormat::NV12;
  result =
      ReduceChroma(device, isNv12 ? GetFramePlane(to, 1) : last.chroma, input.chroma, coefficients,
                   isNv12 ? toChromaRect : last.chromaRect, input.chromaRect, rotation);
  if (result != kResultOk) return result;

  ReductionTuning tuning = {
      Tune(*device, ROZ_TWEAK("DownscaleHorizontalSharpening"), horizontal_.sharpening),
      Tune(*device, ROZ_TWEAK("DownscaleVerticalSharpening"), vertical_.sharpening)};
  if (rotation == 90 || rotation == 270) std::swap(tuning.a, tuning.b);
  if (to->format == ResourceFormat::YUY2) {
    return FinishReductionToYuy2(device, GetFramePlane(to, 0), last.luma, last.chroma, toRect,
                                 last.rect, 0, tuning);
  }
  result = FinishReduction(device, GetFramePlane(to, 0), last.luma, toRect, last.rect, 0, tuning);
  if (result != kResultOk || isNv12) return result;
  return SplitChroma(device, GetFramePlane(to, 1), GetFramePlane(to, 2), last.chroma, toChromaRect,
                     last.chromaRect, 0);
}

}  // namespace roz
