#include "encode/kex/session/kex_svc_session.h"

#include <algorithm>
#include <array>

#include "core/device/video_device.h"
#include "core/make.h"
#include "encode/kex/reference/kex_layered_reference_list.h"
#include "encode/kex/session/kex_stream_limits.h"

namespace roz {

KexH264SessionB::KexH264SessionB(const KexSvcParams& params)
    : KexH264SessionRoot(kKexSvc, params.stream, params.maxReferences, params.notification),
      temporalLayerCount_(params.temporalLayerCount),
      qualityMode_(params.qualityMode),
      streamWords_{params.streamWords[0], params.streamWords[1]} {
  usesSecondEngine_ = params.usesSecondEngine;
  reservesReferences_ = params.reservesReferences;
  reservedReferenceCount_ = params.reservesReferences ? params.reservedReferenceCount : 0;
}

void KexH264SessionB::AdoptStream(const KexReInitParams& params) {
  KexH264SessionRoot::AdoptStream(params);
  temporalLayerCount_ = params.temporalLayerCount;
  qualityMode_ = params.qualityMode;
  std::ranges::copy(params.streamWords, streamWords_);
  reservesReferences_ = params.reservesReferences;
  reservedReferenceCount_ = params.reservesReferences ? params.reservedReferenceCount : 0;
}

bool KexH264SessionB::HasQualityMode() const {
  const u32* const limits = capabilities_.words;
  if (qualityMode_ == 0) return true;
  if (limits[kKexSvcMaxQualityLayer] == 0) return false;
  return qualityMode_ == 1 || (qualityMode_ == 2 && HasKexFlag(capabilities_, kKexSvcFlags, 0)) ||
         (qualityMode_ == 3 && limits[kKexSvcQualityMode3] != 0);
}

bool KexH264SessionB::CheckStream(VideoDevice* device) {
  if (stream_.fieldMode || !CheckStreamRange(device) || !HasQualityMode() ||
      temporalLayerCount_ == 0 ||
      temporalLayerCount_ > capabilities_.words[kKexSvcMaxTemporalLayer] + 1 ||
      (reservesReferences_ && qualityMode_ != 0)) {
    return false;
  }
  // Where the application reserves references, it may leave it to the others to keep the layers.
  const u32 layerReferences = reservesReferences_ && temporalLayerCount_ <= kKexTemporalLayers
                                  ? kKexLayerReferences[temporalLayerCount_ - 1]
                                  : 0;
  const u32 leastReferences =
      std::max(layerReferences, GetKexLayerMode(qualityMode_) == kKexKeyPictures ? 4u : 2u);
  if (!CheckLevelLimits(stream_.level, macroblockCount_, leastReferences, reservedReferenceCount_,
                        &maxReferences_)) {
    return false;
  }
  SetDefaultConfig(device);
  return true;
}

KexConfigTraits KexH264SessionB::GetTraits(const VideoDevice& device) const {
  KexConfigTraits traits = KexH264SessionRoot::GetTraits(device);
  if (references_ != nullptr) {
    traits.shortTermSlots = references_->GetShortTermCapacity();
    traits.longTermSlots = references_->GetSlotCount();
  }
  return traits;
}

KexWorkSurfaceParams KexH264SessionB::GetWorkSurfaceParams() const {
  return {.width = stream_.width,
          .height = stream_.height,
          .referenceCount = maxReferences_,
          .qualityMode = qualityMode_,
          .compact = true};
}

std::unique_ptr<KexReferenceList> KexH264SessionB::CreateReferenceList(
    const VideoDevice& device, const KexReferenceListParams& params) const {
  return Make<KexLayeredReferenceList>(params, GetKexLayerMode(qualityMode_));
}

bool KexH264SessionB::FillStartTask(const VideoDevice& device, KexPackageSet* task) const {
  const std::array<u32, 3> words = {streamWords_[0], streamWords_[1], qualityMode_};
  return task->SetPackage(kKexSlotSessionParameters, DescribeStart(device)) == kResultOk &&
         task->SetPackage(kKexSlotSessionWords2, words) == kResultOk;
}

bool KexH264SessionB::AdaptPicture(VideoDevice* device, const KexPictureItems& items,
                                   KexPictureBinding* binding, KexPictureDescriptor* picture) {
  if (items.copyTarget != nullptr || items.copySecond != nullptr) return false;

  // Layered streams gain from these only on some machines.
  enum Optimization : u32 { kTwoPipes = 1, kOffloading = 2, kUncopiedInput = 4 };
  const u32 optimizations = device->kexEncodeOptions->bigSwOptimizationMode;
  if ((optimizations & kTwoPipes) == 0) picture->disableTwoPipe = true;
  if ((optimizations & kOffloading) == 0) picture->disableMbOffloading = true;
  if ((optimizations & kUncopiedInput) == 0) binding->staysUntouched = false;
  return true;
}

}  // namespace roz
