/*
 * Adapts the general tiled addressing to one chip class: it decodes the chip's configuration and
 * tile words, then overrides single steps of the layout. InitFromConfig fills the interleave, row
 * size and tile table before it builds the equations. ComputeSurfaceInfo lets the base class
 * compute the layout, for which the overrides of alignment and slice size widen pitches, and then
 * adds a matching equation. The functions for tile modes replace modes and set flags that the
 * layout steps read later, such as the one for whole blocks.
 */
#include "addressing/tiling/engine10_addressing.h"

#include <algorithm>
#include <numeric>

#include "addressing/bit_math.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kChipClass = 5;
constexpr u32 kMaxSplitBytes = 8192;

struct PipeRange {
  u32 family, firstRevision, pipes;
};

// Within a family the revisions must rise, because the last range that fits wins.
constexpr PipeRange kPipes[] = {{110, 0, 8},   {110, 40, 4},  {110, 70, 2},  {120, 20, 4},
                                {120, 40, 16}, {120, 60, 2},  {125, 1, 4},   {125, 65, 2},
                                {130, 20, 8},  {130, 40, 2},  {130, 60, 16}, {130, 80, 8},
                                {130, 90, 4},  {130, 110, 16}};

// The table has 16 modes for a field of 4 bits, so no value can run past it. Sizes are stored as
// logarithms: a bank field of 2 means 2 << 2 = 8 banks, and a split field of 4 means 64 << 4 =
// 1024 bytes.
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
  // Stays 2 for an unlisted family and for a revision below the first range. For family 130 and
  // revision 85 the ranges from 20, 40, 60 and 80 all fit, and the last gives 8.
  u32 pipes = 2;
  for (const PipeRange& range : kPipes) {
    if (family == range.family && revision >= range.firstRevision) pipes = range.pipes;
  }
  return pipes;
}

u32 AddressingEngine10::GetChipClass(u32 family, u32 revision) {
  // Has a side effect that GetPipeCount relies on, so this must run before the pipes of a tile
  // configuration are asked for.
  pipes_ = GetEngine10Pipes(family, revision);
  return kChipClass;
}

bool AddressingEngine10::DecodeConfig(const SurfAddrCreateInput& in) {
  const u32 interleave = GetField(in.addrConfig, 4, 3), row = GetField(in.addrConfig, 28, 2);
  // Leaves interleaves of 256 and 512 bytes and rows of 1 to 4 KB. Refusing comes before the first
  // assignment, so the members keep their values.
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
  // A count of 0 stands for a full table, so the client must then provide kMaxTileEntries words.
  const u32 count = in.tileWordCount != 0 ? in.tileWordCount : kMaxTileEntries;
  tileTableCount_ = std::min(count, kMaxTileEntries);
  std::transform(in.tileWords, in.tileWords + tileTableCount_, tileTable_, decode);
  return true;
}

bool AddressingEngine10::InitFromConfig(const SurfAddrCreateInput& in) {
  // The equations are built last, once configuration and tile table are both in place; if either
  // fails, they aren't built at all.
  if (!DecodeConfig(in) || !ReadTileTable(in, DecodeTileWord)) return false;
  BuildEquationTable();
  return true;
}

u32 AddressingEngine10::GetPipeCount(const TileInfo& tiles) const {
  return PipesOfConfig(tiles.pipeConfig, pipes_);
}

const PipeBits& AddressingEngine10::GetPipeBits(const TileInfo& tiles, bool) const {
  return PipeBitsOfConfig(tiles.pipeConfig, rotatesPipes_);
}

u32 AddressingEngine10::AdjustBank(u32 xTile, u32 bank, const TileInfo& tiles) const {
  // The rest concerns banks one micro tile wide with certain pipe configurations. Bit 0 of the
  // bank is set if bits 1 and 2 of the tile column differ: columns 2 and 4 set it, column 6
  // doesn't.
  if (!HasPipeBitInBank(tiles.pipeConfig) || tiles.bankWidth != 1) return bank;
  return bank | ((xTile >> 1 ^ xTile >> 2) & 1);
}

u64 AddressingEngine10::ComputeMaxAlignment() const {
  u32 largest = kBlockBytes;
  for (const TileTableEntry& entry : tileTable_) {
    const TileModeProperties& mode = GetTileModeProperties(entry.tileMode);
    // Modes without macro tiles, and those of fixed size, don't use the bank fields, so they must
    // not raise the maximum.
    if (!mode.isMacro || mode.isFixed) continue;
    const TileInfo& tiles = entry.tileInfo;
    largest = std::max(largest, std::min(tiles.tileSplitBytes, kMaxSplitBytes) * tiles.banks *
                                    tiles.bankWidth * tiles.bankHeight * GetPipesOfFirstEntry());
  }
  return largest;
}

// --- Layout

u32 AddressingEngine10::ComputeSurfaceInfo(const SurfaceInfoInput& in,
                                           SurfaceInfoOutput& out) const {
  out.tileIndex = in.tileIndex;
  // Set before the early returns, so that a surface without an equation reports none.
  out.equationIndex = kNoTileIndex;
  const u32 result = TiledAddressing::ComputeSurfaceInfo(in, out);
  if (result != SurfAddrOk) return result;

  const i32 equation = FindEquation(in, out);
  // A missing equation is no error: the layout of the base class stands as it is.
  if (equation < 0) return SurfAddrOk;
  const EquationBlock& block = equationBlocks_[equation];
  out.equationIndex = u32(equation);
  out.tileBlockWidth = block.width;
  out.tileBlockHeight = block.height;
  out.tileBlockSlices = block.slices;
  return SurfAddrOk;
}

u32 AddressingEngine10::GetLinearPitchAlign(const SurfaceInfoInput& surface) const {
  if ((surface.surfaceFlags & kSurfaceInterleavePitch) != 0) {
    return TiledAddressing::GetLinearPitchAlign(surface);
  }
  // 64 bytes, but at least 8 elements: 64 elements of one byte, 16 of 4 bytes, 8 of 16 bytes. An
  // element must have at least one bit, or this divides by 0.
  return std::max(8u, 64 / DivideUp(surface.bitsPerPixel, 8));
}

// Slices end with a pipe's share.
u64 AddressingEngine10::ComputeLinearSliceBytes(const SurfaceInfoInput& surface,
                                                SurfaceInfoOutput& out) const {
  if (surface.tileMode == kTileModeLinearAligned) {
    // Counted in elements. The pitch grows until the whole slice is a multiple of it.
    const u32 granule = TiledAddressing::GetLinearPitchAlign(surface);
    while (u64(out.pitch) * out.height * surface.numSamples % granule != 0) {
      out.pitch += out.pitchAlign;
    }
    // The fewest rows that fill whole granules: for a pitch of 192 and a granule of 256 it is 256
    // / 64 = 4, as 4 * 192 = 3 * 256.
    out.heightAlign = granule / std::gcd(out.pitch, granule);
  }
  return TiledAddressing::ComputeLinearSliceBytes(surface, out);
}

u32 AddressingEngine10::GetMicroPitchAlign(const SurfaceInfoInput& surface) const {
  const bool isStacked = (surface.surfaceFlags & kSurfaceStackedPair) != 0;
  return isStacked ? TiledAddressing::GetMicroPitchAlign(surface) : 8;
}

u64 AddressingEngine10::ComputeMicroSliceBytes(const SurfaceInfoInput& surface,
                                               SurfaceInfoOutput& out) const {
  const u32 thickness = GetTileModeProperties(surface.tileMode).thickness;
  u64 bytes = TiledAddressing::ComputeMicroSliceBytes(surface, out);
  // All slices of a thick tile count together. The size is computed again after each step because
  // the base class derives it from the pitch.
  while (thickness * bytes % out.baseAlign != 0) {
    out.pitch += out.pitchAlign;
    bytes = TiledAddressing::ComputeMicroSliceBytes(surface, out);
  }
  if (!HasStencilBeside(surface)) return bytes;
  while (u64(out.pitch) * out.height % out.baseAlign != 0) out.pitch += out.pitchAlign;
  // Here pitch times height, the bytes of a plane with one byte for an element, is a multiple of
  // the alignment too. The pitch may have grown, so the earlier size no longer holds.
  return TiledAddressing::ComputeMicroSliceBytes(surface, out);
}

void AddressingEngine10::AdjustMacroAlignment(const SurfaceInfoInput& surface,
                                              SurfaceInfoOutput& out) const {
  // Smaller levels keep the alignment they have.
  if (surface.mipLevel != 0 || (surface.surfaceFlags & kSurfaceWholeBlocks64K) == 0) return;
  const u32 bytes =
      out.tileBlockWidth * out.tileBlockHeight * surface.bitsPerPixel * surface.numSamples / 8;
  // A macro tile of a quarter of kBlockBytes gets both alignments times 4. The test for 0 also
  // guards the divisions below.
  if (bytes == 0 || bytes >= kBlockBytes) return;
  out.pitchAlign *= kBlockBytes / bytes;
  out.baseAlign *= kBlockBytes / bytes;
}

u32 AddressingEngine10::GetNextLevelWidth(const SurfaceInfoInput& surface,
                                          const SurfaceInfoOutput& out) const {
  if ((surface.surfaceFlags & kSurfacePowerOfTwoSizes) == 0) return 0;
  if (surface.basePitch == 0 || surface.mipLevel == 0) return out.pitch / 2;
  // Must agree with PreCheckSurface for the level after this one: a base pitch of 1000 gives 1000
  // >> 3 = 125 at level 2. The limit of 31 keeps the shift defined, and no level is narrower than
  // 1.
  return std::max(surface.basePitch >> std::min(surface.mipLevel + 1, 31u), 1u);
}

// --- Tile modes

void AddressingEngine10::PreCheckSurface(SurfaceInfoInput* surface) const {
  if (surface->mipLevel == 0 || surface->basePitch == 0) return;
  // Derived from the base pitch, not from the client's width, so rounding doesn't add up from
  // level to level.
  surface->width = std::max(surface->basePitch >> std::min(surface->mipLevel, 31u), 1u);
}

void AddressingEngine10::PreAdjustTileMode(SurfaceInfoInput* surface) const {
  switch (surface->tileMode) {
    case kTileModeBlock:
      surface->tileMode = kTileModeMacro;
      break;
    case kTileModeBlockThick:
    case kTileModeBlockMacroThick:
      surface->tileMode = kTileModeMacroThick;
      break;
    case kTileModeBlockRotatedThick:
      surface->tileMode = kTileModeRotatedThick;
      break;
    default:
      // Leaves before the flag is set, so other modes don't get the larger alignment.
      return;
  }
  // AdjustMacroAlignment reads this flag and widens macro tiles that are smaller than a block.
  surface->surfaceFlags |= kSurfaceWholeBlocks64K;
}

// Equations don't cover the rotation from slice to slice.
void AddressingEngine10::PostAdjustTileMode(SurfaceInfoInput* surface) const {
  const TileModeProperties& mode = GetTileModeProperties(surface->tileMode);
  if ((surface->surfaceFlags & kSurfaceWantEquation) == 0 || !mode.isMacro ||
      surface->numSamples >= 2) {
    return;
  }
  if (mode.IsThick()) {
    surface->tileMode = kTileModeMicroThick;
  } else {
    // One slice has no rotation, so it can stay macro-tiled; several must fall back to micro
    // tiles.
    surface->tileMode = surface->numSlices > 1 ? kTileModeMicro : kTileModeMacro;
  }
}

void AddressingEngine10::ChooseTileMode(SurfaceInfoInput* surface) const {
  // Captures the pointer, so it sees flags as they are at the time of the call.
  const auto has = [=](u32 flags) { return (surface->surfaceFlags & flags) != 0; };
  surface->tileMode = kTileModeMacro;
  if (has(kSurfaceVolume)) {
    // Volumes of 8 slices or more get the thickest tiles, those of 4 to 7 the thinner kind; with
    // fewer the mode stays kTileModeMacro.
    if (surface->numSlices >= 8) {
      surface->tileMode = kTileModeMacroThick8;
    } else if (surface->numSlices >= 4) {
      surface->tileMode = kTileModeMacroThick;
    }
    surface->tileType = kTileTypeThin;
  } else {
    surface->tileType = ChooseTileTypeOfPicture(*surface);
  }
  // Comes after the choice above to overrule it: even a deep volume gets thin macro tiles here.
  if (has(kSurfaceWholeBlocks64K)) {
    surface->tileMode = kTileModeMacro;
    surface->tileType = std::max<u32>(surface->tileType, kTileTypeThin);
  }
  surface->surfaceFlags |= kSurfaceShrinkTileMode;
  OptimizeTileMode(surface);
  // Last, so that a block mode left by OptimizeTileMode is still replaced.
  PreAdjustTileMode(surface);
}

u32 AddressingEngine10::ChooseTileTypeOfPicture(const SurfaceInfoInput& surface) {
  // Depth and stencil come first, whatever the element size. Of the rest, 64 bits without padding
  // flags give thin tiles; 32 bits, or 64 with such a flag, give display tiles.
  if ((surface.surfaceFlags & (kSurfaceDepth | kSurfaceStencil)) != 0) return kTileTypeDepthOrder;
  const bool isPadded =
      (surface.surfaceFlags & (kSurfacePitchAlign32 | kSurfaceMinimumPitchAlign)) != 0;
  return surface.bitsPerPixel > 32 && !isPadded ? kTileTypeThin : kTileTypeDisplay;
}

void AddressingEngine10::ReduceForBaseAlign(SurfaceInfoInput* surface) const {
  surface->tileMode = kTileModeMacro;
  surface->surfaceFlags |= kSurfaceWholeBlocks64K;
  // Depth order is kept, because it also decides how the samples of an element are placed.
  if (surface->tileType != kTileTypeDepthOrder) surface->tileType = kTileTypeThin;
}

}  // namespace roz
