#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"
#include "shader/engine/shader_engine_family.h"
#include "shader/engine/shader_records.h"

namespace roz {

struct VertexFormat;

// Writes the subroutine that a vertex program calls first. It loads the program's inputs from the
// vertex buffers into vector registers, converts them to floats and fills up what is missing with
// 0, 0, 0, 1.
class FetchProgramBuilder {
 public:
  explicit FetchProgramBuilder(InstructionSet instructions) : instructions_(instructions) {}

  // Once. Input i of the vertex program comes from inputs[i].
  Result Build(const VertexStage& vertex, std::span<const FetchInput> inputs);

  // Empty when the vertex program has no vertex buffers.
  std::span<const u8> GetCode() const;
  // The register counts of the vertex program, raised to what the subroutine needs too.
  u32 RaiseRegisterCounts(u32 resources) const;

 private:
  // Registers of one kind: the next free one, and the highest that was ever taken.
  struct Registers {
    u32 next = 0, highest = 0;
  };

  void Fetch(const InputDeclaration& input, const FetchInput& source);
  void LoadDescriptor(u32 stream);
  u32 GetOffsetOperand(u32 offset);
  void LoadBuffer(const VertexFormat& format, u32 components, u32 target, u32 offsetOperand);
  void SetDefaults(const InputDeclaration& input, u32 firstComponent);
  void AwaitFetches();

  u32 GetScalarLimit() const;
  u32 Take(Registers& registers, u32 count, u32 alignment, u32 limit);
  void Emit(u32 word);

  static constexpr u32 kNoStream = 0xFFFFFFFF;

  const InstructionSet instructions_;
  Registers scalars_, vectors_;
  u32 table_ = 0;  // register pair with the address of the descriptors
  u32 descriptor_ = 0;
  u32 loadedStream_ = kNoStream;
  bool isFetching_ = false;
  bool isSound_ = true;  // everything fits so far

  u32 count_ = 0;
  u32 words_[256] = {};
};

}  // namespace roz
