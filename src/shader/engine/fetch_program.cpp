#include "shader/engine/fetch_program.h"

#include <algorithm>
#include <bit>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "platform/rounding.h"
#include "shader/engine/shader_registers.h"

namespace roz {

// An element of a vertex in memory. The code names data and number format to the GPU.
struct VertexFormat {
  u8 code, code143;
  u8 components;
  bool isSwapped;  // blue comes first
  u8 narrower[3];  // the format that loads 1, 2 or 3 components fewer
};

namespace {

constexpr u8 kSame = 0xFF;  // this format does, with fewer components

// clang-format off
constexpr VertexFormat kFormats[] = {
    {0x74, 0x16, 1, false, {kSame, kSame, kSame}},  // one to four floats
    {0x7B, 0x40, 2, false, {0, kSame, kSame}},
    {0x7D, 0x4A, 3, false, {1, 0, kSame}},
    {0x7E, 0x4D, 4, false, {2, 1, 0}},
    {0x0A, 0x38, 4, true, {kSame, kSame, kSame}},   // colour
    {0x4A, 0x3C, 4, false, {kSame, kSame, kSame}},  // bytes
    {0x55, 0x1C, 2, false, {kSame, kSame, kSame}},  // 16 bits, signed
    {0x5C, 0x46, 4, false, {kSame, 6, kSame}},
    {0x0A, 0x38, 4, false, {kSame, kSame, kSame}},  // bytes, 0 to 1
    {0x15, 0x18, 2, false, {kSame, kSame, kSame}},  // 16 bits, -1 to 1
    {0x1C, 0x42, 4, false, {kSame, 9, kSame}},
    {0x05, 0x17, 2, false, {kSame, kSame, kSame}},  // 16 bits, 0 to 1
    {0x0C, 0x41, 4, false, {kSame, 11, kSame}},
    {0x49, 0x36, 3, false, {kSame, kSame, kSame}},  // 10 bits
    {0x19, 0x33, 3, false, {kSame, kSame, kSame}},  // 10 bits, -1 to 1
    {0x75, 0x1D, 2, false, {kSame, kSame, kSame}},  // half floats
    {0x7C, 0x47, 4, false, {kSame, 15, kSame}},
};
// clang-format on

constexpr u32 kSwappedComponents[] = {2, 1, 0, 3};

constexpr u32 kUnsigned = 4, kSigned = 5;  // number formats that arrive as integers

// Waits until all loads of the named kinds are there.
constexpr u32 EncodeWait(bool vectorLoads, bool exports, bool scalarLoads) {
  return 0xBF8C0000 | (vectorLoads ? 0 : 0xF) | (exports ? 0 : 7) << 4 |
         (scalarLoads ? 0 : 0x1F) << 8;
}

// A vector operation with one operand.
enum VectorOperation : u32 { kMove = 1, kFromSigned = 5, kFromUnsigned = 6 };
constexpr u32 kZero = 0x80, kOne = 0xF2;

constexpr u32 VectorRegister(u32 number) { return 0x100 | (number & 0xFF); }

constexpr u32 EncodeVectorUnary(VectorOperation operation, u32 target, u32 operand) {
  return 0x7E000000 | (target & 0xFF) << 17 | operation << 9 | operand;
}

constexpr u32 EncodeScalarMove(u32 target, u32 constant) {
  return 0xB0000000 | (target & 0x7F) << 16 | (constant & 0xFFFF);
}

const UserElement* FindUserElement(const VertexStage& vertex, u32 type) {
  const auto found = std::ranges::find(vertex.userElements, type, &UserElement::type);
  return found != vertex.userElements.end() ? &*found : nullptr;
}

// Scalar registers that hold something when the vertex program starts.
u32 CountEnabledInputs(u32 control) {
  return (control & 1) + (control >> 1 & 0x1F) + u32(std::popcount(control & 0x1F80)) +
         ((control & 0x1080) != 0);
}

constexpr bool IsUsed(const InputDeclaration& input) { return input.lastComponent < 4; }

// The first vector register behind the inputs; register 0 holds the number of the vertex.
u32 MeasureInputs(std::span<const InputDeclaration> inputs) {
  u32 highest = 0;
  for (const InputDeclaration& input : inputs) {
    if (IsUsed(input)) highest = std::max(highest, input.firstRegister + input.lastComponent);
  }
  return highest + 1;
}

}  // namespace

Result FetchProgramBuilder::Build(const VertexStage& vertex, std::span<const FetchInput> inputs) {
  const UserElement* const table = FindUserElement(vertex, kUserVertexBufferTable);
  if (table == nullptr) return kResultOk;
  const UserElement* const link = FindUserElement(vertex, kUserFetchProgram);
  const auto control =
      std::ranges::find(vertex.shaderRegisters, u32(kRegVertexControl), &RegisterValue::reg);
  if (link == nullptr || control == vertex.shaderRegisters.end()) {
    ROZ_LOG(kLogShaderState);
    return kResultFailed;
  }

  table_ = table->start;
  scalars_.next = CountEnabledInputs(control->value);
  scalars_.highest = std::max(scalars_.next, 1u) - 1;
  vectors_.next = MeasureInputs(vertex.inputs);
  vectors_.highest = vectors_.next - 1;
  for (u32 i = 0; i < vertex.inputs.size(); ++i) {
    const InputDeclaration& input = vertex.inputs[i];
    if (!IsUsed(input)) continue;
    if (i < inputs.size()) {
      Fetch(input, inputs[i]);
    } else {
      SetDefaults(input, 0);
    }
  }
  AwaitFetches();

  // The pair holds the address to return to.
  const u32 swapCounter = instructions_ == InstructionSet::k130 ? 0xBE801E00 : 0xBE802100;
  Emit(swapCounter | (link->start & 0x7F) << 16 | (link->start & 0xFF));
  if (isSound_) return kResultOk;
  ROZ_LOG(kLogShaderState);
  return kResultFailed;
}

void FetchProgramBuilder::Fetch(const InputDeclaration& input, const FetchInput& source) {
  if (source.format >= std::size(kFormats)) {
    isSound_ = false;
    return;
  }
  LoadDescriptor(source.stream);
  const u32 offsetOperand = GetOffsetOperand(source.offset);

  const u32 wanted = input.lastComponent + 1;
  const VertexFormat* format = &kFormats[source.format];
  if (format->components > wanted && !format->isSwapped) {
    const u8 narrower = format->narrower[format->components - wanted - 1];
    if (narrower != kSame) format = &kFormats[narrower];
  }

  // What must be put in order goes to registers of its own first.
  const u32 firstFree = vectors_.next;
  u32 target = input.firstRegister, loaded = wanted;
  if (format->isSwapped) {
    loaded = format->components;
    target = Take(vectors_, loaded, 1, 256);
  }
  LoadBuffer(*format, std::min<u32>(loaded, format->components), target, offsetOperand);

  const u32 numberFormat = format->code >> 4;
  if (numberFormat == kUnsigned || numberFormat == kSigned) {
    AwaitFetches();
    const VectorOperation convert = numberFormat == kSigned ? kFromSigned : kFromUnsigned;
    for (u32 reg = target; reg < target + loaded; ++reg) {
      Emit(EncodeVectorUnary(convert, reg, VectorRegister(reg)));
    }
  }
  if (!format->isSwapped) return SetDefaults(input, format->components);

  AwaitFetches();
  for (u32 i = 0; i < wanted; ++i) {
    Emit(EncodeVectorUnary(kMove, input.firstRegister + i,
                           VectorRegister(target + kSwappedComponents[i])));
  }
  vectors_.next = firstFree;
}

// One set of registers serves all streams.
void FetchProgramBuilder::LoadDescriptor(u32 stream) {
  if (stream == loadedStream_) return;
  if (loadedStream_ == kNoStream) descriptor_ = Take(scalars_, 4, 4, GetScalarLimit());
  loadedStream_ = stream;

  const u32 target = descriptor_ & 0x7F, pair = table_ >> 1 & 0x3F;
  switch (instructions_) {
    case InstructionSet::k110:
      Emit(0xC0800100 | target << 15 | pair << 9 | (stream & 0x3F) << 2);
      break;
    case InstructionSet::k130:
      Emit(0xC00A0000 | target << 6 | pair);
      Emit(stream << 4 & 0xFFFFF);
      break;
    case InstructionSet::k143:
      Emit(0xF40A0000 | target << 6 | pair);
      Emit(0xFA000000 | (stream & 0x1FFFF) << 4);
      break;
  }
  Emit(EncodeWait(false, false, true));
}

// Small offsets stand in the instruction, others in a register that the next one may use again.
u32 FetchProgramBuilder::GetOffsetOperand(u32 offset) {
  constexpr u32 kLargestInline = 64, kLargest = 0x7FFF;
  if (offset <= kLargestInline) return kZero + offset;
  if (offset > kLargest) isSound_ = false;
  const u32 reg = Take(scalars_, 1, 1, GetScalarLimit());
  scalars_.next = reg;
  Emit(EncodeScalarMove(reg, offset));
  return reg;
}

void FetchProgramBuilder::LoadBuffer(const VertexFormat& format, u32 components, u32 target,
                                     u32 offsetOperand) {
  constexpr u32 kLoad = 0xE8002000;
  const u32 width = components - 1;
  switch (instructions_) {
    case InstructionSet::k110:
      Emit(kLoad | format.code << 19 | width << 16);
      break;
    case InstructionSet::k130:
      Emit(kLoad | format.code << 19 | width << 15);
      break;
    case InstructionSet::k143:
      Emit(kLoad | format.code143 << 19 | width << 17);
      break;
  }
  Emit(offsetOperand << 24 | (descriptor_ & 0x7C) << 14 | (target & 0xFF) << 8);
  isFetching_ = true;
}

void FetchProgramBuilder::SetDefaults(const InputDeclaration& input, u32 firstComponent) {
  for (u32 i = firstComponent; i <= input.lastComponent; ++i) {
    Emit(EncodeVectorUnary(kMove, input.firstRegister + i, i == 3 ? kOne : kZero));
  }
}

void FetchProgramBuilder::AwaitFetches() {
  if (isFetching_) Emit(EncodeWait(true, false, false));
  isFetching_ = false;
}

u32 FetchProgramBuilder::GetScalarLimit() const {
  return instructions_ == InstructionSet::k110 ? 104 : 102;
}

u32 FetchProgramBuilder::Take(Registers& registers, u32 count, u32 alignment, u32 limit) {
  const u32 first = RoundUp(registers.next, alignment);
  if (first + count >= limit) isSound_ = false;
  registers.next = first + count;
  registers.highest = std::max(registers.highest, registers.next);
  return first;
}

void FetchProgramBuilder::Emit(u32 word) {
  if (count_ < std::size(words_)) {
    words_[count_++] = word;
  } else {
    isSound_ = false;
  }
}

std::span<const u8> FetchProgramBuilder::GetCode() const {
  return {reinterpret_cast<const u8*>(words_), count_ * sizeof(u32)};
}

u32 FetchProgramBuilder::RaiseRegisterCounts(u32 resources) const {
  constexpr u32 kVectorField = 0x3F, kScalarField = 0xF, kUnexpected = 3 << 24;
  if ((resources & kUnexpected) != 0) ROZ_LOG(kLogShaderState);
  const u32 vectors = (vectors_.highest + 4) / 4 - 1, scalars = (scalars_.highest + 10) / 8 - 1;
  return (resources & ~(kVectorField | kScalarField << 6)) |
         std::max(resources & kVectorField, vectors) |
         std::max(resources >> 6 & kScalarField, scalars) << 6;
}

}  // namespace roz
