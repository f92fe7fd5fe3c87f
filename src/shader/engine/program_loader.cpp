#include "shader/engine/program_loader.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/byte_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu.h"
#include "gpu/gpu_address_heap.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/engine/shader_registers.h"

namespace roz {

namespace {

u32 GetCapacity(const VideoResource* buffer) {
  return buffer != nullptr ? buffer->width * buffer->height : 0;
}

u32 GetExportFormats(const PixelStage& stage) {
  const auto found =
      std::ranges::find(stage.contextRegisters, u32(kRegExportFormats), &RegisterValue::reg);
  return found != stage.contextRegisters.end() ? found->value : 0;
}

}  // namespace

ProgramLoader::ProgramLoader(bool stagesCode) : stagesCode_(stagesCode) {}

ProgramLoader::~ProgramLoader() = default;

Result ProgramLoader::Initialize(VideoDevice* device) {
  heap_ = Make<GpuAddressHeap>(*device->shell->gpu);
  return heap_ != nullptr ? heap_->AddBlock(device) : Result{kResultFailed};
}

void ProgramLoader::Release(VideoDevice* device) {
  if (heap_ != nullptr) heap_->ReleaseAll(device);
  heap_.reset();
  if (staging_ != nullptr) device->DestroyResource(staging_);
  staging_ = nullptr;
  stagedBytes_ = 0;
  runs_.clear();
}

Result ProgramLoader::LoadProgramCode(VideoDevice* device, std::span<const u8> code,
                                      bool defersCopy, ProgramSlot* slot) {
  VideoResource* const block = heap_->Allocate(device, u32(code.size()));
  if (block == nullptr) return kResultFailed;
  const ProgramSlot target = {block, heap_->GetAllocationOffset()};
  const Result result = stagesCode_ ? Stage(device, code, target, defersCopy)
                                    : WriteByteBuffer(device, block, target.offset, code);
  if (result != kResultOk) return result;
  heap_->Commit();
  *slot = target;
  return kResultOk;
}

Result ProgramLoader::Stage(VideoDevice* device, std::span<const u8> code,
                            const ProgramSlot& target, bool defersCopy) {
  constexpr u32 kCopyWords = 7;  // at most
  const u32 bytes = RoundUp(u32(code.size()), GpuAddressHeap::kAlignment);
  if (bytes > GetCapacity(staging_) - stagedBytes_) {
    const Result result = GrowStaging(device, stagedBytes_ + bytes);
    if (result != kResultOk) return result;
  }
  // Its lock submits and awaits the copies of earlier batches.
  const Result result = WriteByteBuffer(device, staging_, stagedBytes_, code);
  if (result != kResultOk) return result;
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  if (!defersCopy && !writer->MakeRoom(device, kCopyWords * u32(runs_.size() + 1))) {
    return kResultFailed;
  }

  const bool followsOn = !runs_.empty() && runs_.back().block == target.buffer &&
                         runs_.back().offset + runs_.back().bytes == target.offset;
  if (followsOn) {
    runs_.back().bytes += bytes;
  } else {
    runs_.push_back({target.buffer, target.offset, bytes});
  }
  stagedBytes_ += bytes;
  if (!defersCopy) CopyStaged(device);
  return kResultOk;
}

// What is staged moves along. After a failure everything is as it was.
Result ProgramLoader::GrowStaging(VideoDevice* device, u32 bytes) {
  constexpr u32 kFirstCapacity = 0x40000;
  u32 capacity = kFirstCapacity;
  while (capacity < bytes) capacity *= 2;
  VideoResource* larger = nullptr;
  Result result = CreateByteBuffer(device, &larger, capacity, kHeapOnlySecondAgp);
  if (result != kResultOk) return result;

  if (stagedBytes_ != 0) {
    result = staging_->Lock(device, 0);
    if (result == kResultOk) {
      result = WriteByteBuffer(device, larger, 0,
                               {GetBufferSurface(staging_)->cpuAddress, stagedBytes_});
      staging_->Unlock(device);
    }
    if (result != kResultOk) {
      device->DestroyResource(larger);
      return result;
    }
  }
  if (staging_ != nullptr) device->DestroyResource(staging_);
  staging_ = larger;
  return kResultOk;
}

void ProgramLoader::CopyStaged(VideoDevice* device) {
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  const SurfaceBase* const from = GetBufferSurface(staging_);
  u64 address = from->GetGpuAddress();
  for (const Run& run : runs_) {
    const SurfaceBase* const to = GetBufferSurface(run.block);
    writer->DmaTransfer(device, to->allocation, to->GetGpuAddress() + run.offset, from->allocation,
                        address, run.bytes);
    address += run.bytes;
  }
  runs_.clear();
  stagedBytes_ = 0;
}

Result ProgramLoader::LoadPixelProgram(VideoDevice* device, const PixelStage& stage,
                                       ProgramSlot* slot) {
  if (stage.patchOffsets.empty()) return LoadProgramCode(device, stage.code, false, slot);

  const u32 table = GetPixelTableOffset(stage), bytes = (table + 2) * sizeof(u32);
  const std::unique_ptr<u8[]> image(new (std::nothrow) u8[bytes]());
  if (image == nullptr) return kResultFailed;
  std::ranges::copy(stage.code, image.get());
  std::memcpy(image.get() + stage.code.size(), stage.variants.data(), stage.variants.size_bytes());
  const u32 formats = GetExportFormats(stage);
  std::memcpy(image.get() + table * sizeof(u32), &formats, sizeof(formats));
  return LoadProgramCode(device, {image.get(), bytes}, false, slot);
}

u32 GetPixelTableOffset(const PixelStage& stage) {
  const u32 bytes = u32(stage.code.size() + stage.variants.size_bytes());
  // Both words in the same 256 bytes.
  return bytes / sizeof(u32) + (bytes % 256 > 0xF8 ? 1 : 0);
}

}  // namespace roz
