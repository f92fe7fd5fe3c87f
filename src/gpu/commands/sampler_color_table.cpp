#include "gpu/commands/sampler_color_table.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/family/gpu.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

constexpr u32 kAddressRegister = 0xA020;  // and the next one; both in units of 256 bytes
constexpr PatchTypes kPatchTable{48, 98};
constexpr u32 kColors = RegisterProgrammer::kCapacity;  // one for each sampler
constexpr u32 kColorWords = 4;

const SurfaceBase& GetTable(VideoResource* resource) { return *GetFramePlane(resource, 0); }

}  // namespace

SamplerColorTable::SamplerColorTable(const Gpu& gpu)
    : hasHighRegister_(gpu.packets.generation != PacketGeneration::k110) {}

SamplerColorTable::~SamplerColorTable() {
  if (resource_ != nullptr) ROZ_LOG(kLogShaderState);
}

Result SamplerColorTable::Create(VideoDevice* device) {
  if (resource_ != nullptr) return kResultOk;
  return device->CreateDefaultResource(&resource_, kColors, 1, ResourceFormat::X32B32G32R32F);
}

void SamplerColorTable::Release(VideoDevice* device) {
  if (resource_ == nullptr) return;
  device->DestroyResource(resource_);
  resource_ = nullptr;
}

void SamplerColorTable::WriteAddress(VideoDevice* device) {
  if (Create(device) != kResultOk) return;
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  const SurfaceBase& table = GetTable(resource_);
  const u64 address = table.GetGpuAddress();
  const u32 words[] = {u32(address >> 8), u32(i32(address >> 32) >> 8)};
  const u32 count = hasHighRegister_ ? 2 : 1;
  if (!writer->MakeRoom(device, 2 + count)) return;

  if (hasHighRegister_) {
    writer->context->AddPatchLocationPair(table.allocation, words[0], kPatchTable.low, 2, words[1],
                                          kPatchTable.high, 3, 0);
  } else {
    writer->context->AddPatchLocation(table.allocation, words[0], kPatchTable.low, 2, 0);
  }
  writer->SetContextRegisters(device, kAddressRegister, words, count);
}

void SamplerColorTable::SetColor(VideoDevice* device, u32 index, const u32 color[4]) {
  if (color == nullptr || index >= kColors) {
    ROZ_LOG(kLogShaderState);
    return;
  }
  if (Create(device) != kResultOk) return;
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  const SurfaceBase& table = GetTable(resource_);
  writer->WritePreambleState(device);  // draws before this one keep their colours
  writer->WriteData(device, table.allocation,
                    table.GetGpuAddress() + index * kColorWords * sizeof(u32), color, kColorWords,
                    1 /*memory*/, false, 0, true);
}

}  // namespace roz
