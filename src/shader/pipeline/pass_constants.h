#pragma once

#include <span>

#include "core/forward.h"
#include "core/resource/resource_create_desc.h"
#include "core/root_object.h"

// Blocks of constants in resources of their own, for compute programs. A block has registers of 16
// bytes; the first block of a program says how large its grid is.
namespace roz {

inline constexpr u32 kConstantBlockWords = 1024;

// How the threads of a dispatch stand.
struct DispatchGrid {
  u32 groupWidth = 16, groupHeight = 4;
  u32 depth = 1;
  u32 dimensions = 2;
  bool hasFractions = false;  // some programs also want 0.5, 1 and 2
};

// The grid, by its threads across and down. All of these give the lock's result.
Result WriteDispatchHeader(VideoDevice*, VideoResource* block, u32 width, u32 height,
                           const DispatchGrid& = {});
Result FillPassConstants(VideoDevice*, VideoResource* block, u32 width, u32 height, u32 blockWidth,
                         u32 blockHeight);

// These registers, and zeros elsewhere.
Result WriteRegisters(VideoDevice*, VideoResource* block, std::span<const IndexedEntry>);

// For callers that lock the block themselves.
void ClearPassSurfaceMemory(VideoResource* locked);
// A size and, in the next register, the steps from one texel to the next.
void WriteTexCoordEntry(VideoResource* locked, u32 firstRegister, u32 width, u32 height);

// The blocks of one run; they go with it.
class PassConstantBlocks {
 public:
  explicit PassConstantBlocks(VideoDevice*);
  ~PassConstantBlocks();
  PassConstantBlocks(const PassConstantBlocks&) = delete;

  // The next one.
  Result Add(u32 words = kConstantBlockWords,
             const ResourceCreateDesc& = {.heapType = kHeapPreferLocal, .flags = kCreateHeapGiven});

  VideoResource* blocks[4] = {};

 private:
  VideoDevice* const device_;
};

}  // namespace roz
