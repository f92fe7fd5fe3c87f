#include "gpu/commands/register_job_writer.h"

#include <algorithm>
#include <new>

#include "core/device/device_shell.h"
#include "core/device/job_tags.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

constexpr u32 kPatchLow = 88, kPatchHigh = 113;

constexpr u32 kUnlock = 0x4077, kPort = 0x40AF, kPortData = 0x40AE;
constexpr u32 kPortSetup = 0x01400200;

}  // namespace

Result RegisterJobWriter::Create(VideoDevice* device, std::unique_ptr<RegisterJobWriter>* out) {
  if (device == nullptr || out == nullptr) return 0;
  out->reset();
  if (device->shell->gpu->packets.generation < PacketGeneration::k141)
    return kResultNotHandled;  // no such registers
  CommandWriter* const writer = device->GetWriter(kEngineRegisterJobs);
  if (writer == nullptr || writer->context == nullptr) return 0;
  std::unique_ptr<RegisterJobWriter> made(new (std::nothrow) RegisterJobWriter(*writer));
  if (made == nullptr) return kResultOutOfMemory;

  constexpr u32 kSizeA = 32768, kSizeB = 128;
  const Result result =
      writer->context->Begin(&made->contextId_, kSizeA, kSizeB, 0, &made->hostReference_);
  if (result != kResultOk) return result;
  if (made->contextId_ == 0) ROZ_LOG(kLogEncodePath);
  writer->context->Acquire();
  made->isOpen_ = true;
  *out = std::move(made);
  return kResultOk;
}

RegisterJobWriter::~RegisterJobWriter() {
  if (isOpen_) ROZ_LOG(kLogEncodePath);
}

void RegisterJobWriter::Close() {
  if (!isOpen_) return;
  isOpen_ = false;
  writer_.context->End(contextId_, hostReference_);
}

void RegisterJobWriter::Write(VideoDevice* device, u32 reg, u32 value, u32 byteMask, u32 space) {
  writer_.WriteRegisterWord(device, reg, byteMask, space, value);
}

// The high half first, in the register above.
void RegisterJobWriter::WriteAddress(VideoDevice* device, u32 lowRegister,
                                     VideoResource* resource) {
  constexpr u32 kWords = 4;
  if (!writer_.MakeRoom(device, kWords)) return;
  const SurfaceBase* const surface = GetFramePlane(resource, 0);
  const u64 address = surface->GetGpuAddress();
  writer_.context->AddPatchLocationPair(surface->allocation, u32(address), kPatchLow, 3,
                                        u32(address >> 32), kPatchHigh, 1, 0);
  Write(device, lowRegister + 1, u32(address >> 32));
  Write(device, lowRegister, u32(address));
}

void RegisterJobWriter::WriteTableLoad(VideoDevice* device, VideoResource* table,
                                       const TableLoad& load) {
  WriteAddress(device, 0x40F2, table);
  Write(device, 0x4062, load.size);
  Write(device, 0x4063, load.d << 4 | load.c << 2 | load.b << 1 | load.start);
  const u32 wait = load.start == 0 ? 1 : 0xF;
  Write(device, kPort, wait);
  Write(device, kPortData, kPortSetup);
  Write(device, 0x4065, wait, 3, 3);
}

Result RegisterJobWriter::EmitJob(VideoDevice* device, const RegisterJob& job) {
  // Stacked fields have no one address.
  const auto hasAddress = [](VideoResource* resource) {
    return resource != nullptr && resource->GetPlaneSet(kFrame) != nullptr &&
           GetFramePlane(resource, 0) != nullptr;
  };
  if (device == nullptr || !hasAddress(job.startTable) || !hasAddress(job.output) ||
      !hasAddress(job.input) || !hasAddress(job.secondOutput) ||
      !std::ranges::all_of(job.tables, hasAddress)) {
    ROZ_LOG(kLogEncodePath);
    return 0;
  }
  const auto word = [&](u32 number) { return job.words[number - 1]; };

  for (VideoResource* resource : {job.output, job.input, job.secondOutput}) {
    resource->NotifyAccess(device, kAccessWrite);
  }
  writer_.Begin(512, true);

  // The engine's start-up.
  Write(device, kUnlock, 1);
  Write(device, kPortData, kPortSetup);
  Write(device, kPort, 0x10000);
  Write(device, kUnlock, 0x10000, 3, 3);
  Write(device, kUnlock, 0);
  Write(device, kPort, 0);
  Write(device, kUnlock, 0x10000, 3, 3);

  Write(device, 0x4041, 0x7F);
  Write(device, 0x4060, word(5) << 4 | word(4) << 3 | word(3));
  Write(device, 0x4061, word(2) << 16 | word(1));
  Write(device, 0x4044, word(8) != 0 ? word(8) | 0x10000 : 0);
  Write(device, 0x4045, word(7) << 3 | word(6) << 2 | 0x202);
  WriteAddress(device, 0x40F4, job.output);

  constexpr TableLoad kLoads[] = {
      {0, 0, 0, 0x80, 0}, {0, 0, 1, 0x80, 0}, {0, 0, 2, 0x80, 0}, {0, 1, 0, 0x40, 1},
      {0, 1, 1, 0xC0, 1}, {0, 1, 2, 0x40, 1}, {0, 1, 3, 0xC0, 1},
  };
  for (u32 i = 0; i < std::size(kLoads); ++i) WriteTableLoad(device, job.tables[i], kLoads[i]);

  Write(device, 0x4046, word(10) << 9 | word(9));
  Write(device, 0x404D, word(11) >> 4);
  WriteAddress(device, 0x40F8, job.input);
  Write(device, 0x404B, word(14));
  Write(device, 0x404C, word(15));
  Write(device, 0x4066, (word(13) & 0xFFFFFFF0) << 12 | word(12) >> 4);
  Write(device, 0x4067, 0);
  Write(device, 0x4068, word(16));
  Write(device, 0x4069, word(17));
  WriteTableLoad(device, job.startTable, {1, 0, 0, 0, 0});
  WriteAddress(device, 0x4104, job.secondOutput);
  Write(device, 0x4040, 0, 0, 4);  // go

  // Jobs and the main engine's work on the output may have to take turns.
  CommandWriter* const main = device->GetWriter(kEngineMain);
  const bool serializes = device->GetSettingValue(kSetting_HWKDX_Serialize) != 0 && main != nullptr;
  if (serializes) main->context->NoteRead(job.output);
  writer_.context->WaitToWrite(job.output);

  writer_.SetJobTagBit(kTagRegisterJob);
  writer_.Flush();
  writer_.FinishFrame(device);
  writer_.context->NoteWritten(job.output);
  if (serializes) main->context->WaitToRead(job.output);

  // A lock waits until the engine is done.
  for (VideoResource* resource : {job.output, job.secondOutput}) resource->Lock(device, 0);
  for (VideoResource* resource : {job.secondOutput, job.output}) {
    if (resource->locked) resource->Unlock(device);
  }
  return kResultOk;
}

}  // namespace roz
