#pragma once

#include <memory>

#include "core/device/processing_node.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

struct DmaOptions {
  u32 toSpace = 0, fromSpace = 0, toSelect = 0, fromSelect = 0 /*2: fromAddress is the data*/,
      engine = 0;
  bool sync = true;
};  // sync: later packets wait

// Packets of one engine.
class CommandWriter : public ProcessingNode {
 public:
  CommandWriter(GpuVariant,
                std::unique_ptr<DeviceContext>);  // the variant chooses the form of the packets
  Result CreateBufferList(VideoDevice*);
  void ReleaseBufferList(VideoDevice*);
  void WriteRegister(VideoDevice*, u32 reg, u32 value);
  void SetContextRegisters(VideoDevice*, u32 reg, const u32* values,
                           u32 count);  // WriteRegister: one of them
  void SetConfigRegister(VideoDevice*, u32 reg, u32 value);
  void SetConfigRegisters(VideoDevice*, u32 reg, const u32* values, u32 count);
  void SetShRegister(VideoDevice*, u32 reg, u32 value);
  void SetShRegisters(VideoDevice*, u32 reg, const u32* values, u32 count);
  void SetUconfigRegister(VideoDevice*, u32 reg, u32 value);
  void SetUconfigRegisters(VideoDevice*, u32 reg, const u32* values, u32 count);
  void SetShRegisterOffset(
      VideoDevice*, u32 reg, u32 offset,
      u32 count = 0);  // the pair gets the GPU address of byte `offset` of the command buffer
  void WriteDirectRegisters(VideoDevice*, u16 reg, const u32* values, u32 count);
  void WriteTwoWords(VideoDevice*, u16 first, u32 second);
  void WriteThreeWords(VideoDevice*, u32 a, u32 b, u32 c);
  void WriteTwoWordsAndData(VideoDevice*, u32 a, u32 b, const u32* data, u32 count);
  void WriteBytes(VideoDevice*, const void* data, u32 bytes);  // whole words
  void WriteNopWord(VideoDevice*);
  void WriteNopPacket(VideoDevice*, u32 zeroWords, const u32* data, u32 count);
  void SetPrimitiveType(VideoDevice*, u32 type);
  void WriteIndexType32(VideoDevice*);
  void SetNumInstances(VideoDevice*, u32 count);
  void DrawAuto(VideoDevice*, u32 vertices);
  void DrawInlineTriangles(VideoDevice*, const u32* firstIndices, u32 count);
  void Dispatch(VideoDevice*, u32 x, u32 y, u32 z);
  void SetComputeThreadGroupSize(VideoDevice*, u32 x, u32 y, u32 z);
  void SetComputeResourceLimits(VideoDevice*, u32 waves, u32 waveWords);
  void SyncSurface(VideoDevice*, u32 size, u32 base, u32 coherency);
  void FlushCaches(VideoDevice*);
  void WritePreambleState(VideoDevice*);
  void WriteEvent(VideoDevice*, u32 event);
  void WriteWaitMemory(VideoDevice*, const SurfaceBase* orNull, u32 address, u32 function,
                       u32 reference, u32 mask);  // null: address is a register
  struct CopyEnd {
    u32 select, offset;
    const SurfaceBase* surface = nullptr;
  };
  void CopyData(VideoDevice*, const CopyEnd& from, const CopyEnd& to, bool confirm,
                bool wide = false);
  void WriteEndOfPipeEvent(VideoDevice*, u32 event, u32 dataSelect, u32 interruptSelect, u64 data,
                           const AllocationHandles*, u64 address);
  void WriteTimestamp(VideoDevice*, VideoResource*, u32 index);  // 64 bits at byte 8 * index
  void WriteConditionalWrite(VideoDevice*, const AllocationHandles*, u64 poll, u64 write, u32 mask,
                             u32 data, u32 function, u32 pollSpace, u32 writeSpace, u32 reference);
  void WriteData(VideoDevice*, const AllocationHandles*, u64 address, const u32* data, u32 count,
                 u32 destinationSelect, bool oneAddress, u32 engine, bool confirm);
  void SyncFetcher(VideoDevice*);
  void ConditionalExecute(VideoDevice*, const AllocationHandles*, u64 address, u32 words);
  void DmaTransfer(VideoDevice*, const AllocationHandles* to, u64 toAddress,
                   const AllocationHandles* from, u64 fromAddress, u32 bytes,
                   const DmaOptions& = {});
  void SetDecoderCommand(VideoDevice*, u32 command);
  void StartDecoder(VideoDevice*);
  void WriteDecoderNop(VideoDevice*);
  void SetDecoderData0(VideoDevice*, u32 value);
  void SetDecoderData1(VideoDevice*, u32 value);
  void WriteRegisterThroughEngine(VideoDevice*, u32 reg, u32 value);
  void CopyImmediateToRegister(VideoDevice*, u32 reg, u32 value);
  void WaitRegisterEqual(VideoDevice*, u32 reg, u32 reference, u32 mask);
  void WriteConditionalRegister(VideoDevice*, u32 pollRegister, u32 reference, u32 mask,
                                u64 address, u32 data, u32 writeSpace = 1 /*memory*/);
  void WriteRegisterWord(VideoDevice*, u32 reg, u32 byteMask, u32 space, u32 value);

 protected:
  void WriteFramePreamble(VideoDevice*) override;
};

}  // namespace roz
