#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "diagnostics/gpu_profiler.h"
#include "gpu/byte_buffer.h"
#include "gpu/commands/command_writer.h"
#include "gpu/commands/register_programmer.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/engine/shader_engine.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/engine/shader_registers.h"

// How the shader engine writes an operation into the command stream.
namespace roz {

namespace {

constexpr PatchTypes kPatchVertexProgram{0x23, 0};
constexpr PatchTypes kPatchPixelProgram{0x24, 0}, kPatchPixelProgram143{0x24, 163};
constexpr PatchTypes kPatchFetchProgram{0x30, 0};
constexpr PatchTypes kPatchComputeProgram{0x7E, 0};
constexpr PatchTypes kPatchChangedProgram{1, 195};

constexpr u32 kEveryUnit = 0x3FFFFF;

struct ProgramAddress {
  const AllocationHandles* handles;
  u64 bytes;

  u64 GetForRegisters() const { return bytes / 256; }
};

ProgramAddress Locate(const ProgramSlot& program) {
  const SurfaceBase* const surface = GetBufferSurface(program.buffer);
  return {surface->allocation, surface->GetGpuAddress() + program.offset};
}

// A pair of registers gets an address that the host must know of.
void WriteAddress(VideoDevice* device, u32 reg, const AllocationHandles* handles, u64 address,
                  PatchTypes types) {
  constexpr u32 kHeadWords = 2;
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  if (!writer->MakeRoom(device, kHeadWords + 2)) return;
  const u32 words[] = {u32(address), u32(address >> 32)};
  if (types.high == 0) {
    writer->context->AddPatchLocation(handles, words[0], types.low, kHeadWords, 0);
  } else {
    writer->context->AddPatchLocationPair(handles, words[0], types.low, kHeadWords, words[1],
                                          types.high, kHeadWords + 1, 0);
  }
  writer->SetShRegisters(device, reg, words, 2);
}

// Where the descriptors for a type of user element come from.
enum Stages : u32 { kVertex = 1, kPixel = 2, kCompute = 4 };

struct ElementSource {
  u32 type, stages;
  DescriptorList list;
  bool isTable = false;
};

constexpr ElementSource kElementSources[] = {
    {kUserTexture, kPixel | kCompute, DescriptorList::Textures},
    {kUserTextureTable, kPixel | kCompute, DescriptorList::Textures, true},
    {kUserSampler, kPixel | kCompute, DescriptorList::Samplers},
    {kUserSamplerTable, kPixel | kCompute, DescriptorList::Samplers, true},
    {kUserConstants, kPixel | kCompute, DescriptorList::Constants},
    {kUserConstantsTable, kPixel | kCompute, DescriptorList::Constants, true},
    {kUserWritable, kCompute, DescriptorList::Writable},
    {kUserWritableTable, kCompute, DescriptorList::Writable, true},
    {kUserScratchTable, kCompute, DescriptorList::Scratch, true},
    {kUserConstants, kVertex, DescriptorList::VertexConstants},
    {kUserConstantsTable, kVertex, DescriptorList::VertexConstants, true},
    {kUserVertexBuffer, kVertex, DescriptorList::VertexBuffer},
    {kUserVertexBufferTable, kVertex, DescriptorList::VertexBuffer, true},
};

void BindUserElement(VideoDevice* device, RegisterProgrammer& registers, Stages stage,
                     u32 firstRegister, const UserElement& element) {
  const u32 reg = firstRegister + element.start;
  for (const ElementSource& source : kElementSources) {
    if (source.type != element.type || (source.stages & stage) == 0) continue;
    if (source.isTable) return registers.BindTable(device, source.list, reg, element.size);
    return registers.BindInline(device, source.list, reg, element.size, element.index);
  }
  if (element.type != kUserScratchTable) {
    ROZ_LOG(kLogShaderState);
    return;
  }
  // Draws have no scratch memory.
  constexpr u32 kNoTable[2] = {};
  if (element.size != std::size(kNoTable)) ROZ_LOG(kLogShaderState);
  device->GetWriter(kEngineMain)->SetShRegisters(device, reg, kNoTable, std::size(kNoTable));
}

const Binding* FindBinding(const VertexStage& vertex, const PixelInput& input) {
  const auto found = std::ranges::find_if(vertex.outputs, [&](const Binding& output) {
    return output.keyA == input.keyA && output.keyB == input.keyB;
  });
  return found != vertex.outputs.end() ? &*found : nullptr;
}

}  // namespace

void ShaderEngine::ApplyOperationState(VideoDevice* device) {
  const ShaderRecord& record = GetRecord(currentOperation);
  const LoadedPrograms& programs = programs_[currentOperation];
  if (record.compute != nullptr) {
    ApplyComputeStage(device, *record.compute, record.localBytes, programs.compute);
  } else {
    CommandWriter* const writer = device->GetWriter(kEngineMain);
    writer->WriteRegister(device, kRegInstanceSteps, 0);
    writer->WriteRegister(device, kRegInstanceSteps + 1, 0);
    ApplyVertexStage(device, *record.vertex, programs);
    ApplyPixelStage(device, *record.pixel, *record.vertex, programs.pixel);
  }
  if (device->gpuProfiler != nullptr) device->gpuProfiler->BeginSubmission(device, false);
}

void ShaderEngine::ApplyVertexStage(VideoDevice* device, const VertexStage& stage,
                                    const LoadedPrograms& programs) {
  CommandWriter* const writer = device->GetWriter(kEngineMain);
  if (family_.instructions == InstructionSet::k143) {
    writer->WriteRegister(device, kRegVertexOutputControl, 0);
    writer->SetShRegister(device, kRegVertexUnits, kEveryUnit);
  }
  const ProgramAddress program = Locate(programs.vertex);
  WriteAddress(device, kRegVertexProgram, program.handles, program.GetForRegisters(),
               kPatchVertexProgram);

  for (const RegisterValue& entry : stage.shaderRegisters) {
    const bool isRaised = entry.reg == kRegVertexResources;
    writer->SetShRegister(device, entry.reg,
                          isRaised ? vertexResources_[stage.index] : entry.value);
  }
  for (const RegisterValue& entry : stage.contextRegisters) {
    constexpr u32 kFourFloats = 4;
    const bool isPosition = entry.reg == kRegPositionFormat;
    writer->WriteRegister(device, entry.reg, isPosition ? kFourFloats : entry.value);
  }
  for (const UserElement& element : stage.userElements) {
    if (element.type == kUserFetchProgram) {
      const ProgramAddress fetch = Locate(programs.fetch);
      WriteAddress(device, kRegVertexUser + element.start, fetch.handles, fetch.bytes,
                   kPatchFetchProgram);
    } else {
      BindUserElement(device, *registers, kVertex, kRegVertexUser, element);
    }
  }
}

void ShaderEngine::ApplyPixelStage(VideoDevice* device, const PixelStage& stage,
                                   const VertexStage& vertex, const ProgramSlot& program) {
  const u32 targets = u32(stage.patchOffsets.size()), formats = PackOutputMap(targets);
  if (targets >= 1 && targets <= 7) PatchExports(device, stage, program, formats);

  CommandWriter* const writer = device->GetWriter(kEngineMain);
  const ProgramAddress address = Locate(program);
  const bool is143 = family_.instructions == InstructionSet::k143;
  WriteAddress(device, kRegPixelProgram, address.handles, address.GetForRegisters(),
               is143 ? kPatchPixelProgram143 : kPatchPixelProgram);
  if (is143) writer->SetShRegister(device, kRegPixelUnits, kEveryUnit);

  writer->WriteRegister(device, kRegExportFormats, formats);
  for (const RegisterValue& entry : stage.shaderRegisters) {
    writer->SetShRegister(device, entry.reg, entry.value);
  }
  for (const RegisterValue& entry : stage.contextRegisters) {
    if (entry.reg == kRegExportFormats) continue;
    writer->WriteRegister(device, entry.reg, entry.value);
    if (entry.reg == kRegPixelInputControl) {
      writer->WriteRegister(device, kRegPixelInputsUsed, entry.value);
    }
  }
  for (const UserElement& element : stage.userElements) {
    BindUserElement(device, *registers, kPixel, kRegPixelUser, element);
  }
  for (const PixelInput& input : stage.inputs) {
    const Binding* const output = FindBinding(vertex, input);
    if (output == nullptr) {
      ROZ_LOG(kLogShaderState);
      continue;
    }
    const u32 isFlat = input.flags & 1;
    writer->WriteRegister(device, kRegPixelInputs + input.word, isFlat << 10 | (output->slot & 63));
  }
}

u32 ShaderEngine::PackOutputMap(u32 targets) const {
  u32 formats = 0;
  for (u32 i = 0; i < targets; ++i) formats |= (registers->constants[i] & 0xF) << (4 * i);
  return formats;
}

// The code that exports a colour depends on the format of its target. The GPU itself replaces it
// when the formats are not those that it finds behind the program.
void ShaderEngine::PatchExports(VideoDevice* device, const PixelStage& stage,
                                const ProgramSlot& program, u32 formats) {
  constexpr u32 kVariants = 10;                   // of each target
  constexpr u32 kConditionWords = 9 + 5 + 2 + 5;  // of the packets before those that are skipped
  constexpr u32 kNotEqual = 4, kMemory = 1, kAllBits = 0xFFFFFFFF;
  const u32 targets = u32(stage.patchOffsets.size()), exportWords = stage.wordsPerVariant;
  const u32 targetWords = family_.targetWords + (family_.copiesCode ? 0 : exportWords);
  const u32 patchWords = family_.patchWords + targets * targetWords;

  CommandWriter* const writer = device->GetWriter(kEngineMain);
  // Half of it would make the GPU skip packets of others.
  if (!writer->MakeRoom(device, kConditionWords + patchWords)) return;

  const auto [handles, code] = Locate(program);
  const u64 inRegisters = code / 256;
  const u64 current = code + GetPixelTableOffset(stage) * sizeof(u32), flag = current + sizeof(u32);
  const auto write = [&](u64 address, const u32* words, u32 count) {
    writer->WriteData(device, handles, address, words, count, kMemory, false, 0, true);
  };
  writer->WriteConditionalWrite(device, handles, current, flag, kAllBits, 1, kNotEqual, kMemory,
                                kMemory, formats);
  write(current, &formats, 1);
  writer->SyncFetcher(device);
  writer->ConditionalExecute(device, handles, flag, patchWords);

  writer->SyncSurface(device, 1, u32(inRegisters), family_.patchCoherency);
  for (u32 i = 0; i < targets; ++i) {
    const u32 variant = (kVariants * i + (formats >> (4 * i) & 0xF)) * exportWords;
    const u64 site = code + stage.patchOffsets[i] * sizeof(u32);
    if (family_.copiesCode) {
      writer->DmaTransfer(device, handles, site, handles,
                          code + stage.code.size() + variant * sizeof(u32),
                          exportWords * sizeof(u32));
    } else {
      write(site, &stage.variants[variant], exportWords);
    }
  }
  constexpr u32 kDone = 0;
  write(flag, &kDone, 1);

  constexpr u32 kValueWord = 2, kRegisterWords = 3, kExtra = 7;
  const u32 low = u32(inRegisters), high = u32(inRegisters >> 32);
  if (family_.patchedProgramHigh == 0) {
    writer->context->AddPatchLocation(handles, low, kPatchChangedProgram.low, kValueWord, kExtra);
    writer->WriteRegister(device, kRegPatchedProgram, low);
  } else {
    writer->context->AddPatchLocationPair(handles, low, kPatchChangedProgram.low, kValueWord, high,
                                          kPatchChangedProgram.high, kRegisterWords + kValueWord,
                                          kExtra);
    writer->WriteRegister(device, kRegPatchedProgram, low);
    writer->WriteRegister(device, family_.patchedProgramHigh, high);
  }
}

void ShaderEngine::ApplyComputeStage(VideoDevice* device, const ComputeStage& stage, u32 localBytes,
                                     const ProgramSlot& program) {
  const ProgramAddress address = Locate(program);
  WriteAddress(device, kRegComputeProgram, address.handles, address.GetForRegisters(),
               kPatchComputeProgram);

  CommandWriter* const writer = device->GetWriter(kEngineMain);
  ScratchWaves waves;
  if (stage.scratchWords != 0) {
    constexpr u32 kScratchSlot = 1;
    SurfaceBase* const scratch = GetBufferSurface(scratch_);
    scratch->BindSwizzledBuffer(device, scratch->GetSize(), 0, kScratchSlot);
    waves = ComputeScratchWaves(device, stage.scratchWords);
  }
  writer->SetComputeResourceLimits(device, waves.count, waves.words);

  constexpr u32 kLocalShift = 15, kLocalField = 0x1FF;
  const u32 unit = family_.localUnit;
  const u32 localUnits = localBytes / unit + (localBytes % unit != 0);
  bool setsUnits = false;
  for (const RegisterValue& entry : stage.registers) {
    if (entry.reg == family_.unusedRegister) continue;
    u32 value = entry.value;
    if (entry.reg == kRegComputeControl) {
      value = (value & ~(kLocalField << kLocalShift)) | (localUnits & kLocalField) << kLocalShift;
    }
    writer->SetShRegister(device, entry.reg, value);
    setsUnits |= entry.reg == kRegComputeUnits;
  }
  if (family_.instructions == InstructionSet::k143 && !setsUnits) {
    writer->SetShRegister(device, kRegComputeUnits, 0);
  }
  for (const UserElement& element : stage.userElements) {
    BindUserElement(device, *registers, kCompute, kRegComputeUser, element);
  }
}

// As many waves as the scratch buffer holds and the GPU can run at once. None: there is no room for
// one, or the GPU can't address it.
ShaderEngine::ScratchWaves ShaderEngine::ComputeScratchWaves(VideoDevice* device,
                                                             u32 wordsPerItem) const {
  constexpr u32 kItems = 64, kUnit = 256, kMostWords = 0x1FFF00, kMostWaves = 0xFFF;
  constexpr u32 kWavesPerUnit = 16;
  if (wordsPerItem > kMostWords / kItems) return {};
  const u32 words = (wordsPerItem * kItems + kUnit - 1) / kUnit * kUnit;
  const u32 room = GetBufferSurface(scratch_)->GetSize() / sizeof(u32) / words;
  const u32 units = device->shell->platform->adapter.computeUnitCount;
  return {std::min({room, kWavesPerUnit * units, kMostWaves}), words};
}

}  // namespace roz
