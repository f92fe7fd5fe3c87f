/*
 * Turns the configuration words of a GPU into tile tables and steers how a surface is laid out in
 * them. GetChipClass sets the family flags and InitFromConfig fills the tables, which the const
 * methods then read, so both have to run before a layout. For a surface, the hooks first settle
 * its tile mode, then widen its pitch where metadata needs it. ComputeSurfaceInfo wraps the base
 * layout and corrects its result, and for depth surfaces that a texture unit reads it may lay the
 * surface out again.
 */
#include "addressing/tiling/engine10b_addressing.h"

#include <algorithm>
#include <span>

#include "addressing/bit_math.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kEarlierChipClass = 6, kLaterChipClass = 7;
constexpr u32 kThickTileIndex = 18;

// A macro entry's banks are those of its macro mode.
TileTableEntry DecodeTileWord(u32 word) {
  // The mode field has 4 bits, so each of its 16 values has an entry here and the lookup can't
  // leave the array.
  constexpr u8 kModes[16] = {
      kTileModeLinear,           kTileModeLinearAligned,   kTileModeMicro,
      kTileModeMicroThick,       kTileModeMacro,           kTileModeBlock,
      kTileModeBlockMacro,       kTileModeMacroThick,      kTileModeMacroThick8,
      kTileModeBlockThick,       kTileModeBlockMacroThick, kTileModeBlockRotated,
      kTileModeRotated,          kTileModeRotatedThick,    kTileModeRotatedThick8,
      kTileModeBlockRotatedThick};
  // Pipe configurations count from 1 in the tables: a field of 0 is stored as 1.
  TileTableEntry entry = {.tileMode = kModes[GetField(word, 2, 4)],
                          .tileType = GetField(word, 22, 3),
                          .tileInfo = {.pipeConfig = GetField(word, 6, 5) + 1}};
  TileInfo& tiles = entry.tileInfo;
  if (!GetTileModeProperties(entry.tileMode).isMacro) {
    // Entries without macro tiles get fixed bank values. The new value is built before it is
    // assigned, so the pipe configuration just decoded survives.
    tiles = {2, 1, 1, 1, 64, tiles.pipeConfig};
  } else if (entry.tileType == kTileTypeDepthOrder) {
    // Depth entries hold their split in bytes, 64 to 8192: a field of 2 gives 256. The other macro
    // entries hold 1 to 8 samples in the same member, so code that reads it must look at the tile
    // type first, as GetSplitBytes does.
    tiles.tileSplitBytes = 64u << GetField(word, 11, 3);
  } else {
    tiles.tileSplitBytes = 1u << GetField(word, 25, 2);  // in samples
  }
  return entry;
}

}  // namespace

u32 AddressingEngine10B::GetChipClass(u32 family, u32 revision) {
  // This pipe count is provisional: InitFromConfig replaces it with that of the first tile entry.
  pipes_ = GetEngine10Pipes(family, revision);
  rotatesPipes_ = family == 130 && revision >= 110;
  isThickAlwaysThin_ = family == 120 && revision >= 20 && revision < 40;
  isLaterFamily_ = family >= 130;
  padsForeignPipes_ = family == 130 && revision >= 60 && revision < 80;
  return isLaterFamily_ ? kLaterChipClass : kEarlierChipClass;
}

// Fails without a table. A count of 0 stands for a full table of 16 words, and larger counts are
// cut to 16 so that the loop stays inside macroModeTable_.
bool AddressingEngine10B::ReadMacroModeTable(const SurfAddrCreateInput& in) {
  if (in.macroTileWords == nullptr) return false;
  const u32 count = in.macroTileWordCount != 0 ? in.macroTileWordCount : kMaxMacroModes;
  macroModeCount_ = std::min(count, kMaxMacroModes);
  for (u32 i = 0; i < macroModeCount_; ++i) {
    const u32 word = in.macroTileWords[i];
    // The fields are powers of two: a bank field of 3 gives 16 banks, a width field of 2 gives 4.
    // The split follows from the position, 64 to 8192 bytes in each half of the table, so entry 9
    // gets 128. The pipe configuration isn't set here, as GetMacroModeIndex takes it from the tile
    // entry.
    macroModeTable_[i] = {.banks = 2u << GetField(word, 6, 2),
                          .bankWidth = 1u << GetField(word, 0, 2),
                          .bankHeight = 1u << GetField(word, 2, 2),
                          .macroAspect = 1u << GetField(word, 4, 2),
                          .tileSplitBytes = 64u << i % 8};
  }
  return true;
}

bool AddressingEngine10B::InitFromConfig(const SurfAddrCreateInput& in) {
  // The order matters, since the first step that fails ends the setup and the lines below need
  // both tables.
  if (!DecodeConfig(in) || !ReadTileTable(in, DecodeTileWord) || !ReadMacroModeTable(in)) {
    return false;
  }
  pipes_ = GetPipesOfFirstEntry();
  const TileTableEntry& thick = tileTable_[kThickTileIndex];
  // Thick surfaces may keep the thin order if the family has no other, or if the table's own entry
  // for thick micro tiles is a thin one.
  mayThickBeThin_ = isThickAlwaysThin_ ||
                    (thick.tileMode == kTileModeMicroThick && thick.tileType == kTileTypeThin);
  BuildEquationTable();
  return true;
}

u64 AddressingEngine10B::ComputeMaxAlignment() const {
  u32 largest = kBlockBytes;
  // Only the entries that were read count. With 16 banks, a split of 1024 bytes, bank width and
  // height of 1 and 8 pipes, a macro tile needs 131072 bytes.
  for (const TileInfo& tiles : std::span(macroModeTable_, macroModeCount_)) {
    largest = std::max(largest, tiles.banks * tiles.tileSplitBytes * tiles.bankWidth *
                                    tiles.bankHeight * GetPipesOfFirstEntry());
  }
  return largest;
}

// --- Layout

u32 AddressingEngine10B::ComputeSurfaceInfo(const SurfaceInfoInput& in,
                                            SurfaceInfoOutput& out) const {
  // Without a given entry the index starts as unset, so that an old value in the output can't pass
  // for a result.
  if (in.tileIndex == kNoTileIndex) out.macroModeIndex = kNoTileIndex;
  const u32 result = AddressingEngine10::ComputeSurfaceInfo(in, out);
  if (result != SurfAddrOk) return result;

  const bool keepsTiles = (out.resultFlags & kResultKeepsTiles) != 0;
  // A smaller mip level may end in another tile mode than the one it was checked for, so the
  // promise to keep its tiles is tested again with the final mode. A mode without macro tiles
  // always loses it.
  if (in.mipLevel > 0 && keepsTiles && out.tileMode != in.tileMode && isLaterFamily_ &&
      !IsTileSplitCompatible(in, out)) {
    out.resultFlags &= ~u32(kResultKeepsTiles);
  }
  // Callers see a single value for "no macro mode", whichever of the two the layout left.
  if (out.macroModeIndex == kNoMacroMode) out.macroModeIndex = kNoTileIndex;

  // Both flags have to be set, hence the comparison with the whole mask instead of a test for
  // nonzero.
  constexpr u32 kMatched = kSurfaceMatchDepthTiling | kSurfaceDepth;
  return (in.surfaceFlags & kMatched) == kMatched ? MatchDepthTiling(in, out) : u32(SurfAddrOk);
}

// A texture unit reads a depth surface with the tiling of a depth entry that serves 8-bit stencil
// values too. If the surface has none, it is laid out again: without the wish to keep its tiles,
// then in micro tiles.
u32 AddressingEngine10B::MatchDepthTiling(const SurfaceInfoInput& in,
                                          SurfaceInfoOutput& out) const {
  // Calls the base layout and not the override, which would come back to MatchDepthTiling.
  const auto computeAgain = [&](const SurfaceInfoInput& changed) {
    out.macroModeIndex = kNoTileIndex;
    const u32 result = AddressingEngine10::ComputeSurfaceInfo(changed, out);
    if (out.macroModeIndex == kNoMacroMode) out.macroModeIndex = kNoTileIndex;
    return result;
  };
  SurfaceInfoInput changed = in;
  // With no index given, the entry is chosen anew from the changed flags or mode.
  changed.tileIndex = kNoTileIndex;

  out.depthCompatTileIndex = FindCompatibleDepthIndex(in, out);
  // First retry, only for a surface in a macro depth entry that kept its tiles: without that wish
  // the split no longer limits which entries fit.
  if (out.tileIndex < kMicroDepthEntry && out.depthCompatTileIndex == kNoTileIndex &&
      (out.resultFlags & kResultKeepsTiles) != 0) {
    changed.surfaceFlags &= ~u32(kSurfaceKeepMacroTiles);
    const u32 result = computeAgain(changed);
    if (result != SurfAddrOk) return result;
    out.depthCompatTileIndex = FindCompatibleDepthIndex(in, out);
  }
  // Second retry, for single-sampled surfaces only. If the first one ran, its cleared flag still
  // holds in the copy.
  if (out.tileIndex < kMicroDepthEntry && out.depthCompatTileIndex == kNoTileIndex &&
      in.numSamples < 2) {
    changed.tileMode = kTileModeMicro;
    const u32 result = computeAgain(changed);
    if (result != SurfAddrOk) return result;
  }
  // The search skips the micro entry, which serves as its own match.
  if (out.tileIndex == kMicroDepthEntry) out.depthCompatTileIndex = kMicroDepthEntry;
  return SurfAddrOk;
}

u32 AddressingEngine10B::FindCompatibleDepthIndex(const SurfaceInfoInput& in,
                                                  const SurfaceInfoOutput& out) const {
  if (out.tileIndex >= kMicroDepthEntry) return kNoTileIndex;
  const u32 samples = out.numSamples;
  const bool keepsTiles = (out.resultFlags & kResultKeepsTiles) != 0;
  TileInfo own, candidate;
  // Compares the macro tile that the surface has with the one that 8-bit values would get from
  // each depth entry. The lowest entry that agrees wins.
  GetMacroModeIndex(out.tileIndex, in.surfaceFlags, in.bitsPerPixel, samples, &own, nullptr,
                    nullptr);
  for (u32 i = 0; i < kMicroDepthEntry; ++i) {
    GetMacroModeIndex(i, in.surfaceFlags, 8, samples, &candidate, nullptr, nullptr);
    // Kept tiles must hold the stencil bytes of all samples without a split: 64 for each 8 x 8
    // tile and sample, so 4 samples need 256. This test has to come before the next line, which
    // overwrites the split so that the comparison ignores it.
    const bool fits = !keepsTiles || candidate.tileSplitBytes >= samples * 64;
    candidate.tileSplitBytes = own.tileSplitBytes;
    if (fits && candidate == own) return i;
  }
  return kNoTileIndex;
}

u32 AddressingEngine10B::ComputeSurfaceInfoBrief(const BriefSurfaceInput& in,
                                                 BriefSurfaceOutput& out) const {
  const u32 samples = std::max(in.numSamples, 1u);
  const u32 fragments = in.numFrags != 0 ? in.numFrags : samples;
  // A sample stores the number of its fragment, with one more bit if there are more samples than
  // fragments, and 3 bits are widened to 4. With 8 samples and 4 fragments that is 2 + 1, so 4
  // bits, and 32 bits for an element. A single sample gives 0, which the lower limit of 8 below
  // catches.
  u32 bitsPerSample = Log2Small(fragments) + (samples > fragments ? 1 : 0);
  if (bitsPerSample == 3) bitsPerSample = 4;

  TileInfo tiles;
  out.tileIndex = in.tileMode == kTileModeMacro ? 14 : 15;
  // The samples are already part of the element size, and the mask flag keeps GetMacroModeIndex
  // from counting them twice. It writes the tile info in any case, so a local one stands in if the
  // caller wants none.
  out.macroModeIndex =
      GetMacroModeIndex(out.tileIndex, kSurfaceSampleMask, std::max(8u, samples * bitsPerSample),
                        samples, out.tileInfo != nullptr ? out.tileInfo : &tiles, nullptr, nullptr);
  return TiledAddressing::ComputeSurfaceInfoBrief(in, out);
}

// Data metadata of a surface whose samples are split covers whole pipes, if its pitch allows it.
void AddressingEngine10B::PadExtraHook(const SurfaceInfoInput& surface,
                                       SurfaceInfoOutput& out) const {
  constexpr u32 kBytesPerEntry = 256;
  const u32 bits = surface.bitsPerPixel;
  if (!isLaterFamily_ || (surface.surfaceFlags & kSurfaceDataMetadata) == 0 ||
      surface.numSamples < 2 || surface.mipLevel != 0 ||
      !GetTileModeProperties(surface.tileMode).isMacro) {
    return;
  }
  // One sample of an 8 x 8 tile takes bits * 8 bytes: 256 at 32 bits, so a split of 512 holds 2
  // samples. If the split holds all samples, nothing is padded.
  const u32 samplesPerSplit = out.tileInfo->tileSplitBytes / (bits * 8);
  if (samplesPerSplit == 0 || samplesPerSplit >= surface.numSamples) return;
  // The surface bytes whose metadata fill one interleave on every pipe: 256 * 8 pipes * 256 gives
  // 512 KiB.
  const u32 granule = interleaveBytes_ * GetPipeCount(*out.tileInfo) * kBytesPerEntry;
  const u64 bytes = (u64(out.pitch) * out.height * samplesPerSplit * bits + 7) / 8;
  if (bytes % granule == 0) return;

  const u32 elements = granule / DivideUp(bits, 8) / samplesPerSplit;
  const u32 tileElements = out.pitchAlign * out.heightAlign;
  if (elements == 0 || elements % tileElements != 0) return;
  // Rows that the height already supplies needn't come from the pitch. In the case above a granule
  // has 65536 elements, or 8 tiles of 128 x 64. A height of 256 has 4 rows, so 8 and 4 halve to 2
  // and 1, and the pitch becomes a multiple of 256.
  u32 columns = elements / tileElements, rows = out.height / out.heightAlign;
  while (columns > 1 && rows > 1 && columns % 2 == 0 && rows % 2 == 0) {
    columns /= 2;
    rows /= 2;
  }
  // The alignment grows with the pitch, so the two stay consistent.
  out.pitchAlign *= columns;
  out.pitch = RoundUp(out.pitch, out.pitchAlign);
}

void AddressingEngine10B::AdjustMacroAlignment(const SurfaceInfoInput& surface,
                                               SurfaceInfoOutput& out) const {
  constexpr u32 kPitchStep = 256;
  const bool isPadded = padsForeignPipes_ && surface.mipLevel == 0 &&
                        surface.tileMode == kTileModeBlock &&
                        (surface.surfaceFlags & kSurfaceDataMetadataFits) != 0 &&
                        (surface.surfaceFlags & kSurfaceWholeBlocks64K) == 0;
  // Only the base level of a block surface whose metadata should fit is widened: an alignment of
  // 128 becomes 256, and 256 stays. The surface then no longer counts as tiled for other pipes.
  if (!isPadded || (out.resultFlags & kResultOtherPipes) == 0) return;
  out.pitchAlign = RoundUp(out.pitchAlign, kPitchStep);
  out.resultFlags &= ~u32(kResultOtherPipes);
}

// --- Tile modes

void AddressingEngine10B::PreAdjustTileMode(SurfaceInfoInput* surface) const {
  u32& mode = surface->tileMode;
  // The block variants are merged first, so the default case below has just the plain thick block
  // left to handle.
  if (mode == kTileModeBlockMacro || mode == kTileModeBlockRotated) mode = kTileModeBlock;
  if (mode == kTileModeBlockMacroThick || mode == kTileModeBlockRotatedThick) {
    mode = kTileModeBlockThick;
  }
  const u32 format = surface->format;
  const bool isThinFormat =
      format == 28 || (format >= 37 && format <= 42) || (format >= 49 && format <= 56);
  if (isThickAlwaysThin_ || !isThinFormat || !GetTileModeProperties(mode).IsThick()) return;
  // The type has to change with the mode, since a thick order would place slice bits in a tile of
  // one slice.
  surface->tileType = kTileTypeThin;
  switch (mode) {
    case kTileModeMicroThick:
      mode = kTileModeMicro;
      break;
    case kTileModeMacroThick:
    case kTileModeMacroThick8:
      mode = kTileModeMacro;
      break;
    case kTileModeRotatedThick:
    case kTileModeRotatedThick8:
      mode = kTileModeRotated;
      break;
    default:
      mode = kTileModeBlock;
  }
}

// Equations cover several slices only in block modes.
void AddressingEngine10B::PostAdjustTileMode(SurfaceInfoInput* surface) const {
  const TileModeProperties& mode = GetTileModeProperties(surface->tileMode);
  const bool isWanted = (surface->surfaceFlags & kSurfaceWantEquation) != 0 && mode.isMacro &&
                        !mode.isFixed && surface->numSamples < 2 && surface->numSlices > 1;
  // A limit of 0 means none. Any other limit below a block rules block modes out.
  if (isWanted && (surface->maxBaseAlign == 0 || surface->maxBaseAlign >= kBlockBytes)) {
    constexpr u32 kBlockThickEntry = 22;
    // Entry 22 is the thick block one. If its macro tile is larger than a block, the surface falls
    // back to thin blocks.
    const bool isThick =
        mode.IsThick() && GetMacroTileBytes(kBlockThickEntry, *surface) <= kBlockBytes;
    surface->tileMode = isThick ? kTileModeBlockThick : kTileModeBlock;
  }
  // With a limit on the base alignment the request to fit metadata is dropped, and with it the
  // padding in AdjustMacroAlignment.
  if (surface->maxBaseAlign != 0) surface->surfaceFlags &= ~u32(kSurfaceDataMetadataFits);
}

void AddressingEngine10B::ChooseTileMode(SurfaceInfoInput* surface) const {
  const auto has = [=](u32 flags) { return (surface->surfaceFlags & flags) != 0; };
  surface->tileMode = kTileModeMacro;
  if (has(kSurfaceRotatedTiles)) {
    surface->tileType = kTileTypeRotated;
  } else if (has(kSurfaceVolume)) {
    surface->tileType = kTileTypeThin;
    // A tile 4 slices deep needs at least 4 slices, one 8 deep at least 8. A volume of 3 stays
    // thin.
    if (surface->numSlices >= 4) {
      surface->tileMode = surface->numSlices >= 8 ? kTileModeMacroThick8 : kTileModeMacroThick;
      const bool isThin = isThickAlwaysThin_ || (mayThickBeThin_ && has(kSurfaceColour));
      if (!isThin) surface->tileType = kTileTypeThick;
    }
  } else {
    surface->tileType = ChooseTileTypeOfPicture(*surface);
  }
  if (has(kSurfaceWholeBlocks64K)) {
    const bool isThick = GetTileModeProperties(surface->tileMode).IsThick();
    surface->tileMode = isThick ? kTileModeBlockThick : kTileModeBlock;
    // Whole thick blocks take the thick type even where other thick modes may keep the thin one.
    if (isThick && !isThickAlwaysThin_) surface->tileType = kTileTypeThick;
  }
  // Only surfaces that ask for neither kept tiles nor metadata may shrink to a smaller mode, with
  // a base alignment of one block at most.
  if (!has(kSurfaceKeepMacroTiles | kSurfaceDataMetadata)) {
    surface->maxBaseAlign = kBlockBytes;
    surface->surfaceFlags |= kSurfaceShrinkTileMode;
  }
  OptimizeTileMode(surface);
  // Comes last, so that the mode left by the step before it is also adjusted to the format.
  PreAdjustTileMode(surface);
}

void AddressingEngine10B::ReduceForBaseAlign(SurfaceInfoInput* surface) const {
  if (GetTileModeProperties(surface->tileMode).IsThick()) {
    surface->tileMode = kTileModeBlockThick;
    surface->tileType = isThickAlwaysThin_ ? kTileTypeThin : kTileTypeThick;
  } else {
    surface->tileMode = kTileModeBlock;
    // Thin blocks can't use the thick order, so that type is replaced, while display, rotated and
    // depth types stay.
    if (surface->tileType == kTileTypeThick) surface->tileType = kTileTypeThin;
  }
}

}  // namespace roz
