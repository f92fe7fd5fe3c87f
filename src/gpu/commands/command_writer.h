#pragma once

#include <initializer_list>
#include <memory>
#include <span>

#include "core/device/command_batch.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/commands/packets.h"

namespace roz {

struct PacketForm;

struct DmaOptions {
  u32 toSpace = 0, fromSpace = 0;    // 0 memory, 1 registers
  u32 toSelect = 0, fromSelect = 0;  // from 2: `fromAddress` is the data
  u32 engine = 0;
  bool sync = true;  // later packets wait
};

// Writes the packets of one engine in the form that its GPU understands. A packet that does not fit
// into the batch is left out whole, with the GPU addresses that it would announce to the host.
class CommandWriter : public CommandBatch {
 public:
  CommandWriter(const Gpu&, std::unique_ptr<DeviceContext> context);

  // Buffers for constants; only the main engine's writer has them.
  Result CreateBufferList(VideoDevice* device);
  void ReleaseBufferList(VideoDevice* device);

  // Registers, by their full numbers. "Uconfig" registers exist from family 120 on.
  void WriteRegister(VideoDevice* device, u32 reg, u32 value);  // one context register
  void SetContextRegisters(VideoDevice* device, u32 reg, const u32* values, u32 count);
  void SetConfigRegister(VideoDevice* device, u32 reg, u32 value);
  void SetConfigRegisters(VideoDevice* device, u32 reg, const u32* values, u32 count);
  void SetShRegister(VideoDevice* device, u32 reg, u32 value);
  void SetShRegisters(VideoDevice* device, u32 reg, const u32* values, u32 count);
  void SetUconfigRegister(VideoDevice* device, u32 reg, u32 value);
  void SetUconfigRegisters(VideoDevice* device, u32 reg, const u32* values, u32 count);
  // The pair of registers gets the GPU address of byte `offset` of the command buffer.
  void SetShRegisterOffset(VideoDevice* device, u32 reg, u32 offset, u32 count = 0);

  // Draws and dispatches.
  void SetPrimitiveType(VideoDevice* device, u32 type);
  void WriteIndexType32(VideoDevice* device);
  void SetNumInstances(VideoDevice* device, u32 count);
  void DrawAuto(VideoDevice* device, u32 vertices);
  // One triangle of three vertices in a row for each first index.
  void DrawInlineTriangles(VideoDevice* device, const u32* firstIndices, u32 count);
  void SetComputeThreadGroupSize(VideoDevice* device, u32 x, u32 y, u32 z);
  void SetComputeResourceLimits(VideoDevice* device, u32 waves, u32 waveWords);
  void Dispatch(VideoDevice* device, u32 x, u32 y, u32 z);

  // Order and time.
  // In blocks of 256 bytes. The base of an allocation's memory comes with its handles.
  void SyncSurface(VideoDevice* device, u32 size, u32 base, u32 coherency,
                   const AllocationHandles* orNull = nullptr);
  void FlushCaches(VideoDevice* device);
  void WritePreambleState(VideoDevice* device);  // waits for the shaders before it
  void WriteEvent(VideoDevice* device, u32 event);
  void WriteEndOfPipeEvent(VideoDevice* device, u32 event, u32 dataSelect, u32 interruptSelect,
                           u64 data, const AllocationHandles* handles, u64 address);
  void WriteTimestamp(VideoDevice* device, VideoResource* buffer,
                      u32 index);  // 64 bits at byte 8 * index
  void SyncFetcher(VideoDevice* device);
  // Until a word has the wanted value; without a surface `address` is a register.
  void WriteWaitMemory(VideoDevice* device, const SurfaceBase* orNull, u32 address, u32 function,
                       u32 reference, u32 mask);

  // Memory. An address lies in the allocation of the handles beside it.
  struct CopyEnd {
    u32 select, offset;  // `offset` into the surface, else the register or the value
    const SurfaceBase* surface = nullptr;
  };
  void CopyData(VideoDevice* device, const CopyEnd& from, const CopyEnd& to, bool confirm,
                bool wide = false);
  void WriteData(VideoDevice* device, const AllocationHandles* handles, u64 address,
                 const u32* data, u32 count, u32 destinationSelect, bool oneAddress, u32 engine,
                 bool confirm);
  void DmaTransfer(VideoDevice* device, const AllocationHandles* to, u64 toAddress,
                   const AllocationHandles* from, u64 fromAddress, u32 bytes,
                   const DmaOptions& options = {});
  // Writes `data` when the word at `poll`, masked, compares with the reference.
  void WriteConditionalWrite(VideoDevice* device, const AllocationHandles* handles, u64 poll,
                             u64 write, u32 mask, u32 data, u32 function, u32 pollSpace,
                             u32 writeSpace, u32 reference);
  // The next `words` words count only when the word at the address is not 0.
  void ConditionalExecute(VideoDevice* device, const AllocationHandles* handles, u64 address,
                          u32 words);

  // The decoder's ring.
  void SetDecoderData0(VideoDevice* device, u32 value);
  void SetDecoderData1(VideoDevice* device, u32 value);
  void SetDecoderCommand(VideoDevice* device, u32 command);
  void StartDecoder(VideoDevice* device);
  void WriteDecoderNop(VideoDevice* device);

  // Registers of the fixed-function engines; the first four from family 130 on, the last from 141.
  void WriteRegisterThroughEngine(VideoDevice* device, u32 reg, u32 value);
  void CopyImmediateToRegister(VideoDevice* device, u32 reg, u32 value);
  void WaitRegisterEqual(VideoDevice* device, u32 reg, u32 reference, u32 mask);
  void WriteConditionalRegister(VideoDevice* device, u32 pollRegister, u32 reference, u32 mask,
                                u64 address, u32 data, u32 writeSpace = 1 /*memory*/);
  void WriteRegisterWord(VideoDevice* device, u32 reg, u32 byteMask, u32 space, u32 value);

  // Words that the caller has put together.
  void WriteNopWord(VideoDevice* device);
  void WriteNopPacket(VideoDevice* device, u32 zeroWords, const u32* data, u32 count);
  void WriteTwoWords(VideoDevice* device, u16 first, u32 second);
  void WriteThreeWords(VideoDevice* device, u32 a, u32 b, u32 c);
  void WriteTwoWordsAndData(VideoDevice* device, u32 a, u32 b, const u32* data, u32 count);
  void WriteDirectRegisters(VideoDevice* device, u16 reg, const u32* values, u32 count);
  void WriteBytes(VideoDevice* device, const void* data, u32 bytes);  // whole words

 protected:
  void WriteFramePreamble(VideoDevice* device) override;

 private:
  // A GPU address in a packet, low word first.
  struct PatchedAddress {
    const AllocationHandles* handles = nullptr;
    u64 address = 0;
    PatchTypes types = {};
    u32 word = 0;  // of the packet
    u32 extra = 0;
  };

  // A packet: its first words, then the caller's data. It stands whole or not at all.
  void WritePacket(VideoDevice* device, std::initializer_list<u32> head,
                   std::span<const PatchedAddress> patches = {}, const u32* data = nullptr,
                   u32 count = 0);
  u32* Advance(u32 words);  // past room that MakeRoom has found

  // `index` tells the GPU how to take some of the registers.
  void SetRegisters(VideoDevice* device, const RegisterSpace& space, u32 reg, const u32* values,
                    u32 count, u32 index = 0);
  void WriteDecoderRegister(VideoDevice* device, u32 reg, u32 value);
  void WriteInitialState(VideoDevice* device);  // in command_writer_state.cpp

  const PacketForm& form_;
};

}  // namespace roz
