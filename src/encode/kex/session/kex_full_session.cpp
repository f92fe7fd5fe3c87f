#include "encode/kex/session/kex_full_session.h"

#include <array>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "encode/kex/reference/kex_frame_reference_list.h"
#include "encode/kex/session/kex_stream_limits.h"
#include "gpu/family/gpu.h"

namespace roz {

KexH264SessionA::KexH264SessionA(const KexFullParams& params)
    : KexH264SessionRoot(kKexFull, params.stream, params.maxReferences, params.notification),
      params_(params),
      singleInstance_(params.singleInstance) {
  usesSecondEngine_ = params.usesSecondEngine;
  reservesReferences_ = params.reservesReferences;
  reservedReferenceCount_ = params.reservesReferences ? params.reservedReferenceCount : 0;
}

void KexH264SessionA::AdoptStream(const KexReInitParams& params) {
  KexH264SessionRoot::AdoptStream(params);
  singleInstance_ = params.singleInstance;
}

bool KexH264SessionA::CheckStream(VideoDevice* device) {
  if (!CheckStreamRange(device)) return false;
  usesBothPipes_ = params_.usesBothPipes && HasKexFlag(capabilities_, kKexFullFeatures, 1) &&
                   HasKexEngine(*device, kEngineKexDual);
  if (reservesReferences_ && (stream_.fieldMode || reservedReferenceCount_ == 0)) return false;
  if (!CheckReferences()) return false;

  const KexEncodeOptions& options = *device->kexEncodeOptions;
  if (options.numInstances < 2 || options.singleInstance || IsDualPipe()) singleInstance_ = true;
  SetDefaultConfig(device);
  return true;
}

// Pictures that may wait for the next reference. They and it need a task each, and one stays empty.
u32 KexH264SessionA::GetMostQueued(const VideoDevice& device) const {
  const u32 most = GetKexTaskCount(*device.kexEncodeOptions) - 2;
  return stream_.fieldMode ? most & ~1u : most;
}

bool KexH264SessionA::CheckReferences() {
  const u32 withoutBPictures = stream_.fieldMode ? 2 : 1;
  u32 least = withoutBPictures + (HasKexFlag(capabilities_, kKexFlags, 0) ? 1 : 0);
  dropsBPictures_ = maxReferences_ != 0 && maxReferences_ < least;
  if (dropsBPictures_) {
    if (maxReferences_ < withoutBPictures) return false;
    least = withoutBPictures;
  }
  // Beside the reserved ones there must be a place for the pictures that name none.
  return CheckLevelLimits(stream_.level, macroblockCount_, least, reservedReferenceCount_,
                          &maxReferences_) &&
         reservedReferenceCount_ < maxReferences_;
}

KexConfigTraits KexH264SessionA::GetTraits(const VideoDevice& device) const {
  KexConfigTraits traits = KexH264SessionRoot::GetTraits(device);
  const bool hasBPictures =
      HasKexFlag(capabilities_, kKexFlags, 0) && !dropsBPictures_ && !reservesReferences_;
  traits.maxBPictures = hasBPictures ? GetMostQueued(device) : 0;
  traits.usesBothPipes = IsDualPipe();
  traits.needsRateMargin = !device.shell->gpu->kex.keepsPeakRate;
  return traits;
}

// --- Objects of the pipeline

KexWorkSurfaceParams KexH264SessionA::GetWorkSurfaceParams() const {
  return {.width = stream_.width,
          .height = stream_.height,
          .fieldMode = stream_.fieldMode,
          .referenceCount = maxReferences_,
          .compact = singleInstance_,
          .blackPicture = params_.extensionMode != 0};
}

std::unique_ptr<KexReferenceList> KexH264SessionA::CreateReferenceList(
    const VideoDevice& device, const KexReferenceListParams& params) const {
  return Make<KexFrameReferenceList>(
      params,
      KexFrameReferenceList::Options{.fieldMode = stream_.fieldMode,
                                     .intraSecondField = device.kexLimits->hasIntraSecondField,
                                     .allowsBPictures = HasKexFlag(capabilities_, kKexFlags, 0),
                                     .maxQueued = GetMostQueued(device)});
}

bool KexH264SessionA::FillStartTask(const VideoDevice& device, KexPackageSet* task) const {
  KexSessionParameters parameters = DescribeStart(device);
  parameters.singleInstance = singleInstance_;
  parameters.extension[0] = u8(params_.extensionMode);
  parameters.extension[1] = params_.extensionFlags[0];
  parameters.extension[2] = params_.extensionFlags[1];
  parameters.extension[3] = u8(params_.extensionPercentage);
  if (task->SetPackage(kKexSlotSessionWord45, params_.extensionValue) != kResultOk ||
      task->SetPackage(kKexSlotSessionParameters, parameters) != kResultOk) {
    return false;
  }
  if (!IsDualPipe()) return true;
  constexpr KexStreamParameters kStream = {.hasVideo = 1};
  constexpr std::array<u32, 6> kOptions = {1, 4};
  return task->SetPackage(kKexSlotSessionOptions, kOptions) == kResultOk &&
         task->SetPackage(kKexSlotStreamParameters, kStream) == kResultOk;
}

// --- Pictures

// With both pipes they must be as protected as the input. They are lost when they move.
Result KexH264SessionA::PlaceReferences(VideoDevice* device, const VideoResource& input) {
  const bool isProtected = input.protectedContent || forcesProtectedInput;
  const VideoResource* const place = tasks_->pictureSurface;  // null: the last move failed
  if (!IsDualPipe() || (place != nullptr && place->protectedContent == isProtected)) {
    return kResultOk;
  }
  return references_->StartAnew() ? tasks_->SetWorkSurfaceProtection(device, isProtected)
                                  : Result(kResultFailed);
}

bool KexH264SessionA::AdaptPicture(VideoDevice* device, const KexPictureItems& items,
                                   KexPictureBinding* binding, KexPictureDescriptor* picture) {
  const KexEncodeOptions& options = *device->kexEncodeOptions;
  const KexPictureParams& params = *items.params;
  if ((params.copyInput && !(options.hasAsw && options.enableAsw)) ||
      (params.startsIntraRefresh && !HasKexFlag(capabilities_, kKexFullFeatures2, 1))) {
    return false;
  }
  picture->copyInput = params.copyInput;
  picture->copyTarget = items.copyTarget;
  picture->copySecond = items.copySecond;
  picture->startsIntraRefresh = params.startsIntraRefresh;
  binding->protectedCopy = forcesProtectedInput;
  if (!IsDualPipe()) return true;

  picture->protectedInput = tasks_->pictureSurface->protectedContent;
  picture->disableTwoPipe = options.twoPipeModeDisabled;
  picture->disableMbOffloading = true;
  return true;
}

}  // namespace roz
