#include "encode/kex/task/kex_firmware_interface.h"

#include <algorithm>
#include <cstring>

#include "core/device/device_shell.h"
#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/resource/allocation_handles.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "encode/kex/task/transport_stuffing.h"
#include "gpu/family/gpu.h"
#include "gpu/family/kex_family_limits.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/os.h"
#include "platform/rounding.h"

namespace roz {

namespace {

constexpr u32 kPrimaryBytes = 1887440, kSecondaryBytes = 512000;  // most bytes of one output
constexpr u32 kWorkAreaBytes = 27904;
constexpr u32 kSimulateOutput = 0x10;  // toss point: tasks complete by themselves
constexpr u32 kValid = 1, kBroken = 2;

constexpr u32 kNoPictureType = 0;
constexpr u32 kPictureTypes[] = {3, kNoPictureType, 2, 1, 5};  // by the firmware's number

// Requests to the kernel driver about memory that only the engine sees.
constexpr u32 kLocalBufferEscape = 0x2000000;
enum LocalBufferFunction : u32 { kRegister = 0x150050, kUnregister, kGetSize };

struct LocalBufferRequest {
  u32 bytes;  // of what follows
  u32 headBytes = 16;
  u32 function;
  u32 words3[2] = {};
  u32 payload[9] = {};  // the first word is its size
};

bool SendRequest(VideoDevice* device, LocalBufferFunction function, u32 payloadBytes, u32 handle,
                 u32 outBytes, u32* out) {
  LocalBufferRequest request = {.bytes = 16 + payloadBytes, .function = function};
  if (payloadBytes != 0) request.payload[0] = payloadBytes;
  request.payload[2] = handle;
  return device->SendEscape(kLocalBufferEscape, sizeof(u32) + request.bytes, &request, outBytes,
                            out, 0) == 0;
}

}  // namespace

KexFirmwareInterface::~KexFirmwareInterface() {
  if (isOpen_) ROZ_LOG(kLogKexEncode);
}

// --- Buffers

Result KexFirmwareInterface::Initialize(VideoDevice* device, const KexNotification&) {
  const KexEncodeOptions* const options =
      device != nullptr ? device->kexEncodeOptions.get() : nullptr;
  if (options == nullptr || output_.mode == 0 || output_.mode >= std::size(kKexOutputModes)) {
    return kResultFailed;
  }
  feedbackCount_ = options->numFeedbackDisplay;
  if (output_.feedbackCount != 0 &&
      feedbackCount_ != device->GetSettingValue(kSetting_KEXNumFeedbackH264Display)) {
    constexpr u32 kLeast = 4;  // of the first engines
    const bool isFirst = device->shell->gpu->kex.generation == 1;
    feedbackCount_ = isFirst ? std::max(output_.feedbackCount, kLeast) : output_.feedbackCount;
  }
  taskCount_ = options->numTasksDisplay;
  // All of these may come from the registry.
  constexpr u32 kMostBytes = 0x7FFFFFFF, kMostTasks = 1024;  // bytes of a buffer
  const u32 count = options->minOutputsDisplay;
  const u64 recordBytes = sizeof(KexFeedbackRecord) + u64(options->extraFeedbackSize);
  if (feedbackCount_ == 0 || recordBytes > (kMostBytes - 2 * sizeof(u32)) / feedbackCount_ ||
      taskCount_ == 0 || taskCount_ > kMostTasks || count == 0 ||
      count > kMostBytes / kPrimaryBytes) {
    return kResultFailed;
  }
  recordBytes_ = u32(recordBytes);

  const KexOutputMode& mode = kKexOutputModes[output_.mode];
  primary_.type = mode.primaryType;
  primary_.bytes = count * kPrimaryBytes;
  primary_.stagingBytes = bitstreamBufferSize = kPrimaryBytes;
  secondary_.type = mode.secondaryType;
  secondary_.bytes = count * kSecondaryBytes;
  secondary_.stagingBytes = kSecondaryBytes;
  const Result result = CreateBuffers(device);
  isOpen_ = result == kResultOk;
  return result;
}

Result KexFirmwareInterface::CreateBuffers(VideoDevice* device) {
  for (Ring* ring : {&primary_, &secondary_}) {
    const Result result = ring->type != 0 ? CreateRing(device, *ring) : kResultOk;
    if (result != kResultOk) return result;
  }
  if (output_.localMode && CreateLocalBuffer(device) != kResultOk) return kResultFailed;

  tasks_.reset(new (std::nothrow) std::unique_ptr<KexPackageSet>[taskCount_]);
  if (tasks_ == nullptr) return kResultFailed;
  for (u32 i = 0; i < taskCount_; ++i) {
    tasks_[i] = Make<KexPackageSet>(kKexDisplayTask, writer_);
    if (tasks_[i] == nullptr) return kResultFailed;
  }
  const Result result =
      output_.localMode ? CreateLocalPictures(device) : CreatePictureSurface(device);
  return result == kResultOk ? MapFeedback(device) : result;
}

Result KexFirmwareInterface::CreateRing(VideoDevice* device, Ring& ring) {
  ring.staging.reset(new (std::nothrow) u8[ring.stagingBytes]());
  if (ring.staging == nullptr) return kResultOutOfMemory;
  constexpr u32 kWidth = 1024;
  if (device->CreateResource(&ring.buffer, kWidth, RoundUp(ring.bytes, kWidth) / kWidth,
                             ResourceFormat::X8, {7, 0x2801, 0, 8, 3}) != kResultOk ||
      ring.buffer->Lock(device, 0) != kResultOk) {
    return kResultFailed;
  }
  ring.cpu = GetFramePlane(ring.buffer, 0)->cpuAddress;
  return kResultOk;
}

Result KexFirmwareInterface::MapFeedback(VideoDevice* device) {
  constexpr u32 kWidth = 256;
  const u32 bytes = 2 * sizeof(u32) + feedbackCount_ * recordBytes_;
  if (device->CreateResource(&feedbackBuffer_, kWidth, RoundUp(bytes, kWidth) / kWidth,
                             ResourceFormat::X8, {7, 0x2801, 0, 8, 3}) != kResultOk ||
      feedbackBuffer_->Lock(device, 0) != kResultOk) {
    return kResultFailed;
  }
  feedback_ = GetFramePlane(feedbackBuffer_, 0)->cpuAddress;
  std::memset(feedback_, 0, bytes);
  readIndex_ = reinterpret_cast<u32*>(feedback_);
  writeIndex_ = readIndex_ + 1;
  return kResultOk;
}

Result KexFirmwareInterface::CreatePictureSurface(VideoDevice* device) {
  if (device->CreateResource(&pictureSurface, RoundUp(output_.width, 16),
                             2 * RoundUp(output_.height, 32), ResourceFormat::NV12,
                             {5, 0x2801, 0, 0x100, 0}) != kResultOk) {
    return kResultFailed;
  }
  const SurfacePlanes* const planes = pictureSurface->GetPlaneSet(kFrame);
  lumaPitch = planes->GetPlane(0)->pitch * planes->GetPlane(0)->bytesPerElement;
  chromaPitch = planes->GetPlane(1)->pitch * planes->GetPlane(1)->bytesPerElement;
  return kResultOk;
}

Result KexFirmwareInterface::CreateLocalBuffer(VideoDevice* device) {
  u32 answer[5] = {};
  if (!SendRequest(device, kGetSize, 0, 0, sizeof(answer), answer) || answer[2] == 0) {
    return kResultFailed;
  }
  constexpr u32 kWidth = 1024;
  const u32 rows = answer[2] / kWidth + (answer[2] % kWidth != 0);
  if (device->CreateResource(&localBuffer_, kWidth, rows, ResourceFormat::X8,
                             {6, 0x2801, 0, 8, 0}) != kResultOk ||
      device->surfaceBlitter->ColorFill(device, localBuffer_, 0) != kResultOk) {
    return kResultFailed;
  }
  const AllocationHandles* const handles = GetFramePlane(localBuffer_, 0)->allocation;
  isLocalRegistered_ = handles != nullptr && handles->GetHandleCount() != 0 &&
                       SendRequest(device, kRegister, 36, handles->GetHandle(0), 4, answer);
  return isLocalRegistered_ ? kResultOk : kResultFailed;
}

// Two pictures and the encoder's work areas in one piece, with the pitch that pictures have.
Result KexFirmwareInterface::CreateLocalPictures(VideoDevice* device) {
  const u32 height = RoundUp(output_.height, 32);
  VideoResource* probe = nullptr;
  if (device->CreateResource(&probe, RoundUp(output_.width, 16), height, ResourceFormat::NV12,
                             {2, 1, 0, 0x100, 0}) != kResultOk) {
    return kResultFailed;
  }
  const SurfacePlanes* const planes = probe->GetPlaneSet(kFrame);
  lumaPitch = planes->GetPlane(0)->pitch * planes->GetPlane(0)->bytesPerElement;
  chromaPitch = planes->GetPlane(1)->pitch * planes->GetPlane(1)->bytesPerElement;
  device->DestroyResource(probe);

  const u32 pictureBytes = RoundUp(lumaPitch * height * 3, 256);
  constexpr u32 kAreaCount = 4;
  const u32 rows = (lumaPitch - 1 + kAreaCount * kWorkAreaBytes + pictureBytes) / lumaPitch + 1;
  if (device->CreateResource(&pictureSurface, lumaPitch, rows & ~1u, ResourceFormat::X8,
                             {6, 0x801, 0, 0x100, 0}) != kResultOk) {
    return kResultFailed;
  }
  for (u32 i = 0; i < kAreaCount; ++i) {
    workAreas.offsets[i] = pictureBytes + i * kWorkAreaBytes;
    workAreas.sizes[i] = kWorkAreaBytes;
  }
  return kResultOk;
}

Result KexFirmwareInterface::Release(VideoDevice* device) {
  if (device == nullptr) return kResultFailed;
  if (isOpen_) DrainFirmware();
  isOpen_ = false;
  if (isLocalRegistered_) {
    u32 answer = 0;
    if (!SendRequest(device, kUnregister, 16, 0, sizeof(answer), &answer)) ROZ_LOG(kLogKexEncode);
    isLocalRegistered_ = false;
  }
  readIndex_ = writeIndex_ = nullptr;
  GiveBack(device, pictureSurface);
  GiveBack(device, feedbackBuffer_);
  for (Ring* ring : {&primary_, &secondary_}) {
    GiveBack(device, ring->buffer);
    *ring = {};
  }
  GiveBack(device, localBuffer_);
  tasks_ = nullptr;
  for (StuffedOutput& output : stuffed_) output = {};
  return kResultOk;
}

void KexFirmwareInterface::GiveBack(VideoDevice* device, VideoResource*& resource) {
  if (resource == nullptr) return;
  if (resource->locked) resource->Unlock(device);
  device->DestroyResource(resource);
  resource = nullptr;
}

void KexFirmwareInterface::DrainFirmware() {
  constexpr u32 kStepMs = 60, kMostMs = 2000;
  for (u32 waited = 0; *writeIndex_ != *readIndex_ && waited < kMostMs; waited += kStepMs) {
    *readIndex_ = *writeIndex_;
    os::Sleep(kStepMs);
  }
  os::Sleep(kStepMs);
}

// --- Tasks

Result KexFirmwareInterface::AcquireTask(VideoDevice* device, KexPackageSet** task) {
  if (task == nullptr || !isOpen_) return kResultFailed;
  *task = tasks_[currentTask_].get();
  return (*task)->Reset(device);
}

Result KexFirmwareInterface::Submit(VideoDevice* device) {
  if (device == nullptr || !isOpen_) return kResultFailed;
  KexPackageSet& task = *tasks_[currentTask_];
  Result result = writer_->BeginCommandBuffer(device);
  if (result != kResultOk) return result;

  constexpr u32 kNoFeedback = 0xFFFFFFFF;
  writer_->BeginTask(task.operation, 0, 0, kNoFeedback, 0);
  // A ring that doesn't exist is a package that isn't there.
  writer_->SetPackage(kKexSlotBitstreamRing, {.buffer = primary_.buffer, .value = primary_.bytes});
  writer_->SetPackage(kKexSlotSecondaryRing,
                      {.buffer = secondary_.buffer, .value = secondary_.bytes});
  writer_->SetPackage(kKexSlotFeedbackBuffer, {.buffer = feedbackBuffer_, .value = feedbackCount_});
  writer_->SetPackage(kKexSlotPictureSurface, {.buffer = pictureSurface});

  result = task.SubmitPackages(device);
  if (result == kResultOk) result = writer_->WriteTask(device);
  if (result == kResultOk) result = writer_->SubmitUnlessTossed(device);
  writer_->Reset();
  if (result != kResultOk) return result;

  if ((device->kexEncodeOptions->tossPoints & kSimulateOutput) != 0) {
    CompleteOne(currentTask_ % feedbackCount_, false);
  }
  currentTask_ = (currentTask_ + 1) % taskCount_;
  return kResultOk;
}

// In the firmware's place.
void KexFirmwareInterface::CompleteOne(u32 index, bool hasOutput) {
  auto* const record = reinterpret_cast<KexFeedbackRecord*>(GetRecord(index));
  record->status = 0;
  record->hasOutput = hasOutput;
  if (hasOutput) record->bytes = 1;
  *writeIndex_ = GetNext(index);
}

// --- Outputs

u8* KexFirmwareInterface::GetRecord(u32 index) const {
  return feedback_ + 2 * sizeof(u32) + index * recordBytes_;
}

KexFeedbackRecord KexFirmwareInterface::ReadRecord(u32 index) const {
  KexFeedbackRecord record;
  std::memcpy(&record, GetRecord(index), sizeof(record));
  return record;
}

u32 KexFirmwareInterface::GetWriteIndex() const {
  const u32 index = *writeIndex_;
  if (index < feedbackCount_) return index;
  ROZ_LOG(kLogKexEncode);
  return *readIndex_;
}

Result KexFirmwareInterface::QueryOutputs(VideoDevice* device, u32* count,
                                          KexOutputDescriptor* outputs, bool) {
  if (device == nullptr || count == nullptr || !isOpen_) return kResultFailed;
  if ((device->kexEncodeOptions->tossPoints & kSimulateOutput) != 0) {
    os::Sleep(1);
    CompleteOne(GetWriteIndex(), true);
  }

  const u32 capacity = *count, end = GetWriteIndex();
  u32 number = nextNumber_;
  *count = 0;
  for (u32 i = *readIndex_; i != end; i = GetNext(i)) {
    const KexFeedbackRecord record = ReadRecord(i);
    const bool hasPrimary = record.hasOutput != 0 && primary_.type != 0;
    const bool hasSecondary = record.hasSecondOutput != 0 && secondary_.type != 0;
    if (outputs == nullptr) {
      *count += u32(hasPrimary) + u32(hasSecondary);
      continue;
    }

    if (record.ringIndex != 0) ROZ_LOG(kLogKexEncode);  // an error
    if (hasPrimary) {
      if (*count == capacity) break;
      KexOutputDescriptor& out = outputs[(*count)++];
      out.number = number;
      FillCommon(i, primary_, &out);
      FillPrimary(record, &out);
    }
    if (hasSecondary) {
      if (*count == capacity) break;
      KexOutputDescriptor& out = outputs[(*count)++];
      out.number = number;
      FillCommon(i, secondary_, &out);
      FillSecondary(record, &out);
    }
    if (hasPrimary || hasSecondary) {
      ++number;
    } else if (number == nextNumber_) {
      *readIndex_ = GetNext(i);
    }
  }
  return kResultOk;
}

void KexFirmwareInterface::FillCommon(u32 index, const Ring& ring, KexOutputDescriptor* out) const {
  out->status = kValid;
  out->type = ring.type;
  out->recordBytes = recordBytes_;
  out->record = GetRecord(index);
}

// Null when the firmware's numbers make no sense.
u8* KexFirmwareInterface::Locate(const Ring& ring, u32 start, u32 bytes) {
  if (start > ring.bytes || bytes > ring.bytes) return nullptr;
  const u32 bytesToEnd = ring.bytes - start;
  if (bytes <= bytesToEnd) return ring.cpu + start;
  if (bytes > ring.stagingBytes) return nullptr;
  std::memcpy(ring.staging.get(), ring.cpu + start, bytesToEnd);
  std::memcpy(ring.staging.get() + bytesToEnd, ring.cpu, bytes - bytesToEnd);
  return ring.staging.get();
}

void KexFirmwareInterface::FillPrimary(const KexFeedbackRecord& record, KexOutputDescriptor* out) {
  const KexOutputMode& mode = kKexOutputModes[output_.mode];
  if (mode.hasVideo) {
    if (record.pictureType >= std::size(kPictureTypes) ||
        kPictureTypes[record.pictureType] == kNoPictureType) {
      ROZ_LOG(kLogKexEncode);
      out->status = kBroken;
      return;
    }
    out->pictureType = kPictureTypes[record.pictureType];
  }
  std::ranges::copy(record.streamWords, out->streamWords);
  for (u32 bit = 0; bit < 4; ++bit) out->flags[bit] = record.flags >> bit & 1;

  // Words 0 to 10 of the record's Display part; bits 0 and 1 of the second become bytes.
  std::ranges::copy(record.displayWords, out->words17);
  const u32 bits = record.displayWords[1];
  out->words17[1] = (bits & 1) | (bits & 2) << 7;

  const u32 size = record.bytes - record.excludedBytes;
  u8* const data =
      record.excludedBytes <= record.bytes ? Locate(primary_, record.start, size) : nullptr;
  if (data == nullptr || (!mode.isWrapped && record.fillerBytes > size)) {
    ROZ_LOG(kLogKexEncode);
    out->status = kBroken;
    return;
  }
  out->data = data;
  out->size = size;
  if (mode.hasVideo && record.fillerBytes > kMostUnfilledBytes)
    AddStuffing(record.fillerBytes, out);
}

void KexFirmwareInterface::FillSecondary(const KexFeedbackRecord& record,
                                         KexOutputDescriptor* out) {
  std::ranges::copy(record.secondStreamWords, out->streamWords);
  const u32 size = record.secondBytes - record.secondExcludedBytes;
  u8* const data = record.secondExcludedBytes <= record.secondBytes
                       ? Locate(secondary_, record.secondStart, size)
                       : nullptr;
  if (data == nullptr) {
    ROZ_LOG(kLogKexEncode);
    out->status = kBroken;
    return;
  }
  out->data = data;
  out->size = size;
}

void KexFirmwareInterface::AddStuffing(u32 bytes, KexOutputDescriptor* out) {
  if (!kKexOutputModes[output_.mode].isWrapped) {
    WriteFillerUnit(out->data + out->size, bytes);
    return;
  }
  if (out->size > kPrimaryBytes) return;

  // The output may have been asked for before.
  auto place = std::ranges::find(stuffed_, out->number, &StuffedOutput::number);
  if (place == std::end(stuffed_)) place = std::ranges::find(stuffed_, 0u, &StuffedOutput::number);
  if (place == std::end(stuffed_)) return;
  if (place->data == nullptr) place->data.reset(new (std::nothrow) u8[kPrimaryBytes]);
  if (place->data == nullptr) return;

  std::memcpy(place->data.get(), out->data, out->size);
  const u32 size = AppendTransportStuffing(place->data.get(), out->size, kPrimaryBytes, bytes,
                                           output_.usesFirstPid ? 0x11 : 0x21);
  if (size == out->size) return;
  place->number = out->number;
  out->data = place->data.get();
  out->size = size;
}

Result KexFirmwareInterface::ReleaseOutputs(VideoDevice* device, u32 number) {
  if (device == nullptr || !isOpen_) return kResultFailed;
  if (number < nextNumber_) return kResultOk;

  const u32 end = GetWriteIndex();
  u32 i = *readIndex_;
  for (; i != end; i = GetNext(i)) {
    const KexFeedbackRecord record = ReadRecord(i);
    const bool hasOutput = (record.hasOutput != 0 && primary_.type != 0) ||
                           (record.hasSecondOutput != 0 && secondary_.type != 0);
    if (!hasOutput) continue;
    if (nextNumber_ > number) break;
    ++nextNumber_;
  }
  *readIndex_ = i;
  for (StuffedOutput& output : stuffed_) {
    if (output.number < nextNumber_) output.number = 0;
  }
  return kResultOk;
}

}  // namespace roz
