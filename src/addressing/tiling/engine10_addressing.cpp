#include "addressing/tiling/engine10_addressing.h"

#include <algorithm>

#include "addressing/bit_math.h"
#include "addressing/tiling/pipe_table.h"

namespace roz {
namespace {

constexpr u32 kChipClass = 5;
constexpr u32 kLeastMaxAlignment = 0x10000, kMaxSplitBytes = 8192;

struct PipeRange {
  u32 family, firstRevision, pipes;
};

constexpr PipeRange kPipes[] = {{110, 0, 8},   {110, 40, 4},  {110, 70, 2},  {120, 20, 4},
                                {120, 40, 16}, {120, 60, 2},  {125, 1, 4},   {125, 65, 2},
                                {130, 20, 8},  {130, 40, 2},  {130, 60, 16}, {130, 80, 8},
                                {130, 90, 4},  {130, 110, 16}};

TileTableEntry DecodeTileWord(u32 word) {
  constexpr u8 kModes[16] = {
      kTileModeLinear,      kTileModeLinearAligned,  kTileModeMicro,          kTileModeMicroThick,
      kTileModeMacro,       kTileModeMacroAspect2,   kTileModeMacroAspect4,   kTileModeMacroThick,
      kTileModeMacroThick8, kTileModeSwappedAspect2, kTileModeSwappedAspect4, kTileModeSwappedThick,
      kTileModeRotated,     kTileModeRotatedThick,   kTileModeRotatedThick8,  kTileModeRowGroups};
  return {.tileMode = kModes[GetField(word, 2, 4)],
          .tileType = GetField(word, 0, 2),
          .tileInfo = {.banks = 2u << GetField(word, 20, 2),
                       .bankWidth = 1u << GetField(word, 14, 2),
                       .bankHeight = 1u << GetField(word, 16, 2),
                       .macroAspect = 1u << GetField(word, 18, 2),
                       .tileSplitBytes = 64u << GetField(word, 11, 3),
                       .pipeConfig = GetField(word, 6, 5) + 1}};
}

}  // namespace

u32 GetEngine10Pipes(u32 family, u32 revision) {
  u32 pipes = 2;
  for (const PipeRange& range : kPipes) {
    if (family == range.family && revision >= range.firstRevision) pipes = range.pipes;
  }
  return pipes;
}

u32 AddressingEngine10::GetChipClass(u32 family, u32 revision) {
  pipes_ = GetEngine10Pipes(family, revision);
  return kChipClass;
}

bool AddressingEngine10::DecodeConfig(const SurfAddrCreateInput& in) {
  const u32 interleave = GetField(in.addrConfig, 4, 3), row = GetField(in.addrConfig, 28, 2);
  if (interleave > 1 || row > 2) return false;
  interleaveBytes_ = 256u << interleave;
  rowBytes_ = 1024u << row;
  maxSamples_ = 16;
  return DecodeBanks(in);
}

// A count above 32 is cut: the client's block holds no more words.
bool AddressingEngine10::ReadTileTable(const SurfAddrCreateInput& in,
                                       TileTableEntry (*decode)(u32 word)) {
  if (in.tileWords == nullptr) return false;
  const u32 count = in.tileWordCount != 0 ? in.tileWordCount : kMaxTileEntries;
  tileTableCount_ = std::min(count, kMaxTileEntries);
  std::transform(in.tileWords, in.tileWords + tileTableCount_, tileTable_, decode);
  return true;
}

bool AddressingEngine10::InitFromConfig(const SurfAddrCreateInput& in) {
  if (!DecodeConfig(in) || !ReadTileTable(in, DecodeTileWord)) return false;
  BuildEquationTable();
  return true;
}

u32 AddressingEngine10::GetPipesOfFirstEntry() const {
  return PipesOfConfig(tileTable_[0].tileInfo.pipeConfig, pipes_);
}

u64 AddressingEngine10::ComputeMaxAlignment() const {
  u32 largest = kLeastMaxAlignment;
  for (const TileTableEntry& entry : tileTable_) {
    const TileModeProperties& mode = GetTileModeProperties(entry.tileMode);
    if (!mode.isMacro || mode.isFixed) continue;
    const TileInfo& tiles = entry.tileInfo;
    largest = std::max(largest, std::min(tiles.tileSplitBytes, kMaxSplitBytes) * tiles.banks *
                                    tiles.bankWidth * tiles.bankHeight * GetPipesOfFirstEntry());
  }
  return largest;
}

u32 AddressingEngine10::GetEquationTable(const SwizzleEquation** table) const {
  *table = equationTable_;
  return equationCount_;
}

}  // namespace roz
