#include "vp/passes/temporal_mix_pass.h"

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "shader/operations/blend_draws.h"

namespace roz {
namespace {

constexpr u32 kFilter = 28;  // for traces

bool IsWanted(const VideoDevice& device) {
  const CapManager* const manager = device.GetCapManager();
  return manager != nullptr && (manager->QueryCurrentFeature(FeatureId::LcdOverdrive) & 1) != 0;
}

f32 GetWeight(const VideoDevice& device) {
  const FeatureState* const choices = device.shell->featureState.get();
  return choices != nullptr ? choices->GetLrtcCoefficient() / 100 : 0;
}

}  // namespace

TemporalMixPass::~TemporalMixPass() {
  if (history_ != nullptr) ROZ_LOG(kLogVideoProcess);
}

void TemporalMixPass::ReleaseResources(VideoDevice* device) {
  if (history_ != nullptr) device->DestroyResource(history_);
  history_ = nullptr;
  isValid_ = false;
}

Result TemporalMixPass::Run(VideoDevice* device, VideoResource* picture) {
  if (device == nullptr || picture == nullptr) {
    ROZ_LOG(kLogVideoProcess);
    return kResultFailed;
  }
  const FilterProfileScope scope(device, kFilter);
  if (!IsWanted(*device)) return kResultOk;
  const Result result = EnsureHistory(device, *picture);
  if (result != kResultOk) return result;

  SurfacePlanes* const now = picture->GetPlaneSet(kFrame);
  SurfacePlanes* const before = history_->GetPlaneSet(kFrame);
  if (now == nullptr || now->GetPlane(0) == nullptr) return kResultFailed;
  if (isValid_) {
    return MixWithHistory(device, now->GetPlane(0), now->GetPlane(0), before->GetPlane(0),
                          GetWeight(*device));
  }
  const Result copied = device->surfaceBlitter->CopyRect(device, before, now);
  isValid_ = copied == kResultOk;
  return copied;
}

Result TemporalMixPass::EnsureHistory(VideoDevice* device, const VideoResource& picture) {
  const bool fits = history_ != nullptr && history_->width == picture.width &&
                    history_->height == picture.height && history_->format == picture.format &&
                    history_->protectedContent == picture.protectedContent;
  if (fits) return kResultOk;
  ReleaseResources(device);
  return device->CreateResource(
      &history_, picture.width, picture.height, picture.format,
      {.flags = picture.protectedContent ? kCreateProtected : kCreateHeapGiven});
}

u32 TemporalMixPass::ReadDisplayStatusRegister(VideoDevice* device, u32 flags) {
  constexpr u32 kFirstDisplay = 0x1829, kSecondDisplay = 0x1A29;
  return device->QueryEscapeValue((flags & 2) != 0 ? kSecondDisplay : kFirstDisplay) & 0xFFFFFF;
}

}  // namespace roz
