#include "compute/kernel_container.h"

#include <algorithm>
#include <cstring>

#include "compute/program.h"
#include "core/make.h"
#include "gpu/commands/register_programmer.h"

namespace roz {

namespace {

// A container is a tree of chunks: tag, size of the payload, payload, filled up to a multiple of
// four bytes. It may come from an application, so nothing in it is taken on trust.
constexpr u32 kHeadBytes = 8, kWordBytes = 4;

u32 ReadWord(std::span<const u8> bytes, u32 index = 0) {
  u32 word;
  std::memcpy(&word, bytes.data() + index * kWordBytes, sizeof(word));
  return word;
}

struct Chunk {
  u32 tag = 0;
  std::span<const u8> payload = {};
  std::span<const u8> children = {};  // the same with its fill
};

// Goes over the chunks that lie one behind the other.
class ChunkReader {
 public:
  explicit ChunkReader(std::span<const u8> chunks) : left_(chunks) {}

  // False at the end, and when a chunk reaches beyond it.
  bool Next(Chunk* chunk) {
    if (left_.size() < kHeadBytes) return false;
    const u32 size = ReadWord(left_, 1);
    const std::span<const u8> behind = left_.subspan(kHeadBytes);
    if (size > behind.size()) return false;
    const u32 filled = std::min<u32>((u64(size) + 3) & ~u64{3}, behind.size());
    *chunk = {ReadWord(left_), behind.first(size), behind.first(filled)};
    left_ = behind.subspan(filled);
    return true;
  }

  bool IsAtEnd() const { return left_.empty(); }

 private:
  std::span<const u8> left_;
};

bool ReadValue(const Chunk& chunk, u32* value) {
  if (chunk.payload.size() != kWordBytes) return false;
  *value = ReadWord(chunk.payload);
  return true;
}

// The text ends with the payload; null otherwise.
const char* ReadText(const Chunk& chunk) {
  const auto end = std::ranges::find(chunk.payload, 0);
  if (chunk.payload.empty() || end != chunk.payload.end() - 1) return nullptr;
  return reinterpret_cast<const char*>(chunk.payload.data());
}

// A value that goes into a member of T.
template <class T>
struct Field {
  u32 tag;
  u32 T::*member;
  u32 limit = 0xFFFFFFFF;  // the value is below it
};

// False only for a bad value; chunks that no field has are skipped.
template <class T, size_t kCount>
bool ReadField(const Field<T> (&fields)[kCount], const Chunk& chunk, T* out) {
  for (const Field<T>& field : fields) {
    if (field.tag != chunk.tag) continue;
    u32 value;
    if (!ReadValue(chunk, &value) || (field.limit != 0xFFFFFFFF && value >= field.limit)) {
      return false;
    }
    out->*field.member = value;
    return true;
  }
  return true;
}

constexpr u32 kSlots = RegisterProgrammer::kCapacity;

constexpr Field<KnvKernelArg> kArgFields[] = {
    {MakeFourCc("ATYP"), &KnvKernelArg::type, 23},
    {MakeFourCc("AACC"), &KnvKernelArg::access, 4},
    {MakeFourCc("ASIZ"), &KnvKernelArg::vectorSize},
    {MakeFourCc("ASID"), &KnvKernelArg::imageSlot, kSlots},
    {MakeFourCc("CBNU"), &KnvKernelArg::constantBuffer},
    {MakeFourCc("CBOF"), &KnvKernelArg::constantOffset},
    {MakeFourCc("MEMT"), &KnvKernelArg::memoryType, 14},
    {MakeFourCc("BUFN"), &KnvKernelArg::bufferSlot, kSlots},
    {MakeFourCc("DALG"), &KnvKernelArg::elementBytes},
    {MakeFourCc("POIN"), &KnvKernelArg::isPointer},
};

constexpr Field<KnvKernelSampler> kSamplerFields[] = {
    {MakeFourCc("SAID"), &KnvKernelSampler::slot, kSlots},
    {MakeFourCc("SALO"), &KnvKernelSampler::isConstant},
    {MakeFourCc("SAVA"), &KnvKernelSampler::value},
};

constexpr Field<KnvKernelDesc> kKernelFields[] = {
    {MakeFourCc("LDSS"), &KnvKernelDesc::localBytes},
    {MakeFourCc("PRIS"), &KnvKernelDesc::privateBytes},
    {MakeFourCc("DSUA"), &KnvKernelDesc::dataSegmentSlot, kSlots},
};

bool ReadArgument(const Chunk& parent, KnvKernelDesc* kernel) {
  if (kernel->args.size() == kMaxKernelArgs) return false;
  KnvKernelArg arg;
  ChunkReader reader(parent.children);
  for (Chunk chunk; reader.Next(&chunk);) {
    if (chunk.tag == MakeFourCc("ANAM")) {
      arg.name = ReadText(chunk);
      if (arg.name == nullptr) return false;
    } else if (chunk.tag == MakeFourCc("VOLO") || chunk.tag == MakeFourCc("REST")) {
      if (u32 unused; !ReadValue(chunk, &unused)) return false;
    } else if (!ReadField(kArgFields, chunk, &arg)) {
      return false;
    }
  }
  if (!reader.IsAtEnd() || arg.name == nullptr) return false;

  if (arg.memoryType == kMemoryShared) {
    kernel->sharesBuffers |= std::ranges::any_of(kernel->args, [&](const KnvKernelArg& other) {
      return other.memoryType == kMemoryShared && other.bufferSlot == arg.bufferSlot;
    });
  }
  kernel->args.push_back(arg);
  return true;
}

bool ReadSampler(const Chunk& parent, KnvKernelDesc* kernel) {
  constexpr u32 kMaxNameBytes = 256;
  if (kernel->samplers.size() == kMaxKernelSamplers) return false;
  KnvKernelSampler sampler;
  ChunkReader reader(parent.children);
  for (Chunk chunk; reader.Next(&chunk);) {
    if (chunk.tag == MakeFourCc("SANA")) {
      sampler.name = ReadText(chunk);
      if (sampler.name == nullptr || chunk.payload.size() > kMaxNameBytes) return false;
    } else if (!ReadField(kSamplerFields, chunk, &sampler)) {
      return false;
    }
  }
  if (!reader.IsAtEnd() || sampler.name == nullptr) return false;
  if (sampler.isConstant != 1) sampler.value = 0;
  kernel->samplers.push_back(sampler);
  return true;
}

// What the code needs to run, as the container has it.
struct CodeRecord {
  u32 scratchWords = 0, wordsPerElement = 0, vectorRegisters = 0, scalarRegisters = 0;
  u32 arithmetic = 0, textureFetches = 0, vertexFetches = 0, controlFlow = 0, exports = 0;
  std::span<const u8> registers = {}, elements = {}, code = {};
};

constexpr Field<CodeRecord> kCodeFields[] = {
    {MakeFourCc("SCRA"), &CodeRecord::scratchWords},
    {MakeFourCc("UECO"), &CodeRecord::wordsPerElement},
    {MakeFourCc("VGPR"), &CodeRecord::vectorRegisters},
    {MakeFourCc("SGPR"), &CodeRecord::scalarRegisters},
    {MakeFourCc("ALUI"), &CodeRecord::arithmetic},
    {MakeFourCc("TFEI"), &CodeRecord::textureFetches},
    {MakeFourCc("VFEI"), &CodeRecord::vertexFetches},
    {MakeFourCc("CFLI"), &CodeRecord::controlFlow},
    {MakeFourCc("MEEI"), &CodeRecord::exports},
};

// Other forms of registers and user elements than the shader engine's can't run.
void StoreCode(const CodeRecord& record, KnvKernelDesc* kernel) {
  constexpr u32 kElementWords = 6, kMaxElements = 16;
  KernelDescription code;
  code.scratchWords = record.scratchWords;
  const u32 statistics[] = {record.arithmetic, record.textureFetches + record.vertexFetches,
                            record.controlFlow, record.vectorRegisters, record.exports};
  std::ranges::copy(statistics, code.statistics);

  const u32 elementCount = record.elements.size() / (kElementWords * kWordBytes);
  const bool canRun = record.registers.size() / kWordBytes == std::size(code.registers) &&
                      (record.elements.empty() || record.wordsPerElement == kElementWords) &&
                      elementCount <= kMaxElements;
  kernel->userElements.clear();
  if (canRun) {
    for (u32 i = 0; i < std::size(code.registers); ++i) {
      code.registers[i] = ReadWord(record.registers, i);
    }
    for (u32 i = 0; i < elementCount; ++i) {
      const auto read = [&](u32 word) {
        return ReadWord(record.elements, i * kElementWords + word);
      };
      kernel->userElements.push_back({read(0), read(3), read(4), read(5)});
    }
    code.userElements = kernel->userElements;
    code.code = record.code;
  }
  kernel->code = code;
}

bool ReadCode(const Chunk& parent, KnvKernelDesc* kernel) {
  CodeRecord record;
  ChunkReader reader(parent.children);
  for (Chunk chunk; reader.Next(&chunk);) {
    if (chunk.tag == MakeFourCc("REGS")) {
      record.registers = chunk.payload;
    } else if (chunk.tag == MakeFourCc("ISAB")) {
      record.code = chunk.payload;
    } else if (chunk.tag == MakeFourCc("UETA")) {
      if (record.wordsPerElement != 0) record.elements = chunk.payload;
    } else if (!ReadField(kCodeFields, chunk, &record)) {
      return false;
    }
  }
  if (!reader.IsAtEnd()) return false;
  StoreCode(record, kernel);
  return true;
}

// Samplers that are not constant come with the integer argument of their name.
bool ConnectSamplers(KnvKernelDesc* kernel) {
  for (const KnvKernelSampler& sampler : kernel->samplers) {
    if (sampler.isConstant != 0) continue;
    const auto arg = std::ranges::find_if(kernel->args, [&](const KnvKernelArg& candidate) {
      const bool isInteger = candidate.type == kArgInt || candidate.type == kArgUint;
      return isInteger && std::strcmp(candidate.name, sampler.name) == 0;
    });
    if (arg == kernel->args.end()) return false;
    arg->type = kArgSampler;
  }
  const u32 count = std::ranges::count(kernel->args, u32{kArgSampler}, &KnvKernelArg::type);
  return count <= kMaxKernelSamplers;
}

// A name may come again: then the kernel gets more arguments and new values.
KnvKernelDesc* FindOrAddKernel(KnvProgram* program, const char* name) {
  if (KnvKernelDesc* const known = program->FindKernel(name)) return known;
  if (program->kernels.size() == kMaxKernelsInProgram) return nullptr;
  auto kernel = Make<KnvKernelDesc>();
  if (kernel == nullptr) return nullptr;
  kernel->name = name;
  program->kernels.push_back(std::move(kernel));
  return program->kernels.back().get();
}

bool ReadRequiredSize(const Chunk& chunk, KnvKernelDesc* kernel) {
  if (chunk.payload.size() != sizeof(kernel->requiredSize)) return false;
  std::memcpy(kernel->requiredSize, chunk.payload.data(), sizeof(kernel->requiredSize));
  return true;
}

bool ReadKernel(const Chunk& parent, KnvProgram* program) {
  ChunkReader reader(parent.children);
  Chunk chunk;
  if (!reader.Next(&chunk) || chunk.tag != MakeFourCc("KNAM")) return false;
  const char* const name = ReadText(chunk);
  KnvKernelDesc* const kernel = name != nullptr ? FindOrAddKernel(program, name) : nullptr;
  if (kernel == nullptr) return false;

  while (reader.Next(&chunk)) {
    bool isGood;
    switch (chunk.tag) {
      case MakeFourCc("KARG"):
        isGood = ReadArgument(chunk, kernel);
        break;
      case MakeFourCc("SAAI"):
        isGood = ReadSampler(chunk, kernel);
        break;
      case MakeFourCc("CSDA"):
        isGood = ReadCode(chunk, kernel);
        break;
      case MakeFourCc("WGRO"):
      case MakeFourCc("WREG"):
        isGood = ReadRequiredSize(chunk, kernel);
        break;
      default:
        isGood = ReadField(kKernelFields, chunk, kernel);
    }
    if (!isGood) return false;
  }
  return reader.IsAtEnd() && ConnectSamplers(kernel);
}

bool ReadDataSegment(const Chunk& parent, KnvProgram* program) {
  constexpr u32 kClasses[] = {0, 1, 2, 0, 0, 1, 3, 2, 4, 3, 8, 4};  // by location
  KnvDataSegment segment;
  ChunkReader reader(parent.children);
  for (Chunk chunk; reader.Next(&chunk);) {
    u32 location;
    if (chunk.tag == MakeFourCc("DSLO")) {
      if (!ReadValue(chunk, &location) || location >= std::size(kClasses)) return false;
      segment.kind = KnvDataSegmentClass(kClasses[location]);
    } else if (chunk.tag == MakeFourCc("DSCB")) {
      if (!ReadValue(chunk, &segment.constantBuffer) || segment.constantBuffer >= kSlots) {
        return false;
      }
    } else if (chunk.tag == MakeFourCc("DASE")) {
      segment.bytes = chunk.payload;
    }
  }
  program->dataSegment = segment;
  return reader.IsAtEnd();
}

bool ReadProgram(const Chunk& parent, KnvProgram* program) {
  ChunkReader reader(parent.children);
  for (Chunk chunk; reader.Next(&chunk);) {
    if (chunk.tag == MakeFourCc("KERN") && !ReadKernel(chunk, program)) return false;
    if (chunk.tag == MakeFourCc("DSIN") && !ReadDataSegment(chunk, program)) return false;
  }
  return reader.IsAtEnd();
}

i32 ReadContainer(KnvProgram* program) {
  const std::span<const u8> bytes = program->bytes.first(program->bytes.size() & ~size_t{3});
  if (program->isText || bytes.empty() || ReadWord(bytes) != MakeFourCc("FILE")) {
    return kKnvCompileFailure;
  }
  Chunk file;
  if (!ChunkReader(bytes).Next(&file)) return kKnvBuildFailure;
  ChunkReader reader(file.children);
  for (Chunk chunk; reader.Next(&chunk);) {
    if (chunk.tag == MakeFourCc("PROG") && !ReadProgram(chunk, program)) return kKnvBuildFailure;
  }
  return reader.IsAtEnd() ? kKnvSuccess : kKnvBuildFailure;
}

}  // namespace

i32 KnvBuildProgram(KnvProgram* program) {
  if (program->buildResult) return *program->buildResult;
  program->buildResult = ReadContainer(program);
  if (*program->buildResult != kKnvSuccess) {
    program->kernels.clear();
    program->dataSegment = {};
  }
  return *program->buildResult;
}

}  // namespace roz
