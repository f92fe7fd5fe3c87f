#pragma once

#include "addressing/tables/swizzle_pattern_table.h"

namespace roz {

inline constexpr u32 kMaxPipeEntries = kPipeCounts - 1;

using PipeEntries = std::array<AddrBitSetting, kMaxPipeEntries>;

// The x and y bit that offset bit `entry` of the pipe choice combines: the first two entries take
// the bits 3 and 4, the others fold the bits above in mirrored order.
constexpr AddrBitSetting GetPipePair(u32 pipeCountLog2, u32 entry) {
  if (entry < 2) return XBit(3 + entry) ^ YBit(3 + entry);
  const u32 low = 5 + (entry - 2) / 2, high = pipeCountLog2 + 2 - (entry - 2) / 2;
  return entry % 2 == 0 ? XBit(high) ^ YBit(low) : XBit(low) ^ YBit(high);
}

// Every pair also takes a third bit. A pair that shares a bit with the block takes a slice bit: the
// first `slicesToZero` of them count down to Z0, the others go on above; with 0 they take none. A
// pair outside the block takes its spare bit, or the block would have two elements at one offset.
constexpr PipeEntries BuildPipeEntries(u32 pipeCountLog2, const AddrBitSetting& blockBits,
                                       const PipeEntries& spares, u32 slicesToZero) {
  PipeEntries entries = {};
  u32 inside[kMaxPipeEntries] = {}, insideCount = 0;
  for (u32 i = 0; i < pipeCountLog2; ++i) {
    entries[i] = GetPipePair(pipeCountLog2, i);
    if (((entries[i].x & blockBits.x) | (entries[i].y & blockBits.y)) != 0) {
      inside[insideCount++] = i;
    } else {
      entries[i] ^= spares[i];
    }
  }
  if (slicesToZero == 0) return entries;

  const u32 countdown = std::min(insideCount, slicesToZero);
  for (u32 i = 0; i < insideCount; ++i) {
    entries[inside[i]] ^= ZBit(i < countdown ? countdown - 1 - i : insideCount - 1 - i + countdown);
  }
  return entries;
}

// Of blocks of 64 KiB with one sample, by element size
inline constexpr const char* kOneSampleSpares[] = {"", "", "", "0 0 0 0 Y2", "0 0 0 0 Y2 X2"};
static_assert(std::size(kOneSampleSpares) == kElementSizes);

}  // namespace roz
