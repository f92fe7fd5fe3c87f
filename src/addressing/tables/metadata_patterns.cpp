#include "addressing/tables/pipe_entries.h"

namespace roz {
namespace {

// The x and y bits of a metadata block in offset order, without those that the pipe entries stand
// for. Member 2n of the alternating order is bit n of x, member 2n + 1 bit n of y.
using SingleBits = std::array<AddrBitSetting, 13>;

constexpr AddrBitSetting GetMember(u32 member) {
  return member % 2 == 0 ? XBit(member / 2) : YBit(member / 2);
}

constexpr u32 kY3 = 7, kX4 = 8, kY4 = 9;

// A byte covers 256 bytes of data, so the order starts with the first bit above such a piece.
constexpr SingleBits ListSingleBits(u32 pipeCountLog2, u32 elementBytesLog2,
                                    const PipeEntries& pipes) {
  SingleBits bits = {};
  const u32 first = kX4 - elementBytesLog2;
  if (pipeCountLog2 == 0) {
    for (u32 i = 0; i < bits.size(); ++i) bits[i] = GetMember(first + i);
    return bits;
  }

  // X2 and Y2 come later when a pipe entry names them too.
  AddrBitSetting named;
  for (const AddrBitSetting& entry : pipes) named ^= entry;
  const auto isDelayed = [&](u32 member) {
    const AddrBitSetting bit = GetMember(member);
    return member < 6 && ((named.x & bit.x) | (named.y & bit.y)) != 0;
  };
  constexpr u32 kDelay = 6;

  u32 count = 0;
  for (u32 member = first; member < kX4; ++member) {
    if (!isDelayed(member)) bits[count++] = GetMember(member == kY3 ? kY4 : member);
  }
  for (u32 member = pipeCountLog2 == 1 ? kX4 : kX4 + pipeCountLog2; count < bits.size();
       member += member == kX4 ? 2 : 1) {
    bits[count++] = GetMember(member);
    if (count != kDelay) continue;
    for (u32 delayed = first; delayed < kX4; ++delayed) {
      if (isDelayed(delayed)) bits[count++] = GetMember(delayed);
    }
  }
  return bits;
}

// Entries `begin` to `end`: the single bits with the pipe entries among them. Entries count half
// bytes, so the pipes start one above the bit of the pipe interleave.
constexpr void FillRow(AddrBitSetting* row, u32 begin, u32 end, u32 pipeInterleaveLog2,
                       u32 pipeCountLog2, const PipeEntries& pipes, const SingleBits& bits) {
  const u32 firstPipe = pipeInterleaveLog2 + 1;
  u32 single = 0;
  for (u32 entry = begin; entry < end; ++entry) {
    const u32 pipe = entry - firstPipe;
    row[entry] = pipe < pipeCountLog2 ? pipes[pipe] : bits[single++];
  }
}

// --- Depth surfaces: eight groups for each pipe interleave, of which the first is never asked for

constexpr u32 kDepthRowCount = kPipeInterleaves * (kPipeCounts + 1) * 4;
constexpr u32 kDepthElementLog2 = 2;  // the order of the bits is that of 4-byte elements

constexpr PipeEntries BuildTilePipes32(u32 pipeCountLog2, u32 sampleLog2) {
  PipeEntries pipes = {};
  const u32 sliceBits = std::min(pipeCountLog2, 6 - sampleLog2);
  for (u32 i = 0; i < pipeCountLog2; ++i) {
    pipes[i] = GetPipePair(pipeCountLog2, i);
    if (i < sliceBits) pipes[i] ^= ZBit(sliceBits - 1 - i);
  }
  return pipes;
}

constexpr PipeEntries BuildTilePipes4(u32 pipeCountLog2, u32 sampleBytesLog2) {
  PipeEntries pipes = {};
  for (u32 i = 0; i < pipeCountLog2; ++i) {
    pipes[i] = GetPipePair(pipeCountLog2, i) ^ ZBit(pipeCountLog2 - 1 - i);
  }
  if (pipeCountLog2 == 6 && sampleBytesLog2 == 3) {
    for (u32 i = 0; i < 5; ++i) pipes[i] = GetPipePair(6, i);
    for (u32 i = 0; i < 4; ++i) pipes[i] ^= ZBit(4 - i);
  }
  return pipes;
}

template <u32 length, u32 bitsPerTile>
constexpr std::array<AddrBitSetting, length * kDepthRowCount> BuildDepthTable() {
  std::array<AddrBitSetting, length* kDepthRowCount> table = {};
  for (u32 row = 0; row < kDepthRowCount; ++row) {
    const u32 group = row / 4 % (kPipeCounts + 1), sampleLog2 = row % 4;
    const u32 pipeCountLog2 = group == 0 ? 0 : group - 1;
    const u32 interleaveLog2 = kLeastInterleaveLog2 + row / 4 / (kPipeCounts + 1);
    const bool isWord = bitsPerTile == 32;
    const PipeEntries pipes = isWord ? BuildTilePipes32(pipeCountLog2, sampleLog2)
                                     : BuildTilePipes4(pipeCountLog2, sampleLog2);
    const u32 end = std::max(13u, pipeCountLog2 + (isWord ? 12 : interleaveLog2 + 1));
    FillRow(&table[row * length], isWord ? 3 : 0, end, interleaveLog2, pipeCountLog2, pipes,
            ListSingleBits(pipeCountLog2, kDepthElementLog2, {}));
  }
  return table;
}

// --- Colour surfaces

constexpr u32 kColourRowLength = 17;
constexpr u32 kUnalignedGroups = 3;
constexpr u32 kColourGroups = kUnalignedGroups + kPipeCounts;
constexpr u32 kColourRowCount = kPipeInterleaves * kColourGroups * kElementSizes;

// Metadata that ignores the pipes, for 1, 2 and more of them
constexpr void FillUnalignedRow(AddrBitSetting* row, u32 group, u32 size) {
  FillRow(row, 1, 13, kLeastInterleaveLog2, 0, {}, ListSingleBits(0, size, {}));
  if (group == 0 || size > 1) return;
  row[1] = XBit(3) ^ YBit(3);
  if (size == 0) row[2] = group == 1 ? XBit(4) : XBit(4) ^ YBit(4);
}

constexpr std::array<AddrBitSetting, kColourRowLength * kColourRowCount> BuildColourTable() {
  std::array<AddrBitSetting, kColourRowLength* kColourRowCount> table = {};
  for (u32 row = 0; row < kColourRowCount; ++row) {
    const u32 size = row % kElementSizes, group = row / kElementSizes % kColourGroups;
    AddrBitSetting* const entries = &table[row * kColourRowLength];
    if (group < kUnalignedGroups) {
      FillUnalignedRow(entries, group, size);
      continue;
    }
    const u32 pipeCountLog2 = group - kUnalignedGroups;
    const u32 interleaveLog2 = kLeastInterleaveLog2 + row / kElementSizes / kColourGroups;
    // The data's own pipe entries: its blocks have 16 - size bits, x first.
    const AddrBitSetting blockBits = {.x = u16((1u << (17 - size) / 2) - 1),
                                      .y = u16((1u << (16 - size) / 2) - 1)};
    const PipeEntries pipes =
        BuildPipeEntries(pipeCountLog2, blockBits,
                         ParsePattern<kMaxPipeEntries>(kOneSampleSpares[size]), kMaxPipeEntries);
    FillRow(entries, 1, std::max(13u, interleaveLog2 + pipeCountLog2 + 1), interleaveLog2,
            pipeCountLog2, pipes, ListSingleBits(pipeCountLog2, size, pipes));
  }
  return table;
}

constexpr auto kDepth32 = BuildDepthTable<18, 32>();
constexpr auto kDepth4 = BuildDepthTable<17, 4>();
constexpr auto kColour = BuildColourTable();

}  // namespace

constinit const SwizzlePatternTable MetaPattern64kZX32 = {kDepth32.data(), kDepthRowCount, 18};
constinit const SwizzlePatternTable MetaPattern64kZX4 = {kDepth4.data(), kDepthRowCount, 17};
constinit const SwizzlePatternTable MetaPattern64kRX = {kColour.data(), kColourRowCount,
                                                        kColourRowLength};

}  // namespace roz
