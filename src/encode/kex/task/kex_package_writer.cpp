#include "encode/kex/task/kex_package_writer.h"

#include <algorithm>
#include <cstring>

#include "core/adapter/engine_power_control.h"
#include "core/device/device_shell.h"
#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/video_resource.h"
#include "diagnostics/shared_page_registry.h"
#include "encode/kex/task/kex_gpu_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/os.h"

namespace roz {

namespace {

// Tasks that settings keep from the GPU.
enum TossPoints : u32 {
  kTossStart = 0x1,
  kTossEnd = 0x2,
  kTossPictures = 0x4,
  kTossConfigurations = 0x8,
  kTossAll = 0x40
};

constexpr u32 kTossPointOf[] = {0,
                                kTossStart,
                                kTossEnd,
                                kTossConfigurations,
                                kTossPictures,
                                kTossPictures,
                                kTossPictures,
                                kTossPictures,
                                kTossPictures};

// The firmware's numbers for the operations up to kKexRestart; later ones are 5.
constexpr u32 kFirmwareOperations[] = {5, 0, 1, 2, 3, 3, 5, 4};

u32 GetDependency(u32 value) { return value == 1 || value == 2 ? value : 0; }

SharedPageRegistry* GetRegistry(VideoDevice* device) {
  EnginePowerControl* const power = device->shell->enginePower.get();
  return power != nullptr ? power->sharedPages.get() : nullptr;
}

}  // namespace

bool HasKexEngine(const VideoDevice& device, EngineKind engine) {
  const CommandWriter* const writer = device.GetWriter(engine);
  return writer != nullptr && writer->context->HasOwnContext();
}

Result CreatePackageWriter(VideoDevice* device, std::unique_ptr<KexPackageWriter>* out,
                           EngineKind engine, u32 loadClass) {
  if (device == nullptr || out == nullptr) return kResultFailed;
  *out = Make<KexPackageWriter>(engine, loadClass);
  if (*out == nullptr) return kResultFailed;
  const Result result = (*out)->Open(device);
  if (result != kResultOk) out->reset();
  return result;
}

KexPackageWriter::KexPackageWriter(EngineKind engine, u32 loadClass)
    : engine(engine), loadClass(loadClass) {
  while (sessionId_ == 0) sessionId_ = u32(os::GetCounter());
}

KexPackageWriter::~KexPackageWriter() {
  if (commands_ != nullptr) ROZ_LOG(kLogKexEncode);
}

Result KexPackageWriter::Open(VideoDevice* device) {
  const KexEncodeOptions* const options =
      device != nullptr ? device->kexEncodeOptions.get() : nullptr;
  if (options == nullptr) return kResultFailed;
  if (options->disableTaskSubmission) return kResultOk;
  if (!HasKexEngine(*device, engine)) return kResultFailed;

  SharedPageRegistry* const registry = GetRegistry(device);
  u32 page = 0;
  if (registry == nullptr || registry->Register(device, loadClass, engine, &registration_, &page,
                                                &pageReference_) != kResultOk) {
    return kResultFailed;
  }
  if (page != 0) sessionId_ = page;
  commands_ = device->GetWriter(engine);
  return kResultOk;
}

void KexPackageWriter::Close(VideoDevice* device) {
  if (commands_ == nullptr) return;
  if (GetRegistry(device)->Unregister(device, registration_) != kResultOk) {
    ROZ_LOG(kLogKexEncode);
  }
  commands_ = nullptr;
}

// --- Submissions

Result KexPackageWriter::BeginCommandBuffer(VideoDevice* device) {
  if (device == nullptr) return kResultFailed;
  Reset();
  return kResultOk;
}

void KexPackageWriter::BeginTask(u32 operation, u32 referenceDependency, u32 colocatedDependency,
                                 u32 feedbackIndex, u32 ringIndex) {
  std::ranges::fill(packages_, KexPackage{});
  operation_ = operation;
  taskInfo_ = {.taskOperation =
                   operation < std::size(kFirmwareOperations) ? kFirmwareOperations[operation] : 5,
               .referencePictureDependency = GetDependency(referenceDependency),
               .collocateFlagDependency = GetDependency(colocatedDependency),
               .feedbackIndex = feedbackIndex,
               .videoBitstreamRingIndex = ringIndex};
}

Result KexPackageWriter::SetPackage(u32 slot, const KexPackage& package) {
  if (slot >= kKexSlotCount) return kResultFailed;
  if (slot == kKexSlotInput) {
    constexpr u32 kMaxInputs = 2;
    if (package.input == nullptr || inputCount_ == kMaxInputs) return kResultFailed;
    if (package.input->picture == nullptr) {
      ROZ_LOG(kLogKexEncode);
    } else if (!submission_.UseResource(package.input->picture, true)) {
      return kResultFailed;
    }
    ++inputCount_;
  }
  packages_[slot] = package;
  return kResultOk;
}

Result KexPackageWriter::SubmitUnlessTossed(VideoDevice* device) {
  const KexEncodeOptions* const options =
      device != nullptr ? device->kexEncodeOptions.get() : nullptr;
  if (options == nullptr) return kResultFailed;
  const u32 tossPoint = operation_ < std::size(kTossPointOf) ? kTossPointOf[operation_] : 0;
  if ((options->tossPoints & (kTossAll | tossPoint)) != 0) return kResultOk;

  if (submission_.GetSize() == 0) ROZ_LOG(kLogKexEncode);
  if (commands_ != nullptr) {
    const Result result = submission_.Submit(device, *commands_);
    if (result != kResultOk) return result;
  }
  Reset();
  return kResultOk;
}

void KexPackageWriter::Reset() {
  std::ranges::fill(packages_, KexPackage{});
  submission_.Clear();
  inputCount_ = operation_ = 0;
  taskInfo_ = {};
}

// --- Power and order

Result KexPackageWriter::ReportLoad(VideoDevice* device, u32 newLoadClass) {
  const KexEncodeOptions* const options =
      device != nullptr ? device->kexEncodeOptions.get() : nullptr;
  if (options == nullptr) return kResultFailed;
  if (!options->disablePowerControl && commands_ != nullptr) {
    const Result result = GetRegistry(device)->SetLevel(device, registration_, newLoadClass);
    if (result != kResultOk) return result;
  }
  loadClass = newLoadClass;
  return kResultOk;
}

Result KexPackageWriter::ReportRate(u32 rate) {
  if (commands_ == nullptr) return kResultOk;
  return commands_->context->ReportEngineWorkload(rate, sessionId_, pageReference_);
}

Result KexPackageWriter::ClearRate() {
  if (commands_ == nullptr) return kResultOk;
  return commands_->context->ClearEngineWorkload(sessionId_, pageReference_);
}

Result KexPackageWriter::GetFence(u32* value) {
  if (commands_ == nullptr) return kResultNotHandled;
  const Result result = commands_->context->GetFenceValue(value);
  return result == kResultOk ? commands_->context->SignalSyncObject() : result;
}

Result KexPackageWriter::WaitFence(u32 value) {
  return commands_ != nullptr ? commands_->context->WaitSyncObject(value) : kResultNotHandled;
}

// --- Packages

u32* KexPackageWriter::AddPackage(u32 id, u32 bytes, const void* payload) {
  constexpr u32 kHeadWords = 2;
  u32* const words = submission_.Append(kHeadWords + bytes / sizeof(u32));
  if (words == nullptr) return nullptr;
  words[0] = kHeadWords * sizeof(u32) + bytes;
  words[1] = id;
  if (payload != nullptr) std::memcpy(words + kHeadWords, payload, bytes);
  return words + kHeadWords;
}

bool KexPackageWriter::AddPackages(std::initializer_list<u32> slots) {
  for (const u32 slot : slots) {
    const void* const payload = packages_[slot].payload;
    const KexPackageForm& form = GetKexPackageForm(slot);
    if (payload != nullptr && AddPackage(form.id, form.bytes, payload) == nullptr) return false;
  }
  return true;
}

bool KexPackageWriter::WriteAddress(u32* highAndLow, const SurfacePlanes* planes, u32 plane) {
  const SurfaceBase* const surface = planes != nullptr ? planes->GetPlane(plane) : nullptr;
  return surface != nullptr && submission_.WriteAddress(*surface, highAndLow + 1, highAndLow);
}

bool KexPackageWriter::WriteAddress(u32* highAndLow, VideoResource* buffer) {
  return buffer != nullptr && WriteAddress(highAndLow, buffer->GetPlaneSet(kFrame));
}

bool KexPackageWriter::WriteTargetAddress(u32* highAndLow, const SurfacePlanes* planes) {
  return WriteAddress(highAndLow, planes) && submission_.UseResource(planes->owner, false);
}

bool KexPackageWriter::AddBuffer(u32 id, u32 slot, bool withValue) {
  const KexPackage& package = packages_[slot];
  if (package.buffer == nullptr) return true;
  const u32 payload[] = {0, 0, package.value};
  u32* const words = AddPackage(id, withValue ? 12 : 8, payload);
  return words != nullptr && WriteAddress(words, package.buffer);
}

Result KexPackageWriter::WriteTask(VideoDevice* device) {
  if (device == nullptr || device->kexEncodeOptions == nullptr) return kResultFailed;
  if (submission_.GetSize() == 0 && AddPackage(kKexIdSession, 4, &sessionId_) == nullptr) {
    return kResultFailed;
  }
  u32* const info = AddPackage(kKexIdTaskInfo, sizeof(taskInfo_), &taskInfo_);
  if (info == nullptr) return kResultFailed;
  if (operation_ != kKexRestart && packages_[kKexSlotFeedbackBuffer].buffer == nullptr) {
    return kResultFailed;
  }
  if ((operation_ != kKexRestart && !AddBuffer(kKexIdFeedbackBuffer, kKexSlotFeedbackBuffer)) ||
      !AddBuffer(kKexIdPictureSurface, kKexSlotPictureSurface, false) ||
      !AddBuffer(kKexIdBitstreamRing, kKexSlotBitstreamRing) || !WriteOperation(*device)) {
    return kResultFailed;
  }
  info[0] = submission_.GetSize();
  return kResultOk;
}

bool KexPackageWriter::WriteOperation(VideoDevice& device) {
  switch (operation_) {
    case kKexStartSession:
      return WriteStart(device);
    case kKexEndSession:
      return AddPackage(kKexIdEndSession, 0) != nullptr;
    case kKexConfigure:
      return WriteConfiguration();
    case kKexEncode:
      return WriteEncode();
    case kKexOperation5:
      return WriteOperation5();
    case kKexDisplayPicture:
      return packages_[kKexSlotDisplayPicture].payload != nullptr &&
             AddPackages({kKexSlotDisplayPicture});
    case kKexRestart:
      return AddPackage(kKexIdRestart, 0) != nullptr;
    case kKexDisplayStop:
      return AddPackage(kKexIdDisplayStop, 0) != nullptr;
    case kKexOperation10:
      return WriteOperation10();
    default:
      return false;
  }
}

bool KexPackageWriter::WriteStart(VideoDevice& device) {
  const KexEncodeOptions& options = *device.kexEncodeOptions;
  const SharedPageRegistry* const registry = GetRegistry(&device);
  if (options.enginePowerFlag && registry != nullptr) {
    u32* words = AddPackage(kKexIdPowerRecords, sizeof(u32) * 3 * std::size(registry->levels));
    if (words == nullptr) return false;
    for (const LevelRow& level : registry->levels) {
      *words++ = level.values[2];
      *words++ = level.values[3];
      *words++ = level.values[0];
    }
  }

  const KexEngineOptionsPackage engineOptions = {
      .engineOption = options.engineOption,
      .flags = u32(!options.reservedVmCacheDisabled) | u32(options.secondEngine) << 1};
  const u32 parameters = packages_[kKexSlotSessionParameters].payload != nullptr
                             ? kKexSlotSessionParameters
                             : kKexSlotShortSessionParameters;
  return AddPackage(kKexIdEngineOptions, sizeof(engineOptions), &engineOptions) != nullptr &&
         AddPackages({parameters, kKexSlotWorkAreas, kKexSlotSessionOptions, kKexSlotSessionWords2,
                      kKexSlotSessionWords4, kKexSlotSessionWords5, kKexSlotStreamParameters}) &&
         AddBuffer(kKexIdSecondaryRing, kKexSlotSecondaryRing) &&
         AddPackages({kKexSlotSessionWord45});
}

bool KexPackageWriter::WriteConfiguration() {
  if (!AddPackages({kKexSlotPictureControl, kKexSlotPicturePeriod, kKexSlotSvcExtension,
                    kKexSlotRateControl})) {
    return false;
  }
  for (u32 layer = 1; layer < kKexLayerCount; ++layer) {
    const u32 slot = kKexSlotRateControl + layer;
    if (packages_[slot].payload == nullptr) continue;
    const KexLayerSelector selector = {layer / kKexQualityLayers, layer % kKexQualityLayers};
    if (!AddPackages({slot}) ||
        AddPackage(kKexIdLayerSelector, sizeof(selector), &selector) == nullptr) {
      return false;
    }
  }
  return AddPackages({kKexSlotMotionEstimation, kKexSlotRateDistortion, kKexSlotPerformanceLogging,
                      kKexSlotVui, kKexSlotBufferingPeriod, kKexSlotPictureTiming,
                      kKexSlotRectangles, kKexSlotGroup17, kKexSlotStreamParameters,
                      kKexSlotGroup19});
}

bool KexPackageWriter::WriteEncode() {
  const auto* const picture =
      static_cast<const KexEncodePackage*>(packages_[kKexSlotEncode].payload);
  const KexGpuBuffer* const input = packages_[kKexSlotInput].input;
  if (picture == nullptr || input == nullptr) return false;
  const PlaneSetKind field = picture->pictureStructure == 2 ? kBottomField : kTopField;

  if (const void* const measures = packages_[kKexSlotReconstructedPicture].payload) {
    VideoResource* const reconstructed = packages_[kKexSlotReconstructed].buffer;
    u32* const words =
        AddPackage(kKexIdReconstructedPicture, sizeof(KexReconstructedPicture), measures);
    if (words == nullptr || reconstructed == nullptr ||
        !WriteTargetAddress(words, reconstructed->GetPlaneSet(field))) {
      return false;
    }
  }
  if (VideoResource* const target = packages_[kKexSlotCopyTarget].buffer) {
    const void* const measures = packages_[kKexSlotPictureCopy].payload;
    VideoResource* const second = packages_[kKexSlotCopySecond].buffer;
    u32* const words = AddPackage(kKexIdPictureCopy, sizeof(KexPictureCopy), measures);
    constexpr u32 kSecondWord = offsetof(KexPictureCopy, second) / sizeof(u32);
    if (words == nullptr || measures == nullptr ||
        !WriteTargetAddress(words, target->GetPlaneSet(field)) ||
        (second != nullptr &&
         !WriteTargetAddress(words + kSecondWord, second->GetPlaneSet(kFrame)))) {
      return false;
    }
  }
  if (input->mapSurface != nullptr) {
    const KexSideBuffer map = {.word = input->mapUploadBytes};
    u32* const words = AddPackage(kKexIdSideBuffer, sizeof(map), &map);
    if (words == nullptr || !WriteAddress(words, input->mapSurface)) return false;
  }
  if (!AddPackages({kKexSlotSideWords})) return false;

  u32* const words = AddPackage(kKexIdEncode, sizeof(KexEncodePackage), picture);
  return words != nullptr &&
         WriteInputAddresses(words + offsetof(KexEncodePackage, inputLuma) / sizeof(u32),
                             words + offsetof(KexEncodePackage, inputChroma) / sizeof(u32));
}

bool KexPackageWriter::WriteInputAddresses(u32* luma, u32* chroma) {
  const KexGpuBuffer& input = *packages_[kKexSlotInput].input;
  return WriteAddress(luma, input.planeSet) &&
         (input.IsRgbPicture() || WriteAddress(chroma, input.planeSet, 1));
}

bool KexPackageWriter::WriteOperation5() {
  u32* const words = AddPackage(kKexIdOperation5, 16);
  return words != nullptr && WriteAddress(words, packages_[kKexSlotBuffer18].buffer) &&
         WriteAddress(words + 2, packages_[kKexSlotBuffer19].buffer);
}

bool KexPackageWriter::WriteOperation10() {
  const KexPackageForm& form = GetKexPackageForm(kKexSlotOperation10);
  const void* const payload = packages_[kKexSlotOperation10].payload;
  if (payload == nullptr || packages_[kKexSlotInput].input == nullptr) return false;
  u32* const words = AddPackage(form.id, form.bytes, payload);
  VideoResource* const buffer = packages_[kKexSlotBuffer11].buffer;
  return words != nullptr && (buffer == nullptr || WriteAddress(words + 10, buffer)) &&
         WriteInputAddresses(words + 1, words + 3);
}

}  // namespace roz
