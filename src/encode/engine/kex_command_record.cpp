#include "encode/engine/kex_command_record.h"

#include <algorithm>
#include <new>

#include "core/adapter/engine_power_control.h"
#include "core/device/device_shell.h"
#include "core/device/kex_encode_options.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "diagnostics/shared_page_registry.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

constexpr EngineKind kEngine = kEngineKexDual;
constexpr u32 kLoadLevel = 3;

// Each command is led by its size in bytes and its type.
enum CommandType : u32 {
  kPage = 3,
  kOpen = 0x01000001,
  kClose = 0x02000001,
  kExecute = 0x03000006
};

SharedPageRegistry* GetRegistry(VideoDevice* device) {
  EnginePowerControl* const power = device->shell->enginePower.get();
  return power != nullptr ? power->sharedPages.get() : nullptr;
}

}  // namespace

Result KexCommandRecord::Create(VideoDevice* device, std::unique_ptr<KexCommandRecord>* out) {
  if (device == nullptr || out == nullptr) return kResultFailed;
  out->reset();
  std::unique_ptr<KexCommandRecord> record(new (std::nothrow) KexCommandRecord);
  if (record == nullptr) return kResultOutOfMemory;
  if (record->Register(device) != kResultOk) return kResultFailed;

  record->BeginCommand(kOpen, 2);
  if (record->Submit(device) != kResultOk) {
    record->Unregister(device);
    return kResultFailed;
  }
  *out = std::move(record);
  return kResultOk;
}

Result KexCommandRecord::Destroy(VideoDevice* device) {
  if (device == nullptr) return kResultFailed;
  BeginCommand(kClose, 2);
  const Result result = Submit(device);
  Unregister(device);
  return result;
}

Result KexCommandRecord::Register(VideoDevice* device) {
  const KexEncodeOptions* const options = device->kexEncodeOptions.get();
  if (options == nullptr) return kResultFailed;
  if (options->disableTaskSubmission) return kResultOk;
  CommandWriter* const writer = device->GetWriter(kEngine);
  if (writer == nullptr || !writer->context->HasOwnContext()) return kResultFailed;

  SharedPageRegistry* const registry = GetRegistry(device);
  if (registry == nullptr || registry->Register(device, kLoadLevel, kEngine, &pageIndex_, &pageId_,
                                                &pageReference_) != kResultOk) {
    return kResultFailed;
  }
  writer_ = writer;
  return kResultOk;
}

void KexCommandRecord::Unregister(VideoDevice* device) {
  if (writer_ == nullptr) return;
  GetRegistry(device)->Unregister(device, pageIndex_);
  writer_ = nullptr;
}

u32* KexCommandRecord::BeginCommand(u32 type, u32 words) {
  submission_.Clear();
  const u32 page[] = {3 * sizeof(u32), kPage, pageId_};
  submission_.Append(page);
  u32* const command = submission_.Append(words);
  command[0] = words * sizeof(u32);
  command[1] = type;
  return command + 2;
}

Result KexCommandRecord::Submit(VideoDevice* device) {
  return writer_ != nullptr ? submission_.Submit(device, *writer_) : kResultOk;
}

Result KexCommandRecord::AppendCommands(VideoDevice* device,
                                        std::span<const KexCommandEntry> entries) {
  if (device == nullptr) return kResultFailed;
  const KexCommandEntry* last[5] = {};  // by kind
  for (const KexCommandEntry& entry : entries) {
    if (entry.kind < KexCommandEntry::kParameters || entry.kind > KexCommandEntry::kSecondInput) {
      return kResultFailed;
    }
    last[entry.kind] = &entry;
  }
  if (std::ranges::count(last, nullptr) > 1) return kResultFailed;

  u32* words = BeginCommand(kExecute, 11);
  words = std::ranges::copy(last[KexCommandEntry::kParameters]->parameters, words).out;
  for (u32 kind = KexCommandEntry::kOutput; kind <= KexCommandEntry::kSecondInput; ++kind) {
    VideoResource* const picture = last[kind]->picture;
    const SurfacePlanes* const planes = picture != nullptr ? picture->GetPlaneSet(kFrame) : nullptr;
    if (planes == nullptr || planes->Count() == 0) return kResultFailed;
    submission_.WriteAddress(*planes->GetPlane(0), words + 1, words);
    submission_.UseResource(picture, kind != KexCommandEntry::kOutput);
    words += 2;
  }
  return Submit(device);
}

}  // namespace roz
