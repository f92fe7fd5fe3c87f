#include "encode/kex/reference/kex_encode_task_writer.h"

#include <algorithm>

#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "encode/kex/task/kex_firmware_base.h"
#include "encode/kex/task/kex_gpu_buffer.h"
#include "encode/kex/task/kex_package_set.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

// The firmware's number for a type, from IDR on.
constexpr u32 kFirmwareTypes[] = {3, 2, 0, 1, 4};

bool MapType(KexPictureType type, u32* out) {
  if (type < kKexPictureIdr || type > kKexPictureSecondP) return false;
  *out = kFirmwareTypes[type - kKexPictureIdr];
  return true;
}

u32 GetStructure(const KexEncodeTaskParams& params, bool bottomField) {
  return params.fieldPicture ? 1 + bottomField : 0;
}

bool MapReference(const KexEncodeTaskParams& params, const KexReferenceEntry& from,
                  KexEncodePackage::Reference* to) {
  const bool isUsed = MapType(from.pictureType, &to->picType);
  if (!isUsed && from.lumaOffset != kKexNone) return false;
  to->structure = GetStructure(params, from.bottomField);
  to->frameNumber = from.frameNumber;
  to->pictureOrderCount = from.pictureOrderCount;
  to->lumaOffset = from.lumaOffset;
  to->chromaOffset = from.chromaOffset;
  return true;
}

u32 GetChromaDistance(const SurfacePlanes& planes) {
  return u32(planes.GetPlane(1)->offset - planes.GetPlane(0)->offset);
}

// The planes of one view of a picture that has luma and chroma, or null.
const SurfacePlanes* GetPlanes(VideoResource* picture, u32 structure) {
  const SurfacePlanes* const planes = picture->GetPlaneSet(PlaneSetKind(structure));
  return planes != nullptr && planes->Count() >= 2 ? planes : nullptr;
}

bool SetPictureCopy(const KexPictureDescriptor& picture, KexPackageSet* task) {
  if (!picture.copyInput) return true;
  if (picture.copyTarget != nullptr) {
    const SurfacePlanes* const planes = GetPlanes(picture.copyTarget, kFrame);
    if (planes == nullptr) return false;
    const KexPictureCopy copy{
        .lumaPitch = planes->GetPlane(0)->GetPitchInFormat(SurfaceFormat::R8),
        .chromaPitch = planes->GetPlane(1)->GetPitchInFormat(SurfaceFormat::R8),
        .chromaOffset = GetChromaDistance(*planes)};
    if (task->SetBuffer(kKexSlotCopyTarget, picture.copyTarget) != kResultOk ||
        task->SetPackage(kKexSlotPictureCopy, copy) != kResultOk) {
      return false;
    }
  }
  return picture.copySecond == nullptr ||
         task->SetBuffer(kKexSlotCopySecond, picture.copySecond) == kResultOk;
}

bool SetReconstructed(const KexEncodeTaskParams& params, KexPackageSet* task) {
  VideoResource* const picture = params.picture.reconstructed;
  if (picture == nullptr) return true;
  if (params.pictureType == kKexPictureSecondP) return false;
  const SurfacePlanes* const frame = GetPlanes(picture, kFrame);
  const SurfacePlanes* const planes =
      GetPlanes(picture, GetStructure(params, params.picture.bottomField));
  if (frame == nullptr || planes == nullptr) return false;
  const KexReconstructedPicture measures{
      .chromaOffset = GetChromaDistance(*frame),
      .lumaPitch = planes->GetPlane(0)->GetPitchInFormat(SurfaceFormat::R8),
      .chromaPitch = planes->GetPlane(1)->GetPitchInFormat(SurfaceFormat::R8)};
  return task->SetBuffer(kKexSlotReconstructed, picture) == kResultOk &&
         task->SetPackage(kKexSlotReconstructedPicture, measures) == kResultOk;
}

}  // namespace

bool KexEncodeTaskWriter::VisitPicture(const KexEncodeTaskParams& params) {
  KexGpuBuffer* const input = params.picture.input;
  if (input == nullptr) return false;
  KexPackageSet* task = nullptr;
  if (tasks_->AcquireTask(device_, &task) != kResultOk) {
    input->ReturnToPool(device_);
    return false;
  }
  // From here on the task gives the input back, at its next use.
  task->operation = kKexEncode;
  if (task->SetInput(input) != kResultOk) {
    input->ReturnToPool(device_);
    return false;
  }
  if (!FillTask(params, task) || tasks_->Submit(device_) != kResultOk) return false;
  ++pictureCount_;
  return true;
}

bool KexEncodeTaskWriter::FillTask(const KexEncodeTaskParams& params, KexPackageSet* task) {
  KexEncodePackage package;
  if (!FillPackage(params, &package) || !SetPictureCopy(params.picture, task) ||
      !SetReconstructed(params, task) || task->SetPackage(kKexSlotEncode, package) != kResultOk) {
    return false;
  }
  if (params.sideWords[1] != 0) {
    const KexSideWords words{.a = params.sideWords[0], .b = params.sideWords[1]};
    if (task->SetPackage(kKexSlotSideWords, words) != kResultOk) return false;
  }

  task->taskId = params.picture.taskTag;
  for (u32 i = 0; i < 3; ++i) {
    task->referenceIds[i] = params.references[i].taskTag;
    task->entryIndices[1 + i] = params.entryIndices[i];
  }
  task->entryIndices[0] = params.entryIndices[3];
  const KexReferenceEntry& next = params.references[2];
  task->colocatedId = next.pictureType == kKexPictureP ? next.taskTag : 0;
  return true;
}

bool KexEncodeTaskWriter::FillPackage(const KexEncodeTaskParams& params,
                                      KexEncodePackage* package) const {
  const KexPictureDescriptor& picture = params.picture;
  if (!MapType(params.pictureType, &package->picType)) return false;
  package->insertHeaders = (picture.insertHeaders ? 1 : 0) | (picture.insertHeadersAlt ? 0x10 : 0);
  package->pictureStructure = GetStructure(params, picture.bottomField);
  package->allowedMaxBitstreamSize = tasks_->bitstreamBufferSize;
  package->insertAud = picture.insertAud;
  package->endOfSequence = picture.endOfSequence;
  package->endOfStream = picture.endOfStream;
  package->protectedInput = picture.protectedInput;

  if (!picture.input->DescribePicture(device_, package)) return false;
  package->disableTwoPipeMode = picture.disableTwoPipe || picture.copyInput;
  package->disableMbOffloading = picture.disableMbOffloading || picture.copyInput;

  package->idrFlag = params.pictureType == kKexPictureIdr;
  package->idrPicId = params.idrPicId;
  package->mgsKeyPic = params.mgsKeyPicture;
  package->referenceFlag = params.referenceFlag;
  package->temporalLayerIndex = params.temporalLayer;

  std::ranges::copy(params.list0Commands, package->list0Commands);
  std::ranges::copy(params.markings, package->markings);
  std::ranges::copy(params.list1Commands, package->list1Commands);
  for (u32 i = 0; i < 3; ++i) {
    if (!MapReference(params, params.references[i], &package->references[i])) return false;
  }
  package->reconstructedLumaOffset = params.reconstructedLuma;
  package->reconstructedChromaOffset = params.reconstructedChroma;
  package->colocBufferOffset = params.colocated;
  package->reconstructedBaseLumaOffset = params.reconstructedBaseLuma;
  package->reconstructedBaseChromaOffset = params.reconstructedBaseChroma;
  package->referenceBaseLumaOffset = params.referenceBaseLuma;
  package->referenceBaseChromaOffset = params.referenceBaseChroma;

  package->pictureCount = pictureCount_;
  package->frameNumber = params.frameNumber;
  package->pictureOrderCount = params.pictureOrderCount;
  package->picturesLeftI = params.picturesLeftI;
  package->picturesLeftP = params.picturesLeftP;
  package->picturesLeftB = params.picturesLeftB;
  package->picturesLeftRefresh = params.picturesLeftRefresh;
  package->enableIntraRefresh = params.intraRefresh != 0;
  return true;
}

}  // namespace roz
