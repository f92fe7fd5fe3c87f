#include "encode/kex/task/kex_playback.h"

#include <cstring>
#include <new>

#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/os/files.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

struct FileCloser {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, FileCloser>;

// What has to be changed among the words of a task. Each kind is followed by the place of the
// change in bytes; those with an address have two places, for its low and its high word.
enum PatchKind : u32 {
  kPatchNothing = 1,
  kPatchRingAddress = 2,
  kPatchRingBytes = 3,
  kPatchFeedbackAddress = 4,
  kPatchFeedbackCount = 5,
  kPatchWorkSurfaceAddress = 6,
  kPatchWorkSurfaceLumaPitch = 7,
  kPatchWorkSurfaceChromaPitch = 8,
  kPatchReferenceTilingA = 9,
  kPatchReferenceTilingB = 16,
  kPatchInputLumaAddress = 17,  // both input addresses have a selector, 0 to 2, before them
  kPatchInputChromaAddress = 18,
  kPatchInputLumaPitch = 19,
  kPatchInputChromaPitch = 20,
  kPatchInputChromaRow = 21,
  kPatchClearA = 22,
  kPatchClearB = 23,
  kPatchMaxBitstreamBytes = 24
};

template <u32 kCount>
bool ReadWords(std::FILE* file, u32 (&words)[kCount]) {
  return std::fread(words, sizeof(words), 1, file) == 1;
}

// Shorter files leave the rest of the picture as it was.
void ReadRows(std::FILE* file, const SurfaceBase& plane, u32 width, u32 height) {
  const u32 pitch = plane.GetPitchInFormat(SurfaceFormat::R8);
  for (u32 row = 0; row < height; ++row) {
    if (std::fread(plane.cpuAddress + row * pitch, 1, width, file) != width) return;
  }
}

const SurfaceBase* GetFirstPlane(VideoResource* buffer) {
  return buffer != nullptr ? GetFramePlane(buffer, 0) : nullptr;
}

}  // namespace

// --- Files

std::FILE* KexPlaybackFiles::Open(const char* prefix) const {
  char name[64];
  std::snprintf(name, sizeof(name), "%s_%06u.bin", prefix, task_);
  return OpenFile(name, false, kOpenRead);
}

Result KexPlaybackFiles::LoadInputPicture(VideoDevice* device, VideoResource* surface,
                                          bool* hasPicture) const {
  const File file(Open("kexIBInputPic"));
  *hasPicture = file != nullptr;
  if (file == nullptr) return kResultOk;
  if (surface == nullptr || surface->Lock(device, 0) != kResultOk) return kResultFailed;

  const SurfacePlanes* const planes = surface->GetPlaneSet(kFrame);
  const bool hasPlanes = planes != nullptr && planes->Count() >= 2;
  if (hasPlanes) {
    ReadRows(file.get(), *planes->GetPlane(0), surface->width, surface->height);
    ReadRows(file.get(), *planes->GetPlane(1), surface->width, surface->height / 2);
  }
  surface->Unlock(device);
  return hasPlanes ? kResultOk : kResultFailed;
}

// --- Tasks

Result KexPackagePlayback::WriteTask(VideoDevice* device) {
  if (device == nullptr || device->kexEncodeOptions == nullptr) return kResultFailed;
  const Result result = LoadPackage(device);
  if (result == kResultOk) files_.Advance();
  return result;
}

Result KexPackagePlayback::LoadPackage(VideoDevice* device) {
  const File file(files_.Open("kexIBPackage"));
  if (file == nullptr) return kResultFailed;
  u8 bytes[kKexCommandBytes + 1];
  const u32 size = u32(std::fread(bytes, 1, sizeof(bytes), file.get()));
  if (size > kKexCommandBytes) return kResultFailed;
  if (size % sizeof(u32) != 0) ROZ_LOG(kLogKexEncode);

  const u32 wordCount = size / sizeof(u32);
  u32* const words = submission_.Append(wordCount);
  if (words == nullptr) return kResultFailed;
  std::memcpy(words, bytes, wordCount * sizeof(u32));

  KexGpuBuffer* const input = packages_[kKexSlotInput].input;
  const Result result = files_.LoadInputPicture(device, input != nullptr ? input->picture : nullptr,
                                                &hadInputPicture_);
  return result == kResultOk ? ApplyPatchInfo(*device) : result;
}

Result KexPackagePlayback::ApplyPatchInfo(const VideoDevice& device) {
  const File file(files_.Open("kexIBPatchInfo"));
  if (file == nullptr) return kResultFailed;
  u32 kind[1];
  while (ReadWords(file.get(), kind)) {
    if (!ApplyPatch(device, kind[0], file.get())) return kResultFailed;
  }
  return kResultOk;
}

bool KexPackagePlayback::ApplyPatch(const VideoDevice& device, u32 kind, std::FILE* file) {
  const u64 size = submission_.GetSize() * sizeof(u32);
  u32* const words = submission_.GetWords();
  if (const SurfaceBase* const plane = GetPatchPlane(kind)) {
    const bool hasSelector = kind == kPatchInputLumaAddress || kind == kPatchInputChromaAddress;
    u32 selector[1], places[2];
    if (hasSelector && (!ReadWords(file, selector) || selector[0] > 2)) return false;
    if (!ReadWords(file, places)) return false;
    for (const u32 place : places) {
      // The host is told of whole words.
      if (place % sizeof(u32) != 0 || place >= size) return false;
    }
    return submission_.WriteAddress(*plane, words + places[0] / sizeof(u32),
                                    words + places[1] / sizeof(u32));
  }
  u32 value = 0, bytes = 0, place[1];
  if (!GetPatchValue(device, kind, &value, &bytes) || !ReadWords(file, place) || place[0] >= size ||
      u64(place[0]) + bytes > size) {
    return false;
  }
  std::memcpy(reinterpret_cast<u8*>(words) + place[0], &value, bytes);
  return true;
}

// Null: no address belongs to it.
const SurfaceBase* KexPackagePlayback::GetPatchPlane(u32 kind) const {
  const KexGpuBuffer* const input = packages_[kKexSlotInput].input;
  const SurfacePlanes* const planes = input != nullptr ? input->planeSet : nullptr;
  switch (kind) {
    case kPatchRingAddress:
      return GetFirstPlane(packages_[kKexSlotBitstreamRing].buffer);
    case kPatchFeedbackAddress:
      return GetFirstPlane(packages_[kKexSlotFeedbackBuffer].buffer);
    case kPatchWorkSurfaceAddress:
      return GetFirstPlane(packages_[kKexSlotPictureSurface].buffer);
    case kPatchInputLumaAddress:
      return planes != nullptr ? planes->GetPlane(0) : nullptr;
    case kPatchInputChromaAddress:
      return planes != nullptr ? planes->GetPlane(1) : nullptr;
    default:
      return nullptr;
  }
}

bool KexPackagePlayback::GetPatchValue(const VideoDevice& device, u32 kind, u32* value,
                                       u32* bytes) const {
  const auto set = [&](u32 newValue, u32 newBytes = sizeof(u32)) {
    *value = newValue;
    *bytes = newBytes;
    return true;
  };
  const auto getPitch = [&](u32 plane) {
    VideoResource* const surface = packages_[kKexSlotPictureSurface].buffer;
    return surface != nullptr &&
           set(GetFramePlane(surface, plane)->GetPitchInFormat(SurfaceFormat::R8));
  };
  const bool isTiled = device.kexEncodeOptions->refTilingFormat != 0;
  const KexGpuBuffer* const input = packages_[kKexSlotInput].input;
  const auto* const picture =
      static_cast<const KexEncodePackage*>(packages_[kKexSlotEncode].payload);
  switch (kind) {
    case kPatchNothing:
      return set(0, 0);
    case kPatchRingBytes:
      return set(packages_[kKexSlotBitstreamRing].value);
    case kPatchFeedbackCount:
      return set(packages_[kKexSlotFeedbackBuffer].value);
    case kPatchWorkSurfaceLumaPitch:
      return getPitch(0);
    case kPatchWorkSurfaceChromaPitch:
      return getPitch(1);
    case kPatchReferenceTilingA:
      return set(isTiled ? 1 : 0, 1);
    case kPatchReferenceTilingB:
      return set(isTiled ? 2 : 0, 1);
    case kPatchInputLumaPitch:
      return input != nullptr && set(input->lumaPitch);
    case kPatchInputChromaPitch:
      return input != nullptr && set(input->chromaPitch);
    case kPatchInputChromaRow:
      return input != nullptr && set(input->chromaRow);
    case kPatchClearA:
    case kPatchClearB:
      return set(0, 1);
    case kPatchMaxBitstreamBytes:
      return picture != nullptr && set(picture->allowedMaxBitstreamSize);
    default:
      return false;
  }
}

// --- Queue

KexPlaybackTaskQueue::~KexPlaybackTaskQueue() {
  if (inputs_ != nullptr) ROZ_LOG(kLogKexEncode);
}

Result KexPlaybackTaskQueue::Initialize(VideoDevice* device, const KexNotification& notification) {
  if (KexTaskQueue::Initialize(device, notification) != kResultOk) return kResultFailed;
  inputs_.reset(new (std::nothrow) VideoResource*[GetTaskCount()]());
  if (inputs_ == nullptr) return kResultOutOfMemory;
  constexpr ResourceCreateDesc kDesc{.heapType = kHeapOnlySecondAgp,
                                     .flags = kCreateHeapGiven | kCreateAccessedPhysically,
                                     .value = 8,
                                     .accessKind = 2};
  for (u32 i = 0; i < GetTaskCount(); ++i) {
    const Result result = device->CreateResource(&inputs_[i], params_.width, params_.height,
                                                 ResourceFormat::NV12, kDesc);
    if (result != kResultOk) return result;
  }
  return KexGpuBufferPool::Create(device, params_.width, params_.height, false, &pool_);
}

Result KexPlaybackTaskQueue::Release(VideoDevice* device) {
  if (KexTaskQueue::Release(device) != kResultOk) return kResultFailed;
  for (u32 i = 0; inputs_ != nullptr && i < GetTaskCount(); ++i) {
    if (inputs_[i] != nullptr) device->DestroyResource(inputs_[i]);
  }
  inputs_ = nullptr;
  if (pool_ != nullptr) pool_->Destroy(device);
  pool_ = nullptr;
  return kResultOk;
}

KexGpuBuffer* KexPlaybackTaskQueue::BindInputSurface(VideoDevice* device) {
  KexGpuBuffer* buffer = nullptr;
  if (device == nullptr || pool_ == nullptr || pool_->Acquire(device, &buffer) != kResultOk) {
    return nullptr;
  }
  const KexPictureBinding binding{.engineReadsAnyMemory = true};
  if (buffer->BindPicture(device, inputs_[GetCurrentTask()], binding) == kResultOk) return buffer;
  buffer->ReturnToPool(device);
  return nullptr;
}

}  // namespace roz
