#pragma once

#include <algorithm>
#include <span>

#include "addressing/tables/address_bit_setting.h"

namespace roz {

// How a block of a swizzled surface is laid out: one setting for each bit of the offset inside it.
using SwizzlePattern = std::span<const AddrBitSetting>;

// Bits above the end of the row are 0.
constexpr u32 EvaluatePatternRow(SwizzlePattern row, u32 bitCount, u32 x, u32 y, u32 z, u32 s) {
  u32 value = 0;
  for (u32 i = 0; i < bitCount && i < row.size(); ++i) value |= row[i].Evaluate(x, y, z, s) << i;
  return value;
}

// Rows of one length. The data is complete before the library is loaded.
struct SwizzlePatternTable {
  const AddrBitSetting* entries = nullptr;
  u32 rowCount = 0, rowLength = 0;

  // Empty beyond the last row: the configuration or element size has no pattern.
  constexpr SwizzlePattern Row(u32 index) const {
    if (index >= rowCount) return {};
    return {entries + index * rowLength, rowLength};
  }
};

inline constexpr u32 kNoPatternRow = 0xFFFFFFFF;

inline constexpr u32 kElementSizes = 5;     // 1 to 16 bytes
inline constexpr u32 kPipeCounts = 7;       // 1 to 64 pipes
inline constexpr u32 kPipeInterleaves = 3;  // 256 to 1024 bytes; 2048 has no pattern
inline constexpr u32 kLeastInterleaveLog2 = 8;
inline constexpr u32 kRowsByPipes = kPipeInterleaves * kPipeCounts * kElementSizes;

constexpr bool HasPatterns(u32 pipeInterleaveLog2, u32 pipeCountLog2, u32 elementBytesLog2) {
  return pipeInterleaveLog2 - kLeastInterleaveLog2 < kPipeInterleaves &&
         pipeCountLog2 < kPipeCounts && elementBytesLog2 < kElementSizes;
}

// Tables of five rows have one for each element size; the longer block tables have five for each
// pipe configuration.
constexpr u32 GetPatternRowIndex(u32 pipeInterleaveLog2, u32 pipeCountLog2, u32 elementBytesLog2) {
  if (!HasPatterns(pipeInterleaveLog2, pipeCountLog2, elementBytesLog2)) return kNoPatternRow;
  const u32 interleave = pipeInterleaveLog2 - kLeastInterleaveLog2;
  return (interleave * kPipeCounts + pipeCountLog2) * kElementSizes + elementBytesLog2;
}

// Metadata of depth surfaces. The last number is the logarithm of the samples (32 bits for a tile)
// or of the bytes that the samples of a pixel take in the mask (4 bits for a tile).
constexpr u32 GetDepthMetaRowIndex(u32 pipeInterleaveLog2, u32 pipeCountLog2, u32 sampleLog2) {
  if (!HasPatterns(pipeInterleaveLog2, pipeCountLog2, 0) || sampleLog2 > 3) return kNoPatternRow;
  const u32 interleave = pipeInterleaveLog2 - kLeastInterleaveLog2;
  return (interleave * (kPipeCounts + 1) + pipeCountLog2 + 1) * 4 + sampleLog2;
}

// Metadata of colour surfaces: three groups for metadata that ignores the pipes, then one for each
// pipe count.
constexpr u32 GetColourMetaRowIndex(u32 pipeInterleaveLog2, u32 pipeCountLog2, bool isPipeAligned,
                                    u32 elementBytesLog2) {
  if (!HasPatterns(pipeInterleaveLog2, pipeCountLog2, elementBytesLog2)) return kNoPatternRow;
  const u32 interleave = pipeInterleaveLog2 - kLeastInterleaveLog2;
  const u32 group = isPipeAligned ? pipeCountLog2 + 3 : std::min(pipeCountLog2, 2u);
  return (interleave * (kPipeCounts + 3) + group) * kElementSizes + elementBytesLog2;
}

// Two-dimensional surfaces, by block size and kind: S standard, D display, R colour target. X
// spreads blocks and slices over the pipes, T only the elements of a block.
extern const SwizzlePatternTable SwizzlePatterns256bS, SwizzlePatterns256bD;
extern const SwizzlePatternTable SwizzlePatterns4kS, SwizzlePatterns4kD;
extern const SwizzlePatternTable SwizzlePatterns4kSX, SwizzlePatterns4kDX;
extern const SwizzlePatternTable SwizzlePatterns64kS, SwizzlePatterns64kD;
extern const SwizzlePatternTable SwizzlePatterns64kST, SwizzlePatterns64kDT;
extern const SwizzlePatternTable SwizzlePatterns64kSX, SwizzlePatterns64kDX;

// By the samples of a pixel. The tables for one sample serve three-dimensional surfaces too.
extern const SwizzlePatternTable SwizzlePatterns64kRX1, SwizzlePatterns64kRX2,
    SwizzlePatterns64kRX4, SwizzlePatterns64kRX8;
extern const SwizzlePatternTable ZXPattern64k1Sample, ZXPattern64k2Samples, ZXPattern64k4Samples,
    ZXPattern64k8Samples;

// Three-dimensional surfaces
extern const SwizzlePatternTable VolumePattern4kS, VolumePattern4kSX;
extern const SwizzlePatternTable VolumePattern64kS, VolumePattern64kST, VolumePattern64kSX,
    VolumePattern64kDX;

// Positions in a metadata block, in units of 4 bits: depth with 32 and with 4 bits for a tile of
// 8 x 8 pixels, colour with a byte for 256 bytes
extern const SwizzlePatternTable MetaPattern64kZX32, MetaPattern64kZX4, MetaPattern64kRX;

}  // namespace roz
