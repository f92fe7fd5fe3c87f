#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

enum class DescriptorList : u32 {
  Textures,
  Samplers,
  Writable,
  VertexConstants,  // one entry
  Constants,
  VertexBuffer,  // one entry
  Scratch
};

// Descriptors of the surfaces, buffers and samplers that the next pass reads and writes. Surfaces
// store them; the shader engine then binds them to registers, either word for word or as a table
// that travels with the commands.
class RegisterProgrammer : public RootObject {
 public:
  static constexpr u32 kCapacity = 32;  // of each list

  explicit RegisterProgrammer(const Gpu&);
  ~RegisterProgrammer() override;

  u32 constants[32] = {};  // export formats
  void SetConstant(u32 value, u32 index);

  Result Allocate();
  void Free();
  void Reset();  // before a pass

  // Textures and writable surfaces take eight words, or the four of a buffer with zeros behind
  // them; all others four. The handles are those of the memory at the descriptor's address.
  void Store(DescriptorList list, const AllocationHandles* handles, const u32* descriptor,
             u32 index = 0);
  Result SetSampler(VideoDevice* device, u32 index, u32 addressMode, u32 filter, u32 borderMode,
                    const f32 borderColor[4]);

  void BindInline(VideoDevice* device, DescriptorList list, u32 reg, u32 count, u32 index);
  // The pair of registers gets the table's address.
  void BindTable(VideoDevice* device, DescriptorList list, u32 reg, u32 count = 2);

 private:
  static constexpr u32 kListCount = 7;
  static constexpr u32 kMaxEntryWords = 8;

  struct Entries {
    u32 count = 0;  // one more than the highest index in use
    u32 words[kCapacity * kMaxEntryWords] = {};
    const AllocationHandles* handles[kCapacity] = {};
  };

  const Entries& GetEntries(DescriptorList list) const { return lists_[u32(list)]; }
  void AddPatch(DeviceContext& context, DescriptorList list, u32 index, u32 word,
                bool inTable) const;

  const bool usesPairsForImages_;
  const u32 samplerFlags_;
  std::unique_ptr<Entries[]> lists_;
};

}  // namespace roz
