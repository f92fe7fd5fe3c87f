#include "gpu/commands/thread_trace_controller.h"

#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

enum State : u32 { kIdle, kTracing, kPaused };

constexpr u32 kEventCountersOn = 23, kEventCountersOff = 24;
constexpr u32 kEventTraceOn = 51, kEventTraceOff = 52;

constexpr u32 kBufferBase = 0x2380, kBufferSize = 0x2381, kTraceMask = 0x2382, kPerfMask = 0x2383,
              kTokenMask = 0x2384, kTraceControl = 0x238E, kBufferControl = 0x238F,
              kTraceEnable = 0x2440;
constexpr u32 kStatusRegisters[] = {0x238C, 0x238D, 0x2390};
constexpr u32 kPatchBufferBase = 140;

// The ends of a copy.
constexpr u32 kFromRegister = 0, kFromValue = 5, kToMemory = 1, kToRegister = 4;

CommandWriter* GetWriter(VideoDevice* device) {
  CommandWriter* const writer = device != nullptr ? device->GetWriter(kEngineMain) : nullptr;
  if (writer == nullptr) ROZ_LOG(kLogTimestamps);
  return writer;
}

const AdapterDescription* GetAdapter(const VideoDevice* device) {
  const bool known =
      device != nullptr && device->shell != nullptr && device->shell->platform != nullptr;
  return known ? &device->shell->platform->adapter : nullptr;
}

}  // namespace

// Registers that moved when the later families came.
struct ThreadTraceController::Registers {
  u32 engineSelect, counterControl, counterWindow, counterSelects, marker;

  static constexpr Registers For(bool is110) {
    if (is110) return {0x200B, 0x21FF, 0x2306, 0x2340, 0x238B};
    return {0xC200, 0xD808, 0xD9E0, 0xD9C0, 0xC343};
  }
};

// Commands join the batch of the pass in progress; without one they make their own.
class ThreadTraceController::OpenBatch {
 public:
  explicit OpenBatch(VideoDevice* device) : writer_(GetWriter(device)) {
    ownsBatch_ = writer_ != nullptr && writer_->reserveWords == 0;
    if (ownsBatch_) writer_->Begin(kBatchWords, false);
  }
  ~OpenBatch() {
    if (ownsBatch_) writer_->Flush();
  }
  OpenBatch(const OpenBatch&) = delete;

 private:
  static constexpr u32 kBatchWords = 500;  // selecting all counters takes up to 360

  CommandWriter* const writer_;
  bool ownsBatch_;
};

ThreadTraceController::ThreadTraceController(const Gpu& gpu)
    : is110_(gpu.packets.generation == PacketGeneration::k110) {}

ThreadTraceController::~ThreadTraceController() {
  if (statusBuffer_ != nullptr) ROZ_LOG(kLogTimestamps);
}

// --- Facts of the GPU

u32 ThreadTraceController::GetEngineCount(VideoDevice* device) const {
  const AdapterDescription* const adapter = GetAdapter(device);
  return adapter != nullptr ? adapter->shaderEngineCount : 0;
}

u32 ThreadTraceController::GetArrayCount(VideoDevice* device) const {
  const AdapterDescription* const adapter = GetAdapter(device);
  return adapter != nullptr ? adapter->shaderArrayCount : 0;
}

// --- Status

Result ThreadTraceController::CreateStatusBuffer(VideoDevice* device) {
  if (statusBuffer_ != nullptr) return kResultOk;
  const u32 bytes = GetEngineCount(device) * sizeof(kStatusRegisters);
  const Result result =
      device->CreateResource(&statusBuffer_, bytes, 1, ResourceFormat::X8,
                             {.heapType = kHeapPreferSecondAgp, .flags = 0, .value = 0x100});
  if (result != kResultOk) ReleaseStatusBuffer(device);
  return result;
}

void ThreadTraceController::ReleaseStatusBuffer(VideoDevice* device) {
  if (statusBuffer_ == nullptr) return;
  device->DestroyResource(statusBuffer_);
  statusBuffer_ = nullptr;
}

u32 ThreadTraceController::ReadWritePointer(VideoDevice* device, u32 engine) {
  constexpr u32 kUnit = 32;
  if (statusBuffer_ == nullptr || engine >= GetEngineCount(device)) return 0;
  if (statusBuffer_->Lock(device, kLockReadOnly) != kResultOk) return 0;
  const u8* const record =
      GetFramePlane(statusBuffer_, 0)->cpuAddress + engine * sizeof(kStatusRegisters);
  const u32 units = *reinterpret_cast<const volatile u32*>(record);
  statusBuffer_->Unlock(device);
  return units * kUnit;
}

// --- Before the start

bool ThreadTraceController::IsValid(VideoDevice* device, const ThreadTraceConfig& wanted) const {
  return wanted.counterControl >= 15 && wanted.mode <= 2 &&
         wanted.targetSh < GetArrayCount(device) && wanted.targetCu < 16;
}

Result ThreadTraceController::Configure(VideoDevice* device, const ThreadTraceConfig& wanted) {
  if (!IsValid(device, wanted)) return 0;
  config = wanted;
  return kResultOk;
}

Result ThreadTraceController::AddPerfCounter(u32 counterId, u32 index) {
  if (counterId >= (is110_ ? 399u : 252u)) return 0;
  if (index < std::size(perfCounters)) {
    perfCounters[index] = {.counterId = counterId, .enabled = true};
    hasCounters_ = true;
  }
  return kResultOk;
}

// --- States

Result ThreadTraceController::Start(VideoDevice* device, std::span<SurfaceBase* const> buffers,
                                    u32 bytes) {
  const bool isGood = std::ranges::all_of(buffers, [&](const SurfaceBase* buffer) {
    return buffer != nullptr && buffer->format == SurfaceFormat::R8 && buffer->GetSize() >= bytes;
  });
  if (state != kIdle || buffers.size() != GetEngineCount(device) || !isGood) return 0;

  const OpenBatch batch(device);
  ProgramBuffers(device, buffers, bytes);
  StartRecording(device);
  state = kTracing;
  return kResultOk;
}

Result ThreadTraceController::Pause(VideoDevice* device) {
  if (state != kTracing || config.mode == 0) return 0;
  const OpenBatch batch(device);
  WriteEvent(device, kEventTraceOff);
  state = kPaused;
  return kResultOk;
}

Result ThreadTraceController::Resume(VideoDevice* device) {
  if (state != kPaused || config.mode == 0) return 0;
  const OpenBatch batch(device);
  WriteEvent(device, kEventTraceOn);
  state = kTracing;
  return kResultOk;
}

Result ThreadTraceController::Stop(VideoDevice* device) {
  if (state == kIdle) return 0;
  const OpenBatch batch(device);
  StopRecording(device);
  state = kIdle;
  return kResultOk;
}

Result ThreadTraceController::InsertMarker(VideoDevice* device, u32 marker) {
  if (state != kTracing) return 0;
  const OpenBatch batch(device);
  Write(device, GetRegisters().marker, marker);
  return kResultOk;
}

// --- Commands

ThreadTraceController::Registers ThreadTraceController::GetRegisters() const {
  return Registers::For(is110_);
}

void ThreadTraceController::Write(VideoDevice* device, u32 reg, u32 value) {
  CommandWriter* const writer = GetWriter(device);
  if (writer == nullptr) return;
  if (is110_) {
    writer->SetConfigRegister(device, reg, value);
  } else {
    writer->CopyData(device, {kFromValue, value}, {kToRegister, reg}, false);
  }
}

void ThreadTraceController::WriteEvent(VideoDevice* device, u32 event) {
  if (CommandWriter* const writer = GetWriter(device)) writer->WriteEvent(device, event);
}

void ThreadTraceController::SelectEngine(VideoDevice* device, u32 engine) {
  Write(device, GetRegisters().engineSelect, ((engine & 0xFF) | 0x6000) << 16);
}

void ThreadTraceController::SelectAllEngines(VideoDevice* device) {
  Write(device, GetRegisters().engineSelect, 0xE0000000);
}

void ThreadTraceController::ProgramBuffers(VideoDevice* device,
                                           std::span<SurfaceBase* const> buffers, u32 bytes) {
  CommandWriter* const writer = GetWriter(device);
  if (writer == nullptr) return;
  writer->FlushCaches(device);
  for (u32 i = 0; i < buffers.size(); ++i) {
    const u64 address = buffers[i]->GetGpuAddress();
    SelectEngine(device, i);
    if (writer->Reserve(device) == kResultOk) {
      writer->context->AddPatchLocation(buffers[i]->allocation, 0, kPatchBufferBase, 2, 0);
    }
    Write(device, kBufferBase, u32(address >> 12));
    Write(device, kBufferSize, bytes >> 12);
    Write(device, kBufferControl, 0x80000000);
  }
  SelectAllEngines(device);

  u32 traceMask = config.maskUpper << 16 | (config.maskSelect & 15) << 8 | 0x1000 |
                  (config.targetSh & 1) << 5 | (config.targetCu & 31);
  u32 perfMask = config.selectHigh << 16 | (config.selectLow & 0xFFFF);
  if (!is110_) {
    traceMask &= ~0xC080u;
    perfMask &= ~0x01000000u;
  }
  Write(device, kTraceMask, traceMask);
  Write(device, kPerfMask, perfMask);
  Write(device, kTokenMask, config.halfMask << 16 | (config.halfMask & 0xFFFF));
  if (hasCounters_) SelectCounters(device);
}

void ThreadTraceController::SelectCounters(VideoDevice* device) {
  const Registers registers = GetRegisters();
  for (u32 i = 0; i < std::size(perfCounters); ++i) Write(device, registers.counterSelects + i, 0);
  for (u32 i = 0; i < std::size(perfCounters); ++i) {
    const ThreadTracePerfCounter& counter = perfCounters[i];
    if (!counter.enabled) continue;
    Write(
        device, registers.counterSelects + i,
        ((counter.counterMask & 15) | counter.highSelect << 4) << 24 | (counter.counterId & 0x1FF));
  }
  Write(device, registers.counterWindow, (config.counterControl & 31) << 8 | 0x7F);
}

void ThreadTraceController::StartRecording(VideoDevice* device) {
  CommandWriter* const writer = GetWriter(device);
  if (writer == nullptr) return;
  const bool enables = GetAdapter(device)->skipsTraceEnable == 0;
  usesEvents_ = config.mode != 0;
  controlWord_ = (config.mode & 3) << 23 | 0x02049249;

  if (enables) Write(device, kTraceEnable, 0x03000000);
  writer->FlushCaches(device);
  Write(device, kTraceControl, (controlWord_ & ~0x400000u) | 0x200000);
  if (usesEvents_) writer->WriteEvent(device, kEventTraceOn);
  if (hasCounters_) {
    Write(device, GetRegisters().counterControl, 0);
    writer->WriteEvent(device, kEventCountersOn);
    Write(device, GetRegisters().counterControl, 1);
  }
}

void ThreadTraceController::StopRecording(VideoDevice* device) {
  constexpr u32 kWhenEqual = 3, kBusy = 0x40000000;
  CommandWriter* const writer = GetWriter(device);
  if (writer == nullptr || statusBuffer_ == nullptr) return;
  writer->FlushCaches(device);
  if (hasCounters_) {
    writer->WriteEvent(device, kEventCountersOff);
    Write(device, GetRegisters().counterControl, 0);
  }
  if (usesEvents_) writer->WriteEvent(device, kEventTraceOff);
  Write(device, kTraceControl, controlWord_ & 0xFF9FFFFF);
  writer->WriteWaitMemory(device, nullptr, kStatusRegisters[1], kWhenEqual, 0, kBusy);

  const SurfaceBase* const status = GetFramePlane(statusBuffer_, 0);
  const u32 engines = GetEngineCount(device);
  u32 offset = 0;
  for (u32 i = 0; i < engines; ++i) {
    SelectEngine(device, i);
    for (const u32 reg : kStatusRegisters) {
      writer->CopyData(device, {kFromRegister, reg}, {kToMemory, offset, status}, true);
      offset += sizeof(u32);
    }
  }
  SelectAllEngines(device);
  if (GetAdapter(device)->skipsTraceEnable == 0) Write(device, kTraceEnable, 0);
}

}  // namespace roz
