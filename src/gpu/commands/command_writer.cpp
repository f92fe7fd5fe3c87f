#include "gpu/commands/command_writer.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/packet_form.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "gpu/commands/sampler_color_table.h"
#include "gpu/family/gpu.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

using enum PacketGeneration;

constexpr u32 kEventShadersDone = 7;
constexpr u32 kEventAllDone = 40;
constexpr u32 kWholeMemory = 0xFFFFFFFF;

// What an event waits for decides how the GPU takes it.
constexpr u8 kEventIndex[] = {
    7, 3, 3, 3, 5, 0, 0, 4, 0, 7,  // 0
    0, 0, 0, 0, 7, 4, 4, 0, 0, 7,  // 10
    5, 1, 0, 0, 0, 0, 0, 0, 0, 0,  // 20
    2, 0, 3, 0, 0, 0, 0, 7, 0, 0,  // 30
    5, 0, 0, 5, 0, 5, 0, 6, 6, 0,  // 40
    0, 0, 0, 0, 0, 0,              // 50
};
constexpr u32 kOtherEventIndex = 7;

constexpr u32 kPrimaryConfig = 0xA0D4;
constexpr u32 kPrimitiveType110 = 0x2256, kPrimitiveType = 0xC242;
constexpr u32 kPrimitiveGroups = 0xA2AA, kPatchSetup = 0xA2D6;  // 120 to 135
constexpr u32 kPrimitiveGroups141 = 0xC258, kPrimitiveGroups143 = 0xC25B;
constexpr u32 kPipelineState110 = 0x2010;
constexpr u32 kThreadGroupSize = 0x2E07, kComputeResources = 0x2E18;

constexpr u32 Low(u64 address) { return u32(address); }
constexpr u32 High(u64 address) { return u32(address >> 32); }

}  // namespace

CommandWriter::CommandWriter(const Gpu& gpu, std::unique_ptr<DeviceContext> context)
    : CommandBatch(std::move(context)), form_(gpu.packets) {}

Result CommandWriter::CreateBufferList(VideoDevice*) {
  if (context->kind == kEngineMain && buffers == nullptr) {
    buffers = std::make_unique<RecycledBufferList>();
  }
  return kResultOk;
}

void CommandWriter::ReleaseBufferList(VideoDevice* device) {
  if (buffers == nullptr) return;
  buffers->ReleaseAll(device);
  buffers.reset();
}

u32* CommandWriter::Advance(u32 words) {
  u32* const room = context->cpuPointer + context->writeIndex;
  context->writeIndex += words;
  return room;
}

void CommandWriter::WritePacket(VideoDevice* device, std::initializer_list<u32> head,
                                std::span<const PatchedAddress> patches, const u32* data,
                                u32 count) {
  const u32 headWords = u32(head.size());
  if ((data == nullptr && count != 0) || count > kMaxPacketWords - headWords) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }
  if (!MakeRoom(device, headWords + count)) return;

  for (const PatchedAddress& patch : patches) {
    if (patch.types.high == 0) {
      context->AddPatchLocation(patch.handles, Low(patch.address), patch.types.low, patch.word,
                                patch.extra);
    } else {
      context->AddPatchLocationPair(patch.handles, Low(patch.address), patch.types.low, patch.word,
                                    High(patch.address), patch.types.high, patch.word + 1,
                                    patch.extra);
    }
  }
  std::copy_n(data, count, std::copy(head.begin(), head.end(), Advance(headWords + count)));
}

// Registers

void CommandWriter::SetRegisters(VideoDevice* device, const RegisterSpace& space, u32 reg,
                                 const u32* values, u32 count, u32 index) {
  if (reg < space.first || reg > space.last || count == 0) ROZ_LOG(kLogDeviceContext);
  if (values == nullptr) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }
  const bool isForCompute = isCompute && space.opcode == kPacketSetShRegister;
  WritePacket(device,
              {PacketHeader(space.opcode, count + 2, isForCompute),
               index << 28 | ((reg - space.first) & 0xFFFF)},
              {}, values, count);
}

void CommandWriter::WriteRegister(VideoDevice* device, u32 reg, u32 value) {
  SetContextRegisters(device, reg, &value, 1);
}

void CommandWriter::SetContextRegisters(VideoDevice* device, u32 reg, const u32* values,
                                        u32 count) {
  u32 index = 0;
  if (form_.generation != k110) {
    if (reg == kPrimitiveGroups) index = 1;
    if (reg == kPatchSetup) index = 2;
    if (reg == kPrimaryConfig && device->shell->platform->adapter.usesConfigIndex != 0) index = 3;
  }
  SetRegisters(device, kContextRegisters, reg, values, count, index);
}

void CommandWriter::SetConfigRegister(VideoDevice* device, u32 reg, u32 value) {
  SetConfigRegisters(device, reg, &value, 1);
}

void CommandWriter::SetConfigRegisters(VideoDevice* device, u32 reg, const u32* values, u32 count) {
  SetRegisters(device, kConfigRegisters, reg, values, count);
}

void CommandWriter::SetShRegister(VideoDevice* device, u32 reg, u32 value) {
  SetShRegisters(device, reg, &value, 1);
}

void CommandWriter::SetShRegisters(VideoDevice* device, u32 reg, const u32* values, u32 count) {
  SetRegisters(device, form_.generation == k143 ? kShRegisters143 : kShRegisters, reg, values,
               count);
}

void CommandWriter::SetUconfigRegister(VideoDevice* device, u32 reg, u32 value) {
  SetUconfigRegisters(device, reg, &value, 1);
}

void CommandWriter::SetUconfigRegisters(VideoDevice* device, u32 reg, const u32* values,
                                        u32 count) {
  if (form_.generation == k110) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }
  u32 index = 0;
  if (reg == kPrimitiveType) index = 1;
  if (reg == kPrimitiveGroups141 && form_.generation == k141) index = 4;
  SetRegisters(device, kUconfigRegisters, reg, values, count, index);
}

void CommandWriter::SetShRegisterOffset(VideoDevice* device, u32 reg, u32 offset, u32 count) {
  if (reg < kShRegisters.first || reg > kShRegisters.last) ROZ_LOG(kLogDeviceContext);
  WritePacket(device, {PacketHeader(kPacketSetShRegisterOffset, 4, isCompute),
                       (reg - kShRegisters.first) & 0xFFFF, offset & 0x3FFFFF, count << 16});
}

// Draws and dispatches

void CommandWriter::SetPrimitiveType(VideoDevice* device, u32 type) {
  type &= 63;
  switch (form_.generation) {
    case k110:
      return SetConfigRegister(device, kPrimitiveType110, type);
    case k120:
    case k130:
      WriteRegister(device, kPrimitiveGroups, 0xFF);
      WriteRegister(device, kPatchSetup, 0);
      break;
    case k141:
      SetUconfigRegister(device, kPrimitiveGroups141, 0x000D00FF);
      break;
    case k143:
      SetUconfigRegister(device, kPrimitiveGroups143, 0x0001FEFF);
      break;
  }
  SetUconfigRegister(device, kPrimitiveType, type);
}

void CommandWriter::WriteIndexType32(VideoDevice* device) {
  WritePacket(device, {PacketHeader(kPacketIndexType, 2), 1});
}

void CommandWriter::SetNumInstances(VideoDevice* device, u32 count) {
  WritePacket(device, {PacketHeader(kPacketInstanceCount, 2), count});
}

void CommandWriter::DrawAuto(VideoDevice* device, u32 vertices) {
  WritePacket(device, {PacketHeader(kPacketDrawAuto, 3), vertices, 2});
}

// The indices travel in a packet that the GPU skips; the draw behind it points back at them.
void CommandWriter::DrawInlineTriangles(VideoDevice* device, const u32* firstIndices, u32 count) {
  constexpr u32 kDrawWords = 6;
  if (count == 0) return;
  if (firstIndices == nullptr || count > (kMaxPacketWords - 1) / 3) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }
  const u32 indices = 3 * count;
  if (!MakeRoom(device, 1 + indices + kDrawWords)) return;
  if (context->gpuAddress == 0) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }

  const u64 address = context->gpuAddress + context->GetWritePosition() + sizeof(u32);
  u32* word = Advance(1 + indices);
  *word++ = PacketHeader(kPacketNop, 1 + indices);
  for (const u32 first : std::span(firstIndices, count)) {
    for (u32 vertex = 0; vertex < 3; ++vertex) *word++ = first + vertex;
  }
  WritePacket(device, {PacketHeader(kPacketDrawIndexed, kDrawWords), indices, Low(address),
                       High(address) & 0xFFFF, indices, 0});
}

void CommandWriter::SetComputeThreadGroupSize(VideoDevice* device, u32 x, u32 y, u32 z) {
  SetShRegister(device, kThreadGroupSize, x & 0xFFFF);
  SetShRegister(device, kThreadGroupSize + 1, y & 0xFFFF);
  SetShRegister(device, kThreadGroupSize + 2, z & 0xFFFF);
}

void CommandWriter::SetComputeResourceLimits(VideoDevice* device, u32 waves, u32 waveWords) {
  SetShRegister(device, kComputeResources, (waveWords & 0x1FFF00) << 4 | (waves & 0xFFF));
}

void CommandWriter::Dispatch(VideoDevice* device, u32 x, u32 y, u32 z) {
  WritePacket(device, {PacketHeader(kPacketDispatch, 5, true), x, y, z, 1});
}

// Order and time

void CommandWriter::SyncSurface(VideoDevice* device, u32 size, u32 base, u32 coherency,
                                const AllocationHandles* orNull) {
  constexpr u32 kPollInterval = 10;
  const bool isLong = form_.generation >= k141;
  const PatchedAddress both[] = {{orNull, base, kPatchSync, isLong ? 4u : 3u},
                                 {.types = kPatchSync}};
  const std::span patches = std::span(both).subspan(orNull != nullptr ? 0 : 1);
  coherency |= 0x80000000;
  switch (form_.generation) {
    case k120:
    case k130:
      if (isCompute) WriteEvent(device, kEventShadersDone);
      [[fallthrough]];
    case k110:
      return WritePacket(
          device, {PacketHeader(kPacketSyncSurface, 5), coherency, size, base, kPollInterval},
          patches);
    case k141:
      return WritePacket(
          device,
          {PacketHeader(kPacketAcquireMemory, 7), coherency, size, 0, base, 0, kPollInterval},
          patches);
    case k143:
      return WritePacket(
          device,
          {PacketHeader(kPacketAcquireMemory, 8), coherency, size, 0, base, 0, kPollInterval, 0},
          patches);
  }
}

void CommandWriter::FlushCaches(VideoDevice* device) {
  SyncSurface(device, kWholeMemory, 0, form_.allCaches);
}

void CommandWriter::WritePreambleState(VideoDevice* device) {
  if (form_.generation == k110) return SetConfigRegister(device, kPipelineState110, 0x8000);
  WriteEvent(device, kEventShadersDone);
  FlushCaches(device);
}

void CommandWriter::WriteEvent(VideoDevice* device, u32 event) {
  const u32 index = event < std::size(kEventIndex) ? kEventIndex[event] : kOtherEventIndex;
  WritePacket(device, {PacketHeader(kPacketEvent, 2), (event & 63) | index << 8});
}

void CommandWriter::WriteEndOfPipeEvent(VideoDevice* device, u32 event, u32 dataSelect,
                                        u32 interruptSelect, u64 data,
                                        const AllocationHandles* handles, u64 address) {
  if (address % 4 != 0) ROZ_LOG(kLogDeviceContext);
  const u32 what = (event & 63) | 0x500;
  if (form_.generation >= k141) {
    const PatchedAddress patch[] = {{handles, address, kPatchEndOfPipe, 3}};
    return WritePacket(device,
                       {PacketHeader(kPacketReleaseMemory, 8), what,
                        dataSelect << 29 | (interruptSelect & 7) << 24, Low(address), High(address),
                        Low(data), High(data), 0},
                       patch);
  }
  const PatchedAddress patch[] = {{handles, address, kPatchEndOfPipe, 2}};
  WritePacket(device,
              {PacketHeader(kPacketEndOfPipe, 6), what, Low(address),
               dataSelect << 29 | (interruptSelect & 3) << 24 | (High(address) & 0xFFFF), Low(data),
               High(data)},
              patch);
}

void CommandWriter::WriteTimestamp(VideoDevice* device, VideoResource* buffer, u32 index) {
  constexpr u32 kClock = 3;
  const SurfaceBase* surface = GetFramePlane(buffer, 0);
  WriteEndOfPipeEvent(device, kEventAllDone, kClock, 0, 0, surface->allocation,
                      surface->GetGpuAddress() + u64(index) * sizeof(u64));
}

void CommandWriter::SyncFetcher(VideoDevice* device) {
  WritePacket(device, {PacketHeader(kPacketSyncFetcher, 2), 0});
}

void CommandWriter::WriteWaitMemory(VideoDevice* device, const SurfaceBase* orNull, u32 address,
                                    u32 function, u32 reference, u32 mask) {
  constexpr u32 kPollInterval = 1000;
  const u32 header = PacketHeader(kPacketWaitRegister, 7);
  function &= 7;
  if (orNull == nullptr) {
    return WritePacket(device, {header, function, address << 2, 0, reference, mask, kPollInterval});
  }
  const u64 target = orNull->GetGpuAddress() + address;
  const PatchedAddress patch[] = {{orNull->allocation, target, kPatchWait, 2}};
  WritePacket(device,
              {header, 1 << 4 | function, Low(target) & ~3u, High(target) & 0xFFFF, reference, mask,
               kPollInterval},
              patch);
}

// Memory

void CommandWriter::CopyData(VideoDevice* device, const CopyEnd& from, const CopyEnd& to,
                             bool confirm, bool wide) {
  const bool fromMemory = from.select == 1, toMemory = to.select == 1 || to.select == 5;
  if ((fromMemory && from.surface == nullptr) || (toMemory && to.surface == nullptr)) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }

  PatchedAddress patches[2];
  u32 patchCount = 0;
  u64 source = from.offset, target = to.offset;
  if (fromMemory) {
    source += from.surface->GetGpuAddress();
    patches[patchCount++] = {from.surface->allocation, source, kPatchCopyData, 2, 0 /*read*/};
  }
  if (toMemory) {
    target += to.surface->GetGpuAddress();
    patches[patchCount++] = {to.surface->allocation, target, kPatchCopyData, 4, 1 /*written*/};
  }
  WritePacket(device,
              {PacketHeader(kPacketCopyData, 6),
               (from.select & 0xF) | (to.select & 0xF) << 8 | u32(wide) << 16 | u32(confirm) << 20,
               Low(source), High(source), Low(target), High(target)},
              {patches, patchCount});
}

void CommandWriter::WriteData(VideoDevice* device, const AllocationHandles* handles, u64 address,
                              const u32* data, u32 count, u32 destinationSelect, bool oneAddress,
                              u32 engine, bool confirm) {
  const PatchedAddress patch[] = {{handles, address, kPatchWriteData, 2}};
  WritePacket(
      device,
      {PacketHeader(kPacketWriteData, 4 + count),
       (destinationSelect & 0xF) << 8 | u32(oneAddress) << 16 | u32(confirm) << 20 | engine << 30,
       Low(address), High(address)},
      patch, data, count);
}

void CommandWriter::DmaTransfer(VideoDevice* device, const AllocationHandles* to, u64 toAddress,
                                const AllocationHandles* from, u64 fromAddress, u32 bytes,
                                const DmaOptions& options) {
  constexpr u32 kFromAddress = 0, kFromData = 2;
  constexpr u32 kMaxBytes = 0x1FFFFC;  // of one packet
  const bool fromMemory = options.fromSelect == kFromAddress && options.fromSpace == 0;
  const bool toMemory = options.toSpace == 0;
  if ((options.fromSelect != kFromAddress && options.fromSelect != kFromData) ||
      options.toSelect == 1 || options.fromSpace > 1 || options.toSpace > 1 ||
      (fromMemory && from == nullptr) || (toMemory && to == nullptr)) {
    ROZ_LOG(kLogDeviceContext);
  }

  const bool isShort = form_.generation == k110;
  const u32 parts = std::max(1u, bytes / kMaxBytes + (bytes % kMaxBytes != 0));
  if (!MakeRoom(device, parts * (isShort ? 6 : 7))) return;

  constexpr u32 kRegisters = 1 << 26 | 1 << 28;  // and the register number does not rise
  const u32 spaces = (options.fromSpace & 1) * kRegisters | (options.toSpace & 1) * kRegisters << 1;
  const u32 control =
      u32(options.sync) << 31 | (options.fromSelect & 3) << 29 | (options.toSelect & 3) << 20;
  if (options.fromSelect == kFromData) fromAddress = Low(fromAddress);
  if (options.fromSelect != kFromData && options.fromSelect != kFromAddress) fromAddress = 0;

  for (u32 part = 0; part < parts; ++part) {
    const u32 partBytes = std::min(bytes, kMaxBytes);
    PatchedAddress patches[2];
    u32 patchCount = 0;
    if (fromMemory) {
      patches[patchCount++] = {from, fromAddress, kPatchTransferSource, isShort ? 1u : 2u};
    }
    if (toMemory) {
      patches[patchCount++] = {to, toAddress, kPatchTransferTarget, isShort ? 3u : 4u};
    }
    if (isShort) {
      WritePacket(device,
                  {PacketHeader(kPacketTransfer, 6), Low(fromAddress),
                   control | (options.engine & 3) << 27 | (High(fromAddress) & 0xFFFF),
                   Low(toAddress), High(toAddress), partBytes | spaces},
                  {patches, patchCount});
    } else {
      WritePacket(device,
                  {PacketHeader(kPacketTransferMemory, 7), control | (options.engine & 0xFF),
                   Low(fromAddress), High(fromAddress), Low(toAddress), High(toAddress),
                   partBytes | spaces},
                  {patches, patchCount});
    }
    bytes -= partBytes;
    if (fromMemory) fromAddress += partBytes;
    if (toMemory) toAddress += partBytes;
  }
}

void CommandWriter::WriteConditionalWrite(VideoDevice* device, const AllocationHandles* handles,
                                          u64 poll, u64 write, u32 mask, u32 data, u32 function,
                                          u32 pollSpace, u32 writeSpace, u32 reference) {
  if (Low(poll) == 0 || Low(write) == 0) ROZ_LOG(kLogDeviceContext);
  const PatchedAddress patches[] = {{handles, poll, kPatchCondition, 2},
                                    {handles, write, kPatchCondition, 6}};
  WritePacket(device,
              {PacketHeader(kPacketConditionalWrite, 9),
               (writeSpace & 1) << 8 | (pollSpace & 1) << 4 | (function & 7), Low(poll) & ~3u,
               High(poll) & 0xFFFF, reference, mask, Low(write) & ~3u, High(write) & 0xFFFF, data},
              patches);
}

void CommandWriter::ConditionalExecute(VideoDevice* device, const AllocationHandles* handles,
                                       u64 address, u32 words) {
  if (Low(address) == 0) ROZ_LOG(kLogDeviceContext);
  const PatchedAddress patch[] = {{handles, address, kPatchCondition, 1}};
  const u32 low = Low(address) & ~3u, high = High(address) & 0xFFFF;
  words &= 0x3FFF;
  if (form_.generation == k110) {
    WritePacket(device, {PacketHeader(kPacketConditionalExecute, 4), low, high, words}, patch);
  } else {
    WritePacket(device, {PacketHeader(kPacketConditionalExecute, 5), low, high, 0, words}, patch);
  }
}

// The decoder's ring

void CommandWriter::WriteDecoderRegister(VideoDevice* device, u32 reg, u32 value) {
  if (form_.decoder.isPerInstance) {
    const u32 instance = device->shell->familyCaps->decoderInstance;
    if (instance >= std::size(kDecoderInstanceBase)) {
      ROZ_LOG(kLogDeviceContext);
      return;
    }
    reg += kDecoderInstanceBase[instance];
  }
  WriteTwoWords(device, u16(reg), value);
}

void CommandWriter::SetDecoderData0(VideoDevice* device, u32 value) {
  WriteDecoderRegister(device, form_.decoder.data0, value);
}

void CommandWriter::SetDecoderData1(VideoDevice* device, u32 value) {
  WriteDecoderRegister(device, form_.decoder.data1, value);
}

void CommandWriter::SetDecoderCommand(VideoDevice* device, u32 command) {
  WriteDecoderRegister(device, form_.decoder.command, (command & 0x3FFFFFFF) * 2);
}

void CommandWriter::StartDecoder(VideoDevice* device) {
  WriteDecoderRegister(device, form_.decoder.start, form_.decoder.startValue);
}

void CommandWriter::WriteDecoderNop(VideoDevice* device) {
  if (form_.decoder.nop != 0) WriteDecoderRegister(device, form_.decoder.nop, 0);
}

// Registers of the fixed-function engines. From family 141 on their numbers have 18 bits.

void CommandWriter::WriteRegisterThroughEngine(VideoDevice* device, u32 reg, u32 value) {
  constexpr u32 kOneAddress = 1 << 16;
  if (form_.generation == k130) {
    WritePacket(device, {PacketHeader(kPacketWriteData, 5, true), kOneAddress, reg, 0, value});
  } else if (form_.generation >= k141) {
    WritePacket(device,
                {PacketHeader(kPacketWriteData, 4, true), kOneAddress, reg & 0x3FFFF, value});
  }
}

void CommandWriter::CopyImmediateToRegister(VideoDevice* device, u32 reg, u32 value) {
  const u32 header = PacketHeader(kPacketCopyData, 6, true);
  if (form_.generation == k130) {
    WritePacket(device, {header, 0x00100405, value, 0, reg, 0});
  } else if (form_.generation >= k141) {
    WritePacket(device, {header, 0x00100005, value, 0, reg & 0x3FFFF, 0});
  }
}

void CommandWriter::WaitRegisterEqual(VideoDevice* device, u32 reg, u32 reference, u32 mask) {
  constexpr u32 kEqual = 3, kPollInterval = 4;
  if (form_.generation < k130) return;
  reg &= form_.generation == k130 ? 0xFFFF : 0x3FFFF;
  WritePacket(device, {PacketHeader(kPacketWaitRegister, 7, true), kEqual, reg, 0, reference, mask,
                       kPollInterval});
}

void CommandWriter::WriteConditionalRegister(VideoDevice* device, u32 pollRegister, u32 reference,
                                             u32 mask, u64 address, u32 data, u32 writeSpace) {
  constexpr u32 kNotEqual = 4;
  if (form_.generation < k130) return;
  const u32 registerMask = form_.generation == k130 ? 0xFFFF : 0x3FFFF;
  const bool toMemory = writeSpace != 0;
  WritePacket(device, {PacketHeader(kPacketConditionalWrite, 9, true),
                       (writeSpace & 3) << 8 | kNotEqual, pollRegister & registerMask, 0, reference,
                       mask, Low(address) & (toMemory ? ~3u : registerMask),
                       toMemory ? High(address) & 0xFFFF : 0, data});
}

void CommandWriter::WriteRegisterWord(VideoDevice* device, u32 reg, u32 byteMask, u32 space,
                                      u32 value) {
  if (form_.generation < k141) return;
  WritePacket(device, {space << 28 | (byteMask & 0xF) << 24 | (reg & 0x3FFFF), value});
}

// Words that the caller has put together

void CommandWriter::WriteNopWord(VideoDevice* device) { WriteNopPacket(device, 1, nullptr, 0); }

void CommandWriter::WriteNopPacket(VideoDevice* device, u32 zeroWords, const u32* data, u32 count) {
  const u64 words = u64(1) + zeroWords + count;
  if (words == 1) return;  // a packet without payload would swallow the next one's header
  if ((data == nullptr && count != 0) || words > kMaxPacketWords) {
    ROZ_LOG(kLogDeviceContext);
    return;
  }
  if (!MakeRoom(device, u32(words))) return;
  u32* word = Advance(u32(words));
  *word++ = PacketHeader(kPacketNop, u32(words));
  std::copy_n(data, count, std::fill_n(word, zeroWords, 0));
}

void CommandWriter::WriteTwoWords(VideoDevice* device, u16 first, u32 second) {
  WritePacket(device, {first, second});
}

void CommandWriter::WriteThreeWords(VideoDevice* device, u32 a, u32 b, u32 c) {
  WritePacket(device, {a, b, c});
}

void CommandWriter::WriteTwoWordsAndData(VideoDevice* device, u32 a, u32 b, const u32* data,
                                         u32 count) {
  WritePacket(device, {a, b}, {}, data, count);
}

void CommandWriter::WriteDirectRegisters(VideoDevice* device, u16 reg, const u32* values,
                                         u32 count) {
  if (count != 0) WritePacket(device, {((count - 1) & 0x3FFF) << 16 | reg}, {}, values, count);
}

void CommandWriter::WriteBytes(VideoDevice* device, const void* data, u32 bytes) {
  const u32 words = bytes / sizeof(u32);
  if (data == nullptr || !MakeRoom(device, words)) return;
  std::memcpy(Advance(words), data, words * sizeof(u32));
}

// The state that every batch of the main engine begins with.
void CommandWriter::WriteFramePreamble(VideoDevice* device) {
  WritePacket(device, {PacketHeader(kPacketStateControl, 3), 0x80000000, 0x80000000});
  WritePreambleState(device);
  if (!isCompute) WritePacket(device, {PacketHeader(kPacketClearState, 2), 0});
  WriteInitialState(device);
  if (device->samplerColorTable != nullptr) device->samplerColorTable->WriteAddress(device);
  FlushCaches(device);
}

}  // namespace roz
