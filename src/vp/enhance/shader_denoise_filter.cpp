#include "vp/enhance/shader_denoise_filter.h"

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/family/gpu_variant.h"
#include "shader/operations/blend_draws.h"
#include "vp/deinterlace/deinterlace_pass.h"
#include "vp/enhance/compute_denoise_filter.h"
#include "vp/enhance/denoise_estimator_holder.h"
#include "vp/enhance/denoise_strength_estimator.h"

namespace roz {
namespace {

constexpr u32 kFilter = 24;  // for traces
constexpr f32 kFrameKnee = 10;

// High-definition pictures have less noise for the same setting.
f32 GetFieldKnee(const SurfacePlanes& field) {
  const u64 pixels = u64(field.GetViewWidth()) * field.GetViewHeight();
  return pixels > 768 * 576 && pixels <= 1920 * 1088 ? 10 : 15;
}

// From 2 at no strength by way of the knee to 32.
f32 ToDifference(f32 strength, f32 knee) {
  constexpr f32 kLeast = 2, kMost = 32, kKneeAt = 0.64f;
  return strength <= kKneeAt ? kLeast + strength / kKneeAt * (knee - kLeast)
                             : knee + (strength - kKneeAt) / (1 - kKneeAt) * (kMost - knee);
}

// Whether the result, a whole picture, may be written straight to the output.
bool FitsOutput(const VideoResource& output, const VideoResource& from, const FloatRect& toRect,
                const FloatRect& fromRect) {
  return output.format == from.format && output.width == from.width &&
         output.height == from.height && toRect == fromRect &&
         toRect == FloatRect::FromSize(output.width, output.height);
}

}  // namespace

ShaderDenoiseFilter::~ShaderDenoiseFilter() {
  if (fields_[0] != nullptr || frame_ != nullptr) ROZ_LOG(kLogVideoProcess);
}

void ShaderDenoiseFilter::ReleaseResources(VideoDevice* device) {
  for (VideoResource*& field : fields_) {
    if (field != nullptr) device->DestroyResource(field);
    field = nullptr;
  }
  if (frame_ != nullptr) device->DestroyResource(frame_);
  frame_ = nullptr;
  ResetFieldHistory();
  ResetFrameHistory();
}

void ShaderDenoiseFilter::ResetFieldHistory() {
  fieldCount_ = 0;
  areFieldsValid_ = false;
}

// --- Whether, and how much

ShaderDenoiseFilter::Choice ShaderDenoiseFilter::Choose(VideoDevice* device,
                                                        DenoiseEstimatorHolder& estimators) {
  Choice choice;
  const FeatureState* const choices = device->shell->featureState.get();
  if (choices != nullptr) choice.strength = choices->GetDenoiseStrengthNormalized();
  if (DenoiseStrengthEstimator* const estimator = estimators.Get(device)) {
    measuredStrength_ = estimator->GetLevel();
    choice.result = estimator->GetDenoiseStrength(device, choice.strength);
  }
  choice.strength = Tune(*device, ROZ_TWEAK("DenoiseStrength"), choice.strength);

  constexpr u32 kWanted = 1, kDoneElsewhere = 2;
  const CapManager* const manager = device->GetCapManager();
  const u32 modes = manager != nullptr ? manager->QueryCurrentFeature(FeatureId::Denoise) : 0;
  const bool isOff = Tune(*device, ROZ_TWEAK("DenoiseOff"), (modes & kDoneElsewhere) != 0);
  choice.isOn = Tune(*device, ROZ_TWEAK("DenoiseOn"), (modes & kWanted) != 0) && !isOff;
  return choice;
}

// --- Fields

Result ShaderDenoiseFilter::DenoiseFields(VideoDevice* device, DenoiseEstimatorHolder& estimators,
                                          PassFieldTable* table) {
  if (device == nullptr || table == nullptr) {
    ROZ_LOG(kLogVideoProcess);
    return kResultFailed;
  }
  if (table->isRepeated) {
    NameFields(table);
    return kResultOk;
  }
  const FilterProfileScope scope(device, kFilter);
  ResetFrameHistory();
  const Choice choice = Choose(device, estimators);

  // References are of use only if no field was left out.
  const bool hasAdvanced = table->previous == lastCurrent_;
  lastCurrent_ = table->current;
  SurfacePlanes* const next = table->next;
  if (!choice.isOn || !hasAdvanced || next == nullptr || !next->owner->IsNv12Family()) {
    ResetFieldHistory();
    return choice.result;
  }

  Result result = EnsureHistory(device, fields_, kFields, *next);
  if (result != kResultOk) return result;
  if (!areFieldsValid_) return PrimeFields(device, next);

  // The oldest of the three is the last one of the same parity.
  result = Blend(&ShaderDenoiseFilter::BlendPlane, device, GetField(1), next, GetField(-1),
                 ToDifference(choice.strength, GetFieldKnee(*next)));
  if (result != kResultOk) return result;
  newestField_ = (newestField_ + 1) % kFields;
  ++fieldCount_;
  NameFields(table);
  return kResultOk;
}

void ShaderDenoiseFilter::NameFields(PassFieldTable* table) const {
  if (fieldCount_ < kFields || table->current != lastCurrent_) return;
  table->previous = GetField(-2);
  table->current = GetField(-1);
  table->next = GetField(0);
}

Result ShaderDenoiseFilter::PrimeFields(VideoDevice* device, SurfacePlanes* field) {
  for (VideoResource* const copy : fields_) {
    const Result result =
        device->surfaceBlitter->CopyRect(device, copy->GetPlaneSet(kFrame), field);
    if (result != kResultOk) return result;
  }
  areFieldsValid_ = true;
  return kResultOk;
}

SurfacePlanes* ShaderDenoiseFilter::GetField(i32 offset) const {
  return fields_[(newestField_ + kFields + offset) % kFields]->GetPlaneSet(kFrame);
}

// --- Frames

Result ShaderDenoiseFilter::DenoiseFrame(VideoDevice* device, DenoiseEstimatorHolder& estimators,
                                         VideoResource** output, VideoResource* from,
                                         const FloatRect& toRect, const FloatRect& fromRect,
                                         bool toOutput) {
  if (device == nullptr || output == nullptr || from == nullptr ||
      (toOutput && *output == nullptr)) {
    ROZ_LOG(kLogVideoProcess);
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  ResetFieldHistory();
  const Choice choice = Choose(device, estimators);
  if (choice.result != kResultOk) return choice.result;

  const SurfacePlanes* const current = from->GetPlaneSet(kFrame);
  if (!choice.isOn || !from->IsNv12Family() || current == nullptr) {
    ResetFrameHistory();
    return kResultFailed;
  }
  Result result = EnsureHistory(device, &frame_, 1, *current);
  if (result != kResultOk) return result;
  if (!isFrameValid_) {
    isFrameValid_ = device->surfaceBlitter->BltWithFormats(device, frame_, from) == kResultOk;
    return kResultFailed;
  }

  const SurfacePlanes* const history = frame_->GetPlaneSet(kFrame);
  const f32 difference = ToDifference(choice.strength, kFrameKnee);
  if (toOutput && FitsOutput(**output, *from, toRect, fromRect)) {
    return Blend(&ShaderDenoiseFilter::BlendPlaneToOutput, device, (*output)->GetPlaneSet(kFrame),
                 current, history, difference);
  }
  result = Blend(&ShaderDenoiseFilter::BlendPlane, device, history, current, history, difference);
  if (result != kResultOk) return result;
  if (toOutput) {
    return device->surfaceBlitter->BltWithFormats(device, *output, frame_, &toRect, &fromRect);
  }
  *output = frame_;
  return kResultOk;
}

// --- Both

// For pictures as large as the view, and protected like it. With the first one that differs all
// history is worthless.
Result ShaderDenoiseFilter::EnsureHistory(VideoDevice* device, VideoResource** pictures, u32 count,
                                          const SurfacePlanes& view) {
  const u32 width = view.GetViewWidth(), height = view.GetViewHeight();
  const bool isProtected = view.owner->protectedContent;
  if (const VideoResource* const held = pictures[0]) {
    if (held->width == width && held->height == height && held->protectedContent == isProtected) {
      return kResultOk;
    }
    ReleaseResources(device);
  }
  const u32 flags = isProtected ? kCreateProtected : kCreateHeapGiven;
  for (u32 i = 0; i < count; ++i) {
    const Result result =
        device->CreateResource(&pictures[i], width, height, ResourceFormat::NV12,
                               {.heapType = kHeapPreferInvisible, .flags = flags});
    if (result != kResultOk) {
      ReleaseResources(device);
      return result;
    }
  }
  return kResultOk;
}

Result ShaderDenoiseFilter::Blend(BlendFunction blend, VideoDevice* device,
                                  const SurfacePlanes* output, const SurfacePlanes* current,
                                  const SurfacePlanes* reference, f32 strength) {
  Result result = kResultOk;
  for (u32 plane = 0; plane < 2 && result == kResultOk; ++plane) {
    result = (this->*blend)(device, output->GetPlane(plane), current->GetPlane(plane),
                            reference->GetPlane(plane), strength, plane);
  }
  return result;
}

Result ShaderDenoiseFilter::BlendPlane(VideoDevice* device, SurfaceBase* output,
                                       SurfaceBase* current, SurfaceBase* reference, f32 strength,
                                       u32) {
  return MeasureDifference(device, output, current, reference, strength);
}

Result ShaderDenoiseFilter::BlendPlaneToOutput(VideoDevice* device, SurfaceBase* output,
                                               SurfaceBase* current, SurfaceBase* reference,
                                               f32 strength, u32) {
  return UpdateDifference(device, output, current, reference, strength);
}

std::unique_ptr<ShaderDenoiseFilter> CreateShaderDenoiseFilter(const VideoDevice& device) {
  if (UsesComputePasses(*device.shell, kSetting_EnableOCLShaders))
    return Make<ComputeDenoiseFilter>();
  return Make<ShaderDenoiseFilter>();
}

}  // namespace roz
