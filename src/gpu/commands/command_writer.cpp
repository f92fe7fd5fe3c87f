#include "gpu/commands/command_writer.h"

#include <utility>

#include "core/device/device_context.h"
#include "core/first_form.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

CommandWriter::CommandWriter(GpuVariant, std::unique_ptr<DeviceContext> first)
    : ProcessingNode(std::move(first)) {}

Result CommandWriter::CreateBufferList(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void CommandWriter::ReleaseBufferList(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteRegister(VideoDevice*, u32 reg, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::SetContextRegisters(VideoDevice*, u32 reg, const u32* values, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetConfigRegister(VideoDevice*, u32 reg, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::SetConfigRegisters(VideoDevice*, u32 reg, const u32* values, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetShRegister(VideoDevice*, u32 reg, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::SetShRegisters(VideoDevice*, u32 reg, const u32* values, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetUconfigRegister(VideoDevice*, u32 reg, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::SetUconfigRegisters(VideoDevice*, u32 reg, const u32* values, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetShRegisterOffset(VideoDevice*, u32 reg, u32 offset, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteDirectRegisters(VideoDevice*, u16 reg, const u32* values, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteTwoWords(VideoDevice*, u16 first, u32 second) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteThreeWords(VideoDevice*, u32 a, u32 b, u32 c) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteTwoWordsAndData(VideoDevice*, u32 a, u32 b, const u32* data, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteBytes(VideoDevice*, const void* data, u32 bytes) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteNopWord(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteNopPacket(VideoDevice*, u32 zeroWords, const u32* data, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetPrimitiveType(VideoDevice*, u32 type) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteIndexType32(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::SetNumInstances(VideoDevice*, u32 count) { ROZ_FIRST_FORM(); }

void CommandWriter::DrawAuto(VideoDevice*, u32 vertices) { ROZ_FIRST_FORM(); }

void CommandWriter::DrawInlineTriangles(VideoDevice*, const u32* firstIndices, u32 count) {
  ROZ_FIRST_FORM();
}

void CommandWriter::Dispatch(VideoDevice*, u32 x, u32 y, u32 z) { ROZ_FIRST_FORM(); }

void CommandWriter::SetComputeThreadGroupSize(VideoDevice*, u32 x, u32 y, u32 z) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetComputeResourceLimits(VideoDevice*, u32 waves, u32 waveWords) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SyncSurface(VideoDevice*, u32 size, u32 base, u32 coherency) {
  ROZ_FIRST_FORM();
}

void CommandWriter::FlushCaches(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::WritePreambleState(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteEvent(VideoDevice*, u32 event) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteWaitMemory(VideoDevice*, const SurfaceBase* orNull, u32 address,
                                    u32 function, u32 reference, u32 mask) {
  ROZ_FIRST_FORM();
}

void CommandWriter::CopyData(VideoDevice*, const CopyEnd& from, const CopyEnd& to, bool confirm,
                             bool wide) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteEndOfPipeEvent(VideoDevice*, u32 event, u32 dataSelect,
                                        u32 interruptSelect, u64 data, const AllocationHandles*,
                                        u64 address) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteTimestamp(VideoDevice*, VideoResource*, u32 index) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteConditionalWrite(VideoDevice*, const AllocationHandles*, u64 poll,
                                          u64 write, u32 mask, u32 data, u32 function,
                                          u32 pollSpace, u32 writeSpace, u32 reference) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteData(VideoDevice*, const AllocationHandles*, u64 address, const u32* data,
                              u32 count, u32 destinationSelect, bool oneAddress, u32 engine,
                              bool confirm) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SyncFetcher(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::ConditionalExecute(VideoDevice*, const AllocationHandles*, u64 address,
                                       u32 words) {
  ROZ_FIRST_FORM();
}

void CommandWriter::DmaTransfer(VideoDevice*, const AllocationHandles* to, u64 toAddress,
                                const AllocationHandles* from, u64 fromAddress, u32 bytes,
                                const DmaOptions&) {
  ROZ_FIRST_FORM();
}

void CommandWriter::SetDecoderCommand(VideoDevice*, u32 command) { ROZ_FIRST_FORM(); }

void CommandWriter::StartDecoder(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteDecoderNop(VideoDevice*) { ROZ_FIRST_FORM(); }

void CommandWriter::SetDecoderData0(VideoDevice*, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::SetDecoderData1(VideoDevice*, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::WriteRegisterThroughEngine(VideoDevice*, u32 reg, u32 value) {
  ROZ_FIRST_FORM();
}

void CommandWriter::CopyImmediateToRegister(VideoDevice*, u32 reg, u32 value) { ROZ_FIRST_FORM(); }

void CommandWriter::WaitRegisterEqual(VideoDevice*, u32 reg, u32 reference, u32 mask) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteConditionalRegister(VideoDevice*, u32 pollRegister, u32 reference,
                                             u32 mask, u64 address, u32 data, u32 writeSpace) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteRegisterWord(VideoDevice*, u32 reg, u32 byteMask, u32 space, u32 value) {
  ROZ_FIRST_FORM();
}

void CommandWriter::WriteFramePreamble(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
